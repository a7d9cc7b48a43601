import type { ConnectionsState, HostedRepository } from '../../../../app/lib/contracts/sources/connections-state.js';
import { snapshot } from './account-data.js';

const names = ['garden', 'irrigation', 'seed-catalogue', 'greenhouse-sensors', 'orchard-map', 'website', 'handbook'];
const repositoryName = (index: number) => `${names[index % names.length]}${index < names.length ? '' : `-${index}`}`;

/** 26 repositories of one person and one organization. */
const onGithub = Object.fromEntries(
  Array.from({ length: 26 }, (_, index) => {
    const [account, installation_id] = index < 8 ? ['ann', 3] : ['acme', 4];
    return [index + 7, { id: index + 7, repo: `${account}/${repositoryName(index)}`, installation_id }];
  }),
);

const hosted = (index: number, more: HostedRepository = {}): HostedRepository => ({
  ...{
    id: String(index),
    repo: `acme/${repositoryName(index)}`,
    url: `https://gitee.com/acme/${repositoryName(index)}`,
  },
  ...{ enabled: true, status: 'configured' },
  ...more,
});

const accounts = {
  gitee: { connected: true, status: 'authorized', display_name: 'Mara Lindqvist', account_id: '41' },
  notion: {
    ...{ connected: true, status: 'authorized', display_name: 'Relay Labs', workspace_id: 'w1' },
    webhook_ready: true,
  },
  github: {
    ...{ connected: true, display_name: 'mara-l' },
    authorization: { status: 'authorized', login: 'mara-l', user_id: 7 },
  },
};

const repositories = [hosted(0), hosted(1, { enabled: false }), hosted(2, { status: 'outcome_unknown' })];

const instance = {
  ...{ instance: 'https://git.relay.internal', account_id: '3', display_name: 'Mara Lindqvist' },
  ...{ version: '17.9.1', enabled: true },
};

/** How the panels can look, by name. */
const scenes = {
  connected: {
    connections: {
      ...snapshot.connections,
      ...accounts,
      gitee: { ...accounts.gitee, repositories },
      gitlab: { ...accounts.gitee, repositories },
    },
    repositories: onGithub,
    overrides: { 'id:9': { disabled: true } },
    installations: { 3: { account: 'ann' }, 4: { account: 'acme' } },
    gitlab_local: {
      instances: [instance, { ...instance, instance: 'https://code.acme.test', enabled: false }],
      tracked: [],
    },
  },
  empty: { connections: {}, repositories: {}, overrides: {}, installations: {}, gitlab_local: null },
  trouble: {
    connections: {
      github: {
        ...accounts.github,
        authorization: { ...accounts.github.authorization, status: 'reauthorization_required', reason: 'revoked' },
      },
      notion: { ...accounts.notion, status: 'revocation_pending' },
      gitee: { ...accounts.gitee, status: 'reauthorization_required' },
    },
    ...{ repositories: {}, installations: {} },
    gitlab_local: { instances: [instance], tracked: [], ...{ receiver_error: 'gitlab_network_unavailable' } },
  },
} satisfies Record<string, ConnectionsState>;

export type ConnectionScene = keyof typeof scenes;

/** What the platforms' panels ask. What is changed there stays so. */
export function scriptedConnections(state: ConnectionsState) {
  let signals = { collaboration: true, updates: false, missing_permissions: ['contents'] };

  /** The records themselves stay: the cloud sources write into them too. */
  function change({ connections, ...patch }: ConnectionsState) {
    Object.assign(state, structuredClone(patch));
    if (!connections) return;
    const own = (state.connections ??= {});
    const next = structuredClone(connections);
    for (const id of Object.keys(own)) delete own[id];
    Object.assign(own, next);
  }

  function changeHosted(provider: string, alter: (repositories: HostedRepository[]) => HostedRepository[]) {
    const account = state.connections?.[provider];
    const next = { ...account, repositories: alter(account?.repositories ?? []) };
    change({ connections: { ...state.connections, [provider]: next } });
  }

  function changeGitlab({ action, instance: address, enabled }: any) {
    const known = state.gitlab_local?.instances ?? [];
    const one = { ...instance, ...known.find((row) => row.instance === address), instance: address };
    if (action === 'toggle') one.enabled = enabled;
    const others = known.filter((row) => row.instance !== address);
    const next = { tracked: [], instances: action === 'remove' ? others : [...others, one] };
    change({ gitlab_local: next });
    return next;
  }

  const page = (number: number) => ({
    items: Array.from({ length: 12 }, (_, index) => {
      const { id, repo, url } = hosted((number - 1) * 12 + index);
      return { id, name: repo, url, private: index % 3 === 0 };
    }),
    next: number < 3 ? number + 1 : null,
  });

  function answer(path: string, query: URLSearchParams, input: any): unknown {
    const [, provider = '', operation = ''] = /^\/api\/v1\/connections\/([\w-]+)\/([\w-]+)$/.exec(path) ?? [];
    if (path === '/api/v1/github-signals/settings') {
      return input ? (signals = { ...signals, [input.group]: input.enabled }) : signals;
    }
    if (path === '/api/v1/repositories/action') {
      const { id } = Object.values(state.repositories ?? {}).find(({ repo }) => repo === input.repo)!;
      change({ overrides: { ...state.overrides, [`id:${id}`]: { disabled: input.action === 'disable' } } });
      return {};
    }
    if (path === '/api/v1/connections/gitlab/local') return changeGitlab(input);
    if (['authorize', 'connect', 'install'].includes(operation))
      return { url: `https://${provider}.example/authorize` };
    if (provider === 'github') return operation === 'discover' ? { items: [], next: null } : {};
    if (operation === 'discover') return page(Number(query.get('page')));
    if (operation === 'disconnect') {
      change({ connections: { ...state.connections, [provider]: { connected: false } } });
      return {};
    }
    if (operation !== 'repository') return undefined;
    changeHosted(provider, (known) => {
      if (input.action === 'toggle') {
        return known.map((one) => (one.id === input.id ? { ...one, enabled: input.enabled } : one));
      }
      const found = Array.from({ length: 36 }, (_, index) => hosted(index)).find(({ url }) => url === input.url)!;
      return [...known.filter(({ id }) => id !== found.id), found];
    });
    return { configured: true };
  }

  return { answer, change, show: (scene: ConnectionScene) => change(scenes[scene]) };
}
