/*
 * Derives from the stored connection state which platforms can send feedback. Each platform has
 * its own test of being active, and the result keeps the order of the table, not that of the
 * state. An empty or missing state yields an empty list.
 */
import type { ConnectionsState } from '../../contracts/sources/connections-state.js';
import {
  batchWorkspaceProviders,
  codeHostReady,
  connection,
  googleDocsConnected,
  isLive,
  workspaceAutoSubscribeReady,
  workspaceSourceConnected,
} from '../sources/connections.js';

/** The platforms from which feedback may come, always in this order. Rules and plugin updates depend on them. */
export function pluginUpdatePlatforms(state: ConnectionsState = {}): string[] {
  // A workspace counts if its source is connected or if it is ready to subscribe by itself; either
  // is enough.
  const workspaces = batchWorkspaceProviders.map((provider): [string, boolean] => [
    provider,
    workspaceSourceConnected(state, provider) || workspaceAutoSubscribeReady(state, provider),
  ]);
  const platforms: [string, boolean][] = [
    ['github', githubActive(state)],
    ['feishu', documentsActive(state.feishu_source)],
    ['lark', documentsActive(state.lark_source)],
    ['google', googleDocsConnected(state)],
    ['linear', workspaceSourceConnected(state, 'linear')],
    ...workspaces,
    ['websub', isLive(connection(state, 'websub'))],
    ['notion', connection(state, 'notion').status === 'authorized'],
    ['gitee', codeHostReady(state, 'gitee')],
    ['gitlab', codeHostReady(state, 'gitlab')],
  ];
  return platforms.filter(([, active]) => active).map(([platform]) => platform);
}

function githubActive(state: ConnectionsState): boolean {
  // Missing fields don't exclude GitHub: only an explicit false, or an authorization with a status
  // other than 'authorized', does.
  const { connected, enabled, authorization } = connection(state, 'github');
  if (connected === false || enabled === false) return false;
  if (authorization && authorization.status !== 'authorized') return false;
  // One usable repository is enough. Feishu entries can stand in the same map, so they are left
  // out by name or by provider, as are those disabled under `id:<id>`.
  return Object.values(state.repositories ?? {}).some(
    ({ id, repo, object }) =>
      !repo?.startsWith('feishu/') && object?.provider !== 'feishu' && !state.overrides?.[`id:${id}`]?.disabled,
  );
}

/**
 * A ready source without `enabled` counts as on.
 */
const documentsActive = (source: ConnectionsState['feishu_source']) =>
  source?.status === 'ready' && source.enabled !== false;
