import type { Capabilities } from '../../../app/lib/contracts/account.js';
import { sourcePlatforms, type CatalogEntry } from '../../foundation/catalogues.js';

type Offer = Partial<Capabilities>;
export type Category = 'all' | 'collaboration' | 'updates' | 'inbox' | 'save';

export const categories: readonly { id: Category; label: string; icon: string }[] = [
  { id: 'all', label: '全部', icon: 'grid' },
  { id: 'collaboration', label: '协作反馈', icon: 'community' },
  { id: 'updates', label: '订阅更新', icon: 'rss' },
  { id: 'inbox', label: '接收消息', icon: 'mail' },
  { id: 'save', label: '主动保存', icon: 'bookmark' },
];

export const offersGoogle = (offer: Offer) =>
  offer.desktopConnectionsVersion === 1 && offer.googleDocsFeedbackVersion === 3;
export const offersGmail = (offer: Offer) => offer.gmailSignalsVersion === 1;

/** Linear, ClickUp, Bitbucket, Frame.io and website updates. */
export const offersWorkspaceSource = (offer: Offer, id: string) =>
  offer.workspaceSignalsVersion === 1 &&
  offer.desktopConnectionsVersion === 1 &&
  Boolean(offer.providers?.includes(id)) &&
  (id === 'linear' || offer.batchSourcesVersion === 1);

/** What a service may offer. It stands for an offer that nobody could read: that isn't none. */
export const fullOffer: Offer = {
  desktopConnectionsVersion: 1,
  googleDocsFeedbackVersion: 3,
  gmailSignalsVersion: 1,
  workspaceSignalsVersion: 1,
  batchSourcesVersion: 1,
  providers: ['linear', 'clickup', 'bitbucket', 'frameio', 'websub'],
};

const workspaceSources = new Map<string, Category[]>([
  ['clickup', ['collaboration', 'updates']],
  ['bitbucket', ['collaboration']],
  ['frameio', ['collaboration']],
  ['websub', ['updates']],
]);

interface Offered {
  entry: CatalogEntry;
  categories: Category[];
}

/** A platform as this service and this device offer it, or nothing. */
function offered(entry: CatalogEntry, offer: Offer, platform?: string): Offered | undefined {
  const { id } = entry;
  const workspace = workspaceSources.get(id);
  if (workspace) return offersWorkspaceSource(offer, id) ? { entry, categories: workspace } : undefined;
  switch (id) {
    case 'browser':
      if (offer.browserMarkVersion !== 1) return { entry, categories: ['collaboration'] };
      return { entry: { ...entry, description: '网页协作与内容保存' }, categories: ['collaboration', 'save'] };
    case 'system-notifications':
      return platform === 'darwin' ? { entry, categories: ['inbox'] } : undefined;
    case 'github':
      if (!offer.githubSignalUpdates) return { entry, categories: ['collaboration'] };
      return {
        entry: { ...entry, description: 'PR 协作、新 Issue 与 Release' },
        categories: ['collaboration', 'updates'],
      };
    case 'google':
      return offersGoogle(offer) ? { entry, categories: ['collaboration'] } : undefined;
    case 'gmail':
      return offersGmail(offer) ? { entry, categories: ['inbox'] } : undefined;
    case 'linear':
      return {
        entry: { ...entry, supported: offersWorkspaceSource(offer, id) },
        categories: ['collaboration', 'updates'],
      };
    default:
      return { entry, categories: ['collaboration'] };
  }
}

interface Shown {
  category: Category;
  capabilities: Offer;
  /** Of this device, such as "darwin". */
  platform?: string;
  /** The connected ones, as they became ready. */
  order: readonly string[];
}

/** Built-in platforms first, then the connected ones, then those that can be connected, then what is planned. */
export function catalogueOf({ category, capabilities, platform, order }: Shown): CatalogEntry[] {
  const place = ({ id, builtIn, supported }: CatalogEntry) => {
    if (builtIn) return -1;
    if (!supported) return order.length + 1;
    return order.includes(id) ? order.indexOf(id) : order.length;
  };
  return sourcePlatforms
    .flatMap((entry) => offered(entry, capabilities, platform) ?? [])
    .filter(({ entry, categories: own }) => category === 'all' || (entry.supported && own.includes(category)))
    .map(({ entry }) => entry)
    .sort((a, b) => place(a) - place(b));
}
