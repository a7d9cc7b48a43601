import type { ConnectionCapability } from '../../../app/lib/contracts/account.js';
import type {
  Connection,
  ConnectionsState,
  LocalGitlab,
  LocalGitlabInstance,
} from '../../../app/lib/contracts/sources/connections-state.js';
import { fillPlaceholders } from '../translation.js';
import type { ConnectionCard, Localize } from './connection-card.js';

interface EntryStatus {
  status: string;
  ready: boolean;
  issue: boolean;
  /** The code of what went wrong, if it is known. */
  error?: string;
}

/** What the public instance is called. */
export const publicGitlab = 'GitLab.com';
const paused = '已暂停接收';

const entry = (status: string, more: Partial<EntryStatus> = {}): EntryStatus => ({
  status,
  ready: false,
  issue: false,
  ...more,
});

/** A hosted account of GitLab or Gitee with its repositories. */
function codeHostStatus(account: Connection, capability: ConnectionCapability = {}): EntryStatus {
  if (account.status !== 'authorized') {
    return entry(account.status === 'reauthorization_required' ? '需重新授权' : '授权待确认', { issue: true });
  }
  if (capability.available === false) return entry('接入服务不可用', { issue: true });
  const repositories = account.repositories ?? [];
  const receives = repositories.some(({ enabled, status }) => enabled && (!status || status === 'configured'));
  const isUnclear = repositories.some(({ status }) => status === 'outcome_unknown' || status === 'not_configured');
  if (isUnclear) return entry(receives ? '部分仓库需检查' : '订阅需检查', { ready: receives, issue: true });
  if (receives) return entry('已接入', { ready: true });
  return entry(repositories.length ? paused : '待添加仓库');
}

/** One self-managed instance, which this machine polls. */
export function gitLabInstanceStatus(instance: LocalGitlabInstance, local: LocalGitlab = {}): EntryStatus {
  if (!instance.enabled) return entry(paused);
  if (local.receiver_error) return entry('检查失败', { issue: true, error: local.receiver_error });
  const tracked = (local.tracked ?? []).filter((request) => request.instance === instance.instance);
  const errors = tracked.flatMap((request) => request.error || []);
  if (!errors.length) return entry('已接入', { ready: true });
  const isPartial = errors.length < tracked.length;
  return entry(isPartial ? '部分 MR 检查失败' : '检查失败', { ready: isPartial, issue: true, error: errors[0] });
}

/** The public one first, if it is connected. */
export function gitLabEntries({ connections, gitlab_local }: ConnectionsState, capability?: ConnectionCapability) {
  const account: Connection = connections?.gitlab ?? {};
  const local: LocalGitlab = gitlab_local ?? {};
  return [
    ...(account.connected ? [{ name: publicGitlab, ...codeHostStatus(account, capability) }] : []),
    ...(local.instances ?? []).map((row) => ({ name: row.instance, ...gitLabInstanceStatus(row, local) })),
  ];
}

export function gitLabCard(
  state: ConnectionsState,
  capability: ConnectionCapability | undefined,
  localize: Localize,
): ConnectionCard {
  const account: Connection = state.connections?.gitlab ?? {};
  const instances = state.gitlab_local?.instances ?? [];
  const entries = gitLabEntries(state, capability);

  const connected = entries.length > 0;
  const ready = entries.some((item) => item.ready);
  const attention = entries.some((item) => item.issue);

  function label(): Pick<ConnectionCard, 'status' | 'tone'> {
    if (attention) return { status: ready ? '部分异常' : '需要处理', tone: 'warning' };
    if (ready) return { status: '已接入', tone: 'success' };
    if (!connected) return { status: '待接入', tone: 'neutral' };
    if (entries.every(({ status }) => status === paused)) return { status: paused, tone: 'neutral' };
    return { status: '待完成', tone: 'warning' };
  }

  const hosted = account.connected && [publicGitlab, account.display_name].filter(Boolean).join(' · ');
  const count = localize(instances.length === 1 ? '1 个自托管实例' : '{p0} 个自托管实例');
  const selfManaged = instances.length && fillPlaceholders(count, [instances.length]);
  return {
    id: 'gitlab',
    connected,
    ready,
    attention,
    issue: '',
    ...label(),
    cta: connected ? '管理连接' : '立即接入',
    identity: [hosted, selfManaged].filter(Boolean).join(' / '),
    healthDetail: entries.map(({ name, status }) => `${name}${localize('：')}${localize(status)}`).join(localize('；')),
  };
}
