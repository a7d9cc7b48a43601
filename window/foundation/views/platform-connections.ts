import type { Capabilities } from '../../../app/lib/contracts/account.js';
import type { Connection, ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import {
  batchWorkspaceProviders,
  googleDocsConnected,
  notionReady,
  workspaceAutoSubscribeReady,
  workspaceSourceConnected,
} from '../../../app/lib/domain/sources/connections.js';
import { deviceNotificationSources } from '../catalogues.js';
import type { ConnectionCard, Localize } from './connection-card.js';
import { feishuFamilyCard } from './feishu-card.js';
import { githubCard } from './github-card.js';
import { gitLabCard } from './gitlab-card.js';

/** One card for each collaboration platform that the service offers. Labels are source texts. */
export function platformConnections(
  snapshot: ConnectionsState | null | undefined = {},
  capabilities: Partial<Capabilities> = {},
  errors: Readonly<Record<string, string>> = {},
  localize: Localize = (text) => text,
): ConnectionCard[] {
  const state = snapshot ?? {};
  const offers = (provider: string) => Boolean(capabilities.providers?.includes(provider));
  const hasBatchSources = capabilities.batchSourcesVersion === 1;
  return [
    githubCard(state, capabilities, errors, localize),
    feishuFamilyCard('feishu', state, capabilities, errors, localize),
    feishuFamilyCard('lark', state, capabilities, errors, localize),
    notionCard(state),
    [1, 2, 3].some((version) => capabilities.googleDocsFeedbackVersion === version) && googleCard(state),
    systemNotificationsCard(state),
    capabilities.gmailSignalsVersion === 1 && gmailCard(state),
    capabilities.workspaceSignalsVersion === 1 && offers('linear') && workspaceSourceCard(state, 'linear'),
    ...batchWorkspaceProviders.map((id) => hasBatchSources && offers(id) && workspaceSourceCard(state, id)),
    hasBatchSources && offers('websub') && websubCard(state),
    giteeCard(state),
    gitLabCard(state, capabilities.connections?.gitlab, localize),
  ].filter((card) => card !== false);
}

const connectionOf = (state: ConnectionsState, id: string): Connection => state.connections?.[id] ?? {};

/** The form that most platforms share: not connected, connected but unfinished, ready. */
function plainCard(id: string, connected: boolean, ready: boolean, identity = ''): ConnectionCard {
  return {
    id,
    connected,
    ready,
    attention: false,
    issue: '',
    status: ready ? '已接入' : connected ? '待完成' : '待接入',
    tone: ready ? 'success' : connected ? 'warning' : 'neutral',
    cta: connected ? '管理连接' : '立即接入',
    identity,
  };
}

function notionCard(state: ConnectionsState): ConnectionCard {
  const { connected, display_name } = connectionOf(state, 'notion');
  return plainCard('notion', Boolean(connected), notionReady(state), display_name);
}

function googleCard(state: ConnectionsState): ConnectionCard {
  const connected = googleDocsConnected(state);
  const card = plainCard('google', connected, connected, connectionOf(state, 'google').display_name);
  return connected ? { ...card, status: '已授权' } : card;
}

function systemNotificationsCard(state: ConnectionsState): ConnectionCard {
  const sources = deviceNotificationSources.map((id) => ({ id, ...connectionOf(state, id) }));
  const enabled = sources.filter((source) => source.enabled);
  const ready = sources.filter((source) => source.ready);
  const identity = (ready.length ? ready : enabled)
    .map(({ id }) => (id === 'mac-notifications' ? 'Mac' : 'iPhone'))
    .join(' · ');
  return plainCard('system-notifications', enabled.length > 0, ready.length > 0, identity);
}

function gmailCard(state: ConnectionsState): ConnectionCard {
  const { connected, ready, reauthorize, enabled, email } = connectionOf(state, 'gmail');
  const card = plainCard('gmail', Boolean(connected), Boolean(ready), email);
  if (ready) return card;
  const tone = connected && enabled ? 'warning' : 'neutral';
  if (reauthorize) return { ...card, status: '需要恢复', tone };
  return connected && !enabled ? { ...card, status: '已暂停', tone } : { ...card, tone };
}

function workspaceSourceCard(state: ConnectionsState, id: string): ConnectionCard {
  const { connected, needs_authorization: needsAuthorization, scopes, display_name } = connectionOf(state, id);
  const ready = workspaceSourceConnected(state, id) || workspaceAutoSubscribeReady(state, id);
  const card = plainCard(id, Boolean(connected), ready, display_name);
  if (connected && needsAuthorization === true) {
    return { ...card, status: '需重新授权', tone: 'warning', cta: '重新授权' };
  }
  const isAuthorizedOnly = connected && !ready && !scopes?.length;
  return isAuthorizedOnly ? { ...card, status: '已授权', tone: 'neutral' } : card;
}

function websubCard(state: ConnectionsState): ConnectionCard {
  const scopes = connectionOf(state, 'websub').scopes ?? [];
  return plainCard(
    'websub',
    scopes.some((scope) => scope.state !== 'failed'),
    scopes.some((scope) => scope.state === 'live'),
  );
}

function giteeCard(state: ConnectionsState): ConnectionCard {
  const { connected, status, repositories = [], display_name } = connectionOf(state, 'gitee');
  const ready = status === 'authorized' && repositories.some((repository) => repository.enabled);
  return plainCard('gitee', Boolean(connected), ready, display_name);
}
