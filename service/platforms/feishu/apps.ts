import { createHash, randomBytes } from 'node:crypto';
import type { DocumentProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import type { Store } from '../../store.js';
import { needScope, Refusal, type OpenRoutes } from './open-api.js';

/** An app that somebody has made on the open platform. */
export interface OpenPlatformApp {
  id: string;
  secret: string;
  name: string;
  brand: DocumentProvider;
  /** The company that it belongs to. */
  tenant: string;
  /** Its bot's id. */
  bot: string;
  /** What its administrator has granted. */
  scopes: string[];
  /** What it wants to be told of. */
  events: string[];
}

const hex = (bytes: number) => randomBytes(bytes).toString('hex');

/** Always the same for one app, so that it outlives a restart. */
const issueToken = ({ id, secret }: OpenPlatformApp) =>
  `t-${createHash('sha256').update(`${id} ${secret}`).digest('hex')}`;

/** The apps of everybody, and the tokens with which they call. */
export function createApps({ data }: Store) {
  const apps = (data.apps ??= {});

  return {
    apps,

    make(wanted: Pick<OpenPlatformApp, 'name' | 'brand' | 'scopes' | 'events'>): OpenPlatformApp {
      // The platform's own event client takes no other form of id.
      const id = `cli_${hex(8)}`;
      const app = { id, ...wanted, secret: hex(16), tenant: 'acme', bot: `ou_${hex(16)}` };
      return (apps[id] = app);
    },

    find(id: unknown, secret: unknown): OpenPlatformApp | undefined {
      const app = typeof id === 'string' && Object.hasOwn(apps, id) ? apps[id] : undefined;
      return app && app.secret === secret ? app : undefined;
    },

    issueToken,

    /** Whose token the request carries. */
    caller(authorization: string | undefined): OpenPlatformApp | undefined {
      return Object.values(apps).find((app) => authorization === `Bearer ${issueToken(app)}`);
    },
  };
}

export type Apps = ReturnType<typeof createApps>;

/** What an app may ask about itself. */
export const appRoutes: OpenRoutes = {
  'GET /bot/v3/info': ({ app }) => ({ bot: { open_id: app.bot, app_name: app.name } }),

  'GET /tenant/v2/tenant/query'({ app }) {
    needScope(app, 'tenant:tenant:readonly');
    return { data: { tenant: { tenant_key: app.tenant, name: 'Acme' } } };
  },

  'GET /application/v6/applications/:id'({ app, ids }) {
    if (ids.id !== app.id) throw new Refusal(210502);
    needScope(app, 'application:application:self_manage');
    const scopes = app.scopes.map((scope) => ({ scope, token_types: ['tenant'] }));
    return { data: { app: { app_id: app.id, app_name: app.name, online_version_id: `oav_${app.id}`, scopes } } };
  },
};
