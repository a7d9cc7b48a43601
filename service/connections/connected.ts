import type { Account } from '../store.js';
import { newCloudConnection } from './cloud.js';

/** What a platform without more to say is once somebody has connected it. */
export function connect(account: Account, platform: string): void {
  const earlier = account.connections?.[platform];
  account.connections = {
    ...account.connections,
    [platform]: {
      ...{ connected: true, enabled: true, status: 'authorized', display_name: account.user.name },
      ...newCloudConnection(platform, account.user.email),
      // Another authorization leaves the choices as they were.
      ...(earlier?.connected ? earlier : {}),
    },
  };
}
