import type { Account } from '../store.js';

/** What a platform without more to say is once somebody has connected it. */
export function connect(account: Account, platform: string): void {
  account.connections = {
    ...account.connections,
    [platform]: { connected: true, enabled: true, status: 'authorized', display_name: account.user.name },
  };
}
