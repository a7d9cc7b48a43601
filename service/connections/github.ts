/*
 * Plays a GitHub connection: who authorized it, which installations were chosen, and which
 * repositories are followed. The browser steps write `granted`, the sync route carries it over
 * into `synchronized`, and the repository action changes `paused`. Repositories are derived from
 * `synchronized`, so a wider choice has no effect on them until the next sync, whereas a new
 * authorization fills both lists at once. A revocation keeps the lists but stops everything until
 * the user authorizes again.
 */
import type { ConnectionsState } from '../../app/lib/contracts/sources/connections-state.js';
import { check, type Routes } from '../http.js';
import type { Account } from '../store.js';
import type { BrowserFlow, BrowserSteps, Choices } from './browser-steps.js';
import { question } from './choices.js';
import { disconnect } from './connected.js';
import { identities, identityOf } from './github-accounts.js';

/** What an account has allowed on GitHub, and what the service knows of it. */
export interface GithubConnection {
  /** GitHub's own id of the user. */
  user: number;
  /** The installations that GitHub grants now. */
  granted: number[];
  /** Those of the last synchronization. */
  synchronized: number[];
  /**
   * Unlike a disconnection, this leaves the record in place, so the snapshot can still name the
   * user who has to authorize again.
   */
  revoked?: boolean;
  /** Ids of the repositories that don't count. */
  paused: number[];
}

/**
 * Installations, not repositories, for each page of `discover`.
 */
const pageLength = 2;

export function connectGithub(account: Account, chosen: Choices = new URLSearchParams()) {
  const identity = identityOf(chosen.get('user')) ?? identities[0]!;
  // `asked` tells an empty choice from a page never shown: with it and nothing ticked the grant is
  // empty, without it the first installation is granted.
  const granted = chosen.has('asked')
    ? chosen.getAll('installation').map(Number)
    : identity.installations.slice(0, 1).map(({ id }) => id);
  // Pauses from an earlier authorization survive, as only the fields in the last spread are
  // overwritten. Both lists share one array here, which works because the code below replaces them
  // and never changes them in place.
  account.github = {
    paused: [],
    ...account.github,
    ...{ user: identity.id, granted, synchronized: granted, revoked: false },
  };
}

/** The installations of these ids, without what still waits for a yes. */
const installationsOf = ({ user }: GithubConnection, ids: readonly number[]) =>
  identityOf(user)!.installations.filter(({ id, needsApproval }) => ids.includes(id) && !needsApproval);

/**
 * A suspended installation drops out here but not from `installationsOf`, so the snapshot lists it
 * without its repositories.
 */
const repositoriesOf = (github: GithubConnection) =>
  installationsOf(github, github.synchronized)
    .filter(({ suspended }) => !suspended)
    .flatMap(({ id, repositories }) => repositories.map((one) => ({ ...one, installation_id: id })));

/** GitHub's part of the connections snapshot. */
export function githubState({ github }: Account): ConnectionsState {
  if (!github) return { repositories: {}, installations: {}, overrides: {} };
  const { id, login, installations } = identityOf(github.user)!;
  const authorization = { login, user_id: id };
  // Goes by `granted`, so the wait shows right after the choice, before any sync.
  const waits = installations.some((one) => one.needsApproval && github.granted.includes(one.id));
  return {
    connections: {
      github: {
        ...{ connected: !github.revoked, display_name: login },
        authorization: github.revoked
          ? { ...authorization, status: 'reauthorization_required', reason: 'revoked' }
          : { ...authorization, status: 'authorized' },
      },
    },
    repositories: Object.fromEntries(repositoriesOf(github).map((one) => [one.id, one])),
    installations: Object.fromEntries(
      installationsOf(github, github.synchronized).map(({ id: own, account, suspended }) => [
        own,
        { account, suspended },
      ]),
    ),
    overrides: Object.fromEntries(github.paused.map((own) => [`id:${own}`, { disabled: true }])),
    ...(waits && { github_approval_pending: true }),
  };
}

/** Whether what happens in a repository is fetched. */
export function tracksGithub(github: GithubConnection, repo: string): boolean {
  // A repository outside the synchronized installations is unknown here and therefore not
  // followed, even if its installation is already granted.
  const known = repositoriesOf(github).find((one) => one.repo === repo);
  return !github.revoked && known !== undefined && !github.paused.includes(known.id);
}

/**
 * Labels read like 'acme (24 repositories)' or 'northwind (1 repository, its administrator has to
 * approve)'.
 */
function askInstallations(user: number, granted: readonly number[]): string {
  const choices = identityOf(user)!.installations.map((one) => {
    const count = one.repositories.length;
    const remark = one.suspended ? ', suspended' : one.needsApproval ? ', its administrator has to approve' : '';
    const label = `${one.account} (${count === 1 ? '1 repository' : `${count} repositories`}${remark})`;
    return { value: one.id, label, checked: granted.includes(one.id) };
  });
  return question('Where?', 'installation', choices, true);
}

const authorization: BrowserFlow = {
  name: 'GitHub',
  // Two pages: without a known user it asks for one, then for the installations. `asked` is tested
  // first because the last form still carries the user, and the second page would otherwise come
  // back forever.
  ask(_, chosen) {
    const identity = identityOf(chosen.get('user'));
    if (chosen.has('asked')) return undefined;
    if (identity) return askInstallations(identity.id, [identity.installations[0]!.id]);
    const choices = identities.map(({ id, login }, index) => ({ value: id, label: `@${login}`, checked: index === 0 }));
    return question('As whom?', 'user', choices);
  },
  accept: connectGithub,
};

/** The repositories follow with the next synchronization. */
const scope: BrowserFlow = {
  name: 'GitHub',
  // Without a connection there is nothing to widen, so no page is shown and `accept` changes
  // nothing.
  ask: ({ github }, chosen) =>
    chosen.has('asked') || !github ? undefined : askInstallations(github.user, github.granted),
  accept({ github }, chosen) {
    // Leaves `synchronized` alone, and without an answered page the earlier grant stands.
    if (github && chosen.has('asked')) github.granted = chosen.getAll('installation').map(Number);
  },
};

/**
 * Tells a missing connection from a revoked one, with an error code for each.
 */
function authorized({ github }: Account): GithubConnection {
  check(github, 'github_authorization_required', 409);
  check(!github.revoked, 'github_authorization_invalid', 409);
  return github;
}

export const githubRoutes = (steps: BrowserSteps): Routes => ({
  'POST /api/v1/connections/github/authorize': steps.start('github', authorization),
  'POST /api/v1/connections/github/connect': steps.start('github', authorization),
  'POST /api/v1/connections/github/install': steps.start('github', scope),

  'GET /api/v1/connections/github/discover'({ account, query }) {
    const github = authorized(account);
    const page = Number(query.get('page'));
    check(Number.isSafeInteger(page) && page > 0, 'invalid_page');
    // Installations awaiting approval are left out before paging. With 3, 4, 5 and 6 granted, page
    // 1 holds 3 and 4 and page 2 holds 5, after which `next` is null.
    const all = installationsOf(github, github.granted);
    const items = all.slice((page - 1) * pageLength, page * pageLength);
    return {
      items: items.map(({ id, account: owner, suspended = false }) => ({ id, account: owner, suspended })),
      next: page * pageLength < all.length ? page + 1 : null,
    };
  },

  'POST /api/v1/connections/github/sync'({ account, data: { all, id } }) {
    check(all === true || id, 'invalid_synchronisation');
    const github = authorized(account);
    // A sync of a single installation also drops those no longer granted, but doesn't bring in
    // others that were newly granted.
    const kept = github.synchronized.filter((own) => github.granted.includes(own));
    // The set keeps an installation that is synchronized again from being listed twice.
    github.synchronized = all ? [...github.granted] : [...new Set([...kept, Number(id)])];
    return {};
  },

  'POST /api/v1/connections/github/disconnect'({ account, data: { expected_user_id: expected } }) {
    // The caller names the user it believes connected; if someone else has authorized since,
    // nothing is removed.
    check(account.github && account.github.user === expected, 'github_authorization_changed', 409);
    delete account.github;
    // Leaves the mark of a disconnected platform in `connections`, now that the GitHub record
    // itself is gone.
    disconnect(account, 'github');
    return {};
  },

  'POST /api/v1/repositories/action'({ account: { github }, data: { repo, action } }) {
    check(action === 'enable' || action === 'disable', 'invalid_repository_action');
    // Only repositories of synchronized, unsuspended installations can be switched; others get a
    // 404.
    const known = github && repositoriesOf(github).find((one) => one.repo === repo);
    check(known, 'github_repository_access_denied', 404);
    // Removing the id first makes both actions repeatable: enabling ends here, and disabling twice
    // still leaves one entry.
    github.paused = github.paused.filter((id) => id !== known.id);
    if (action === 'disable') github.paused.push(known.id);
    return {};
  },
});
