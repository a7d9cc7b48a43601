import type { ServiceStatus } from '../app/lib/contracts/desktop-status.js';
import { artifactAt } from './artifact-addresses.js';
import type { CloudConnections } from './connections/cloud.js';
import { connectPlatform } from './connections/received.js';
import type { Fault, Faults } from './faults.js';
import type { Comment, Feedback, Update } from './feedback.js';
import type { Gitlab } from './platforms/gitlab/index.js';
import type { Platforms } from './platforms/index.js';
import { check } from './http.js';
import type { Push } from './push.js';
import type { Reviews } from './reviews/index.js';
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
  push: Push;
  feedback: Feedback;
  platforms: Platforms;
  gitlab: Gitlab;
  reviews: Reviews;
  issueKey: (account: Account) => string;
}

/**
 * What tests and curious people change behind the desktop's back; over HTTP it is POST /control/<name>.
 * All of it concerns the account in the browser.
 */
export function createControl({
  store: { data },
  faults,
  seen,
  push,
  feedback,
  platforms,
  gitlab,
  reviews,
  issueKey,
}: Parts) {
  const current = () => data.accounts.find(({ user }) => user.id === data.visitor)!;
  const mine = ({ account }: { account: string }) => account === data.visitor;

  return {
    hold: ({ path }: { path: string }) => faults.hold(path),
    release: () => faults.releaseAll(),
    /** For the next calls of this path. */
    fail: ({ path, fault, times = 1 }: { path: string; fault: Fault; times?: number }) =>
      faults.plan(path, fault, times),

    /** Cuts the push connections, and those of the platforms. */
    disconnect() {
      push.disconnect();
      platforms.disconnect();
    },

    /** As if the user had connected the platform on the service's website. */
    connect: ({ platform }: { platform: string }) => connectPlatform(current(), platform),

    /** What became of a team, task, project or website that delivers feedback, without the wait. */
    scope({ id, state }: { id: string; state: string }) {
      const connections = Object.values((current().connections ?? {}) as CloudConnections);
      const scope = connections.flatMap(({ scopes = [] }) => scopes).find((one) => one.id === id);
      check(scope, 'not_found', 404);
      scope.state = state;
      delete scope.settles;
    },

    /** What somebody writes about an artifact, a new mail for "mailto:", or an article of a subscribed website. */
    comment: (written: Comment) => platforms.write(written) ?? feedback.comment(current(), written),

    /** A project of the user's own GitLab moves. */
    moveProject: gitlab.move,

    /** A new issue or release on GitHub. */
    publish: (update: Update) => feedback.publish(current(), update),

    /** What an invited person says about a website. */
    remark: reviews.remark,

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

    offer(capabilities: Record<string, unknown>) {
      Object.assign(data.capabilities, capabilities);
    },

    /** What the service knows of artifacts and their devices, disabled ones included. */
    bindings: () => current().bindings ?? [],

    disableBinding({ id }: { id: string }) {
      for (const binding of current().bindings ?? []) if (binding.id === id) binding.status = 'disabled';
    },

    /** Posts an agent's answer on the platform. It comes back as feedback, like anybody's. */
    reply({ unlessOwn, ...written }: Comment & { unlessOwn?: string }) {
      const account = current();
      if (unlessOwn && account.replies?.some(({ native_id }) => native_id === unlessOwn)) return {};
      const posted = platforms.write({ author: account.user.name, ...written }, true);
      if (posted) return posted;
      const { externalId: object, provider } = artifactAt(written.url);
      const { kind = provider === 'github' ? 'issue_comment' : 'document_reply', parent_id = '' } = written;
      const { native_id } = feedback.comment(account, { author: account.user.name, ...written });
      (account.replies ??= []).push({ native_id, object, kind, parent_id });
      return { native_id };
    },

    /** The maintenance status. Every change has a higher version, as the desktop expects it. */
    announce(status: Partial<Omit<ServiceStatus, 'version'>>) {
      const blank = { phase: 'normal' as const, message: '', startsAt: null, endsAt: null };
      data.status = { ...blank, ...status, version: data.status.version + 1 };
    },
  };
}

export type Control = ReturnType<typeof createControl>;
