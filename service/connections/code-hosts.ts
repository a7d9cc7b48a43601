/*
 * Serves the routes by which repositories on two code hosts are connected, found page by page and
 * subscribed to. Both hosts share one set of routes built from their `codeHosts` entry, so what
 * differs between them belongs there. The offered repositories are computed anew from the
 * connected person, while the account stores only those subscribed to. Apart from `authorize`,
 * each route goes through `connectionOf`, which refuses while nobody is connected.
 */
import type { Connection, HostedRepository } from '../../app/lib/contracts/sources/connections-state.js';
import { check, refuse, route, type Routes } from '../http.js';
import type { Account } from '../store.js';
import type { BrowserFlow, BrowserSteps, Choices } from './browser-steps.js';
import { question } from './choices.js';
import { connect, disconnect } from './connected.js';

interface CodeHost {
  id: 'gitee' | 'gitlab';
  name: string;
  origin: string;
  /** What it says to a webhook that the account may not make. */
  refusal: string;
}

/** Gitee and the public GitLab. */
const codeHosts: readonly CodeHost[] = [
  { id: 'gitee', name: 'Gitee', origin: 'https://gitee.com', refusal: 'gitee_webhook_create_forbidden' },
  { id: 'gitlab', name: 'GitLab', origin: 'https://gitlab.com', refusal: 'gitlab_permission_denied' },
];

/**
 * The thirty repositories make pages of 12, 12 and 6.
 */
const pageLength = 12;
const people = [
  { id: '41', name: 'Ann Lee', owner: 'ann' },
  { id: '42', name: 'Acme Robot', owner: 'acme' },
];
const parts = ['garden', 'api', 'web', 'docs', 'mobile', 'billing'];

/** Thirty for each person. One refuses webhooks, another doesn't say at first what became of its own. */
const repositoriesOf = ({ origin }: CodeHost, account: string | undefined) => {
  // An unknown or absent account falls back to the first person.
  const { owner } = people.find(({ id }) => id === account) ?? people[0]!;
  return Array.from({ length: 30 }, (_, index) => {
    // Names repeat after six parts and are then numbered: index 0 is 'ann/garden', 6 is
    // 'ann/garden-2' and 12 is 'ann/garden-3'.
    const name = `${owner}/${parts[index % parts.length]}${index < parts.length ? '' : `-${Math.floor(index / parts.length) + 1}`}`;
    return { id: `${owner}-${index}`, name, url: `${origin}/${name}`, private: index % 4 === 3 };
  });
};
/**
 * This and `silent` are positions in the list, the same for either person: 'ann/mobile' refuses
 * and 'ann/garden-2' is the silent one. Reordering `parts` changes which names they hit.
 */
const refusing = 4;
const silent = 6;

export function connectCodeHost(account: Account, host: CodeHost['id'], chosen: Choices = new URLSearchParams()) {
  const person = people.find(({ id }) => id === chosen.get('person')) ?? people[0]!;
  const known = account.connections?.[host] as Connection | undefined;
  // Subscriptions survive only when the same person authorizes again. `connect` applies this value
  // last, so another person starts with an empty list even over a live connection.
  const repositories = known?.account_id === person.id ? known.repositories : [];
  connect(account, host, { display_name: person.name, account_id: person.id, repositories });
}

const flow = ({ id, name }: CodeHost): BrowserFlow => ({
  ...{ name, perDevice: true },
  // Returning undefined says that nothing is left to ask.
  ask: (_, chosen) =>
    chosen.has('person')
      ? undefined
      : question(
          'As whom?',
          'person',
          people.map((person, index) => ({ value: person.id, label: person.name, checked: index === 0 })),
        ),
  accept: (account, chosen) => connectCodeHost(account, id, chosen),
});

function routesOf(steps: BrowserSteps, host: CodeHost): Routes {
  const { id: platform } = host;
  const path = `/api/v1/connections/${platform}` as const;

  // Returns the account's own object, with the list filled in if absent, so changes made by the
  // routes are kept.
  function connectionOf(account: Account): Connection & { repositories: HostedRepository[] } {
    const connection: Connection | undefined = account.connections?.[platform];
    check(connection?.connected, `${platform}_authorization_required`, 409);
    connection.repositories ??= [];
    return connection as Connection & { repositories: HostedRepository[] };
  }

  function subscribe(connection: ReturnType<typeof connectionOf>, action: 'bind' | 'check', url: unknown) {
    const all = repositoriesOf(host, connection.account_id);
    const place = all.findIndex((one) => one.url === url);
    check(place >= 0, `${platform}_object_unavailable`, 404);
    // Thrown before anything is changed, so a refusal leaves an existing subscription alone.
    if (place === refusing) throw refuse(403, host.refusal);
    const { id, name } = all[place]!;
    // Only the silent repository depends on the action: 'bind' leaves it disabled with
    // 'outcome_unknown', and a later 'check' makes it configured.
    const configured = place !== silent || action === 'check';
    // Taking the old entry out first keeps one entry for each repository, however often it is
    // bound.
    connection.repositories = connection.repositories.filter((one) => one.id !== id);
    const status = configured ? 'configured' : 'outcome_unknown';
    connection.repositories.push({ id, repo: name, url: all[place]!.url, enabled: configured, status });
    return { configured };
  }

  return {
    ...route(`POST ${path}/authorize`, steps.start(platform, flow(host))),

    ...route(`GET ${path}/discover`, ({ account, query }) => {
      // Page 1 starts at 0 and page 3 at 24. A missing page counts as 0 and gives -12, which is
      // refused, as is the NaN from a word.
      const start = (Number(query.get('page')) - 1) * pageLength;
      check(Number.isSafeInteger(start) && start >= 0, 'invalid_page');
      const all = repositoriesOf(host, connectionOf(account).account_id);
      // After page 1 comes '2', since 12 is below 30; page 3 reaches 36 and ends the list with
      // null.
      const next = start + pageLength < all.length ? String(start / pageLength + 2) : null;
      return { items: all.slice(start, start + pageLength), next };
    }),

    ...route(`POST ${path}/repository`, ({ account, data: { action, url, id, enabled } }) => {
      const connection = connectionOf(account);
      if (action === 'bind' || action === 'check') return subscribe(connection, action, url);
      const known = connection.repositories.find((one) => one.id === id);
      check(action === 'toggle' && typeof enabled === 'boolean', 'invalid_repository_action');
      check(known, `${platform}_repository_not_enabled`, 404);
      known.enabled = enabled;
      return {};
    }),

    ...route(`POST ${path}/disconnect`, ({ account, data: { confirm, account_id: person } }) => {
      check(confirm === true, 'confirmation_required');
      // The caller has to name the person it believes connected, so a stale view can't end someone
      // else's connection.
      check(connectionOf(account).account_id === person, `${platform}_connection_changed`, 409);
      disconnect(account, platform);
      return {};
    }),
  };
}

export const codeHostRoutes = (steps: BrowserSteps): Routes =>
  Object.assign({}, ...codeHosts.map((host) => routesOf(steps, host))) as Routes;
