import type { Account } from '../store.js';
import { newCloudConnection } from './cloud.js';

/** From now on the platform sends feedback. */
export function connect(account: Account, platform: string, more: Record<string, unknown> = {}): void {
  const earlier = account.connections?.[platform];
  account.connections = {
    ...account.connections,
    [platform]: {
      ...{ connected: true, enabled: true, status: 'authorized', display_name: account.user.name },
      ...newCloudConnection(platform, account.user.email),
      // Another authorization leaves the choices as they were.
      ...(earlier?.connected ? earlier : {}),
      ...more,
    },
  };
}

/** What is written there is heard no more; nothing else is left of it. */
export function disconnect(account: Account, platform: string): void {
  account.connections = { ...account.connections, [platform]: { connected: false } };
}
