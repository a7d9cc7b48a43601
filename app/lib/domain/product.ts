import type { Connection, ConnectionsState } from '../contracts/sources/connections-state.js';

const officialURL = 'https://tavirn.example';
const supportEmail = 'support@tavirn.example';

/** The links of this build. */
export const product = Object.freeze({
  officialURL,
  subscriptionURL: `${officialURL}/account/subscription`,
  billingURL: `${officialURL}/account/billing`,
  helpURL: `${officialURL}/#faq`,
  downloadURL: `${officialURL}/#download`,
  supportEmail,
  supportURL: `mailto:${supportEmail}`,
  feedbackURL: 'https://code.tavirn.example/tavirn/issues',
  discordURL: 'https://chat.tavirn.example/invite',
  feishuCommunityURL: 'https://feishu.tavirn.example/join?link_token=community',
});

export const batchWorkspaceProviders = Object.freeze(['clickup', 'bitbucket', 'frameio'] as const);
export const workspaceFeedbackProviders = Object.freeze(['figma', 'linear', ...batchWorkspaceProviders] as const);

export function internalFeatures(packaged = false, environment: NodeJS.ProcessEnv = process.env): boolean {
  return !packaged && environment.TAVIRN_INTERNAL_CONFIGURATION === '1';
}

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

/** Whether the official service speaks the protocol that this build was made for. */
export function officialProtocolReady(capabilities: Record<string, unknown> = {}): boolean {
  return (
    capabilities.artifactBindingsVersion === 1 &&
    capabilities.handoffVersion === 2 &&
    capabilities.feedbackVersion === 1 &&
    capabilities.onboardingVersion === 1 &&
    capabilities.dispatchVersion === 1
  );
}

const loopbackHosts = new Set(['localhost', '127.0.0.1', '[::1]']);

/** A development build may read its help from a site on this computer. */
export function resolveHelpURL(development = false, helpOrigin = ''): string {
  if (!development || !URL.canParse(helpOrigin)) return product.helpURL;
  const { protocol, hostname, username, password, pathname, search, hash, origin } = new URL(helpOrigin);
  const bare = !username && !password && pathname === '/' && !search && !hash;
  const local = /^https?:$/.test(protocol) && loopbackHosts.has(hostname);
  return bare && local ? `${origin}/docs/quickstart` : product.helpURL;
}
