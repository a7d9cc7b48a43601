import { randomBytes } from 'node:crypto';
import type { DocumentProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import type { Store } from '../../store.js';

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
}

const hex = (bytes: number) => randomBytes(bytes).toString('hex');

/** The apps of everybody, and the tokens with which they call. */
export function createApps({ data }: Store) {
  const tokens = new Map<string, string>();
  const apps = (data.apps ??= {});

  return {
    apps,

    make({ name, brand, scopes }: Pick<OpenPlatformApp, 'name' | 'brand' | 'scopes'>): OpenPlatformApp {
      // The platform's own event client takes no other form of id.
      const id = `cli_${hex(8)}`;
      const app = { id, secret: hex(16), name, brand, scopes, tenant: 'acme', bot: `ou_${hex(16)}` };
      return (apps[id] = app);
    },

    issueToken(app: OpenPlatformApp): string {
      const token = `t-${hex(16)}`;
      tokens.set(token, app.id);
      return token;
    },

    /** Whose token the request carries. */
    caller(authorization: string | undefined): OpenPlatformApp | undefined {
      return apps[tokens.get(authorization?.replace(/^Bearer /, '') ?? '') ?? ''];
    },
  };
}

export type Apps = ReturnType<typeof createApps>;
