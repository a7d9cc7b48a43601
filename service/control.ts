import type { ServiceStatus } from '../app/lib/contracts/desktop-status.js';
import type { Fault, Faults } from './faults.js';
import { newAccount, type Account, type Store } from './store.js';

export interface Seen {
  /** Such as "GET /api/v1/account". */
  call: string;
  device: string;
  data?: any;
}

type AccountChange = Partial<Omit<Account, 'user'>> & { user?: Partial<Account['user']> };

interface Parts {
  store: Store;
  faults: Faults;
  seen: Seen[];
  issueKey: (account: Account) => string;
}

/**
 * What tests and curious people change behind the desktop's back; over HTTP it is POST /control/<name>.
 * All of it concerns the account in the browser.
 */
export function createControl({ store: { data }, faults, seen, issueKey }: Parts) {
  const current = () => data.accounts.find(({ user }) => user.id === data.visitor)!;
  const mine = ({ account }: { account: string }) => account === data.visitor;

  return {
    hold: ({ path }: { path: string }) => faults.hold(path),
    release: () => faults.releaseAll(),
    /** For the next calls of this path. */
    fail: ({ path, fault, times = 1 }: { path: string; fault: Fault; times?: number }) =>
      faults.plan(path, fault, times),

    /** The latest calls under /api, oldest first. */
    seen: () => [...seen],

    /** A key to sign in with by hand. */
    newKey: () => issueKey(current()),

    revokeKeys() {
      data.keys = data.keys.filter((key) => !mine(key));
    },

    revokeRoutes() {
      for (const device of data.devices.filter(mine)) if (device.publicKey) device.revoked = true;
    },

    /** Makes this the account in the browser: whoever signs in next signs in to it. */
    visitAs(user: Partial<Account['user']> & { id: string }) {
      if (!data.accounts.some((account) => account.user.id === user.id)) data.accounts.push(newAccount(user));
      data.visitor = user.id;
    },

    /** With another `user.id`, keys that were issued before lead to that id from now on. */
    changeAccount({ user, ...change }: AccountChange) {
      const account = current();
      const entries = [...data.keys, ...data.devices].filter(mine);
      Object.assign(account, change);
      Object.assign(account.user, user);
      for (const entry of entries) entry.account = account.user.id;
      data.visitor = account.user.id;
    },

    changeSpace({ id }: { id: string }) {
      data.spaceId = id;
    },

    offer(capabilities: Record<string, unknown>) {
      Object.assign(data.capabilities, capabilities);
    },

    /** The maintenance status. Every change has a higher version, as the desktop expects it. */
    announce(status: Partial<Omit<ServiceStatus, 'version'>>) {
      const blank = { phase: 'normal' as const, message: '', startsAt: null, endsAt: null };
      data.status = { ...blank, ...status, version: data.status.version + 1 };
    },
  };
}

export type Control = ReturnType<typeof createControl>;
