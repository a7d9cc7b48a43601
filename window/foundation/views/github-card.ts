import type { Capabilities, ConnectionCapability } from '../../../app/lib/contracts/account.js';
import type { Connection, ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import { githubPermissionLabels, githubRepositories } from '../catalogues.js';
import { errorText } from '../errors.js';
import { fillPlaceholders } from '../translation.js';
import type { ConnectionCard, Localize } from './connection-card.js';
import type { Tone } from './receiving.js';

export interface GithubCard extends ConnectionCard {
  authorization?: Connection['authorization'];
  sharedInstallations?: unknown;
  authorized: boolean;
  /** Null when nothing tells whether the service can serve GitHub. */
  serverReady: boolean | null;
  serviceReason: string;
}

export function githubCard(
  state: ConnectionsState,
  capabilities: Partial<Capabilities>,
  errors: Readonly<Record<string, string>>,
  localize: Localize,
): GithubCard {
  const account: Connection = state.connections?.github ?? {};
  const capability = capabilities.connections?.github ?? {};
  const repositories = githubRepositories(state);
  const installations = Object.values(state.installations ?? {});
  const receiving = repositories.filter(({ override }) => !override.disabled);
  const { authorization, permissions = [], checked_at } = account;
  const approvalPending = Boolean(state.github_approval_pending);

  const authorized = authorization
    ? authorization.status === 'authorized'
    : Boolean(account.connected || installations.length || repositories.length || approvalPending);
  const serverReady = isServerReady(capability, state.github);
  const serviceReason =
    capability.reason === 'github_config_invalid'
      ? '官方 GitHub 接入配置异常，请联系 Tavirn。'
      : '官方 GitHub 接入尚未完成配置。';

  const error = errors.github || errors.githubSync;
  const suspended = [...installations, ...(account.accounts ?? [])].some((item) => item.suspended);
  const missing = permissions.filter(
    ({ required, status }) => required && (status === 'missing' || status === 'denied'),
  );

  function findIssue(): string {
    if (error) return errorText(error);
    if (authorization?.status === 'reauthorization_required') return 'GitHub 授权已失效或需要恢复，请重新授权。';
    if (authorized && serverReady === false) return serviceReason;
    if (suspended) return 'GitHub 应用授权已暂停，请重新授权后同步数据。';
    if (authorized && missing.length) {
      const names = missing.map(({ name }) => localize(githubPermissionLabels.get(name) ?? name));
      return fillPlaceholders(localize('缺少{p0}权限，请重新授权 GitHub。'), [names.join(localize('、'))]);
    }
    return approvalPending ? '正在等待组织管理员批准，批准后可同步数据。' : '';
  }

  const issue = findIssue();
  const ready = authorized && receiving.length > 0 && !issue;

  function status(): string {
    const onlyApproval = approvalPending && !error && !suspended && !missing.length && serverReady !== false;
    if (issue) return onlyApproval ? '待审批' : authorized ? '需要处理' : '接入失败';
    if (ready) return '已接入';
    if (!authorized) return '待接入';
    return repositories.length ? '已暂停接收' : '待同步';
  }

  function tone(): Tone {
    if (errors.github && !authorized) return 'danger';
    if (issue || (authorized && !repositories.length)) return 'warning';
    return ready ? 'success' : 'neutral';
  }

  function action(): string {
    if (issue) return '修复连接';
    if (ready || repositories.length) return '管理连接';
    return authorized ? '继续接入' : '立即接入';
  }

  const owners = () => [...new Set([...installations, ...repositories].map((item) => item.account).filter(Boolean))];
  return {
    id: 'github',
    connected: Boolean(account.connected) || installations.length > 0,
    ready,
    attention: Boolean(issue),
    issue,
    status: status(),
    tone: tone(),
    cta: action(),
    identity: authorization?.login ? `@${authorization.login}` : account.display_name || owners().join('、'),
    scope: repositories.length ? fillPlaceholders('{p0} 个接收仓库', [receiving.length]) : '',
    permissions,
    checked_at,
    authorization,
    sharedInstallations: capability.sharedInstallations,
    authorized,
    serverReady,
    serviceReason,
  };
}

function isServerReady(capability: ConnectionCapability, github: ConnectionsState['github']): boolean | null {
  if (capability.available === false) return false;
  if (capability.ready !== undefined) return Boolean(capability.ready);
  return github ? Boolean(github.id) : null;
}
