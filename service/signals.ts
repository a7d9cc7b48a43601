/*
 * Lets computers fetch feedback by polling, with a pair of routes for each signal source. One
 * lists what still waits for the calling computer, the other strikes the computer off the signals
 * it confirms. The `waiting` lists in the account are the only record of this, so fetching changes
 * nothing and a lost answer is simply offered again. The remaining routes report sharing and keep
 * the GitHub settings.
 */
import { signalSources } from '../app/lib/contracts/reception/signals.js';
import { check, route, type Call, type Routes } from './http.js';

const pageLength = 20;

/** What each computer hasn't fetched yet. It is offered until the computer says that it has it. */
export function signalRoutes(): Routes {
  const waitingFor = ({ account, device }: Call, source: string) =>
    (account.signals ?? []).filter((signal) => signal.source === source && signal.waiting.includes(device));

  const perSource = signalSources.map((source): Routes => {
    const path = `/api/v1/${source}-signals` as const;
    return {
      ...route(`GET ${path}`, (call) => {
        const waiting = waitingFor(call, source);
        // There is no cursor: of 25 waiting signals 20 go out with `hasMore` true, and the last 5
        // follow once those are confirmed.
        return { items: waiting.slice(0, pageLength).map(({ item }) => item), hasMore: waiting.length > pageLength };
      }),
      ...route(`POST ${path}/received`, (call) => {
        const { ids, browser_mark_ids = [], websub_ids = [] } = call.data;
        const lists: unknown[] = [ids, browser_mark_ids, websub_ids];
        check(lists.every(Array.isArray), 'invalid_signal_ids');
        // Ids that match no waiting signal have no effect, so confirming twice does no harm.
        const received = new Set(lists.flat());
        for (const signal of waitingFor(call, source)) {
          if (received.has(signal.item.id)) signal.waiting = signal.waiting.filter((id) => id !== call.device);
        }
        // A signal stays for as long as some other computer still waits for it.
        call.account.signals = call.account.signals?.filter(({ waiting }) => waiting.length > 0);
        return {};
      }),
    };
  });

  return {
    ...(Object.assign({}, ...perSource) as Routes),

    /** Nothing is shared until a phone has been connected. */
    'POST /api/v1/connections/desktop/share/status': ({ account }) =>
      account.shareGrant ?? { active: false, expiresAt: 0 },

    'GET /api/v1/github-signals/settings': ({ account }) => account.githubSignals ?? defaultSettings,
    'POST /api/v1/github-signals/settings': ({ account, data: { group, enabled } }) => {
      const valid = (group === 'collaboration' || group === 'updates') && typeof enabled === 'boolean';
      check(valid, 'invalid_signal_settings');
      // The defaults come first, so changing one group for the first time still stores a value for
      // the other.
      return (account.githubSignals = { ...defaultSettings, ...account.githubSignals, [group]: enabled });
    },
  };
}

const defaultSettings = { collaboration: true, updates: false, missing_permissions: [] };
