import type { Connection, ConnectionsState } from '../../contracts/sources/connections-state.js';

export const batchWorkspaceProviders = Object.freeze(['clickup', 'bitbucket', 'frameio'] as const);
export const workspaceFeedbackProviders = Object.freeze(['figma', 'linear', ...batchWorkspaceProviders] as const);

export function connection(state: ConnectionsState, provider: string): Connection {
  const { connections } = state;
  return (connections && Object.hasOwn(connections, provider) && connections[provider]) || {};
}

export const isLive = ({ scopes }: Connection) => scopes?.some(({ state }) => state === 'live') ?? false;
const isAuthorized = ({ connected, needs_authorization }: Connection) => Boolean(connected) && !needs_authorization;

export function notionReady(state: ConnectionsState = {}): boolean {
  const { connected, status, webhook_ready } = connection(state, 'notion');
  return connected === true && status === 'authorized' && webhook_ready === true;
}

export function codeHostReady(state: ConnectionsState, provider: string): boolean {
  const { status, repositories } = connection(state, provider);
  if (status === 'authorized' && repositories?.some(({ enabled }) => enabled)) return true;
  return provider === 'gitlab' && (state.gitlab_local?.instances?.some(({ enabled }) => enabled) ?? false);
}

export function googleDocsConnected(state: ConnectionsState = {}): boolean {
  return connection(state, 'google').connected === true;
}

export function workspaceSourceConnected(state: ConnectionsState, provider: string): boolean {
  const source = connection(state, provider);
  return isAuthorized(source) && isLive(source);
}

export function workspaceAutoSubscribeReady(state: ConnectionsState, provider: string): boolean {
  const source = connection(state, provider);
  return source.auto_subscribe === true && isAuthorized(source);
}

/** Whether at least one collaboration source can deliver feedback. Figma alone can't. */
export function sourceReady(state: ConnectionsState = {}): boolean {
  const repositoryReady = ({ id }: { id: string | number }) => !state.overrides?.[`id:${id}`]?.disabled;
  return (
    googleDocsConnected(state) ||
    codeHostReady(state, 'gitee') ||
    codeHostReady(state, 'gitlab') ||
    notionReady(state) ||
    Object.values(state.repositories ?? {}).some(repositoryReady) ||
    ['linear', ...batchWorkspaceProviders].some(
      (provider) => workspaceSourceConnected(state, provider) || workspaceAutoSubscribeReady(state, provider),
    ) ||
    isLive(connection(state, 'websub')) ||
    state.feishu_source?.status === 'ready' ||
    state.lark_source?.status === 'ready'
  );
}
