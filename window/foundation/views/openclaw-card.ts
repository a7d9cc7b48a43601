import type { FullStatus } from '../../../app/lib/contracts/desktop-status.js';
import type { IntegrationRecord } from '../../../app/lib/contracts/profile.js';
import { integrationReady, openClawFeatures } from '../../../app/lib/domain/openclaw/integration.js';
import { errorText } from '../errors.js';
import type { Tone } from './receiving.js';

/** What the running operation is doing, by the stage that it reports. */
export const openClawStageTexts: ReadonlyMap<string, string> = new Map([
  ['qa_paths_repair', '正在移除已停用的 QA 插件加载路径'],
  ['downloading', '正在下载并校验插件'],
  ['waiting', '正在等待当前工作安全结束'],
  ['plan_check', '正在核验更新清单'],
  ['backup', '正在备份当前插件'],
  ['service_check', '正在检查连接'],
  ['environment_check', '正在确认本机环境'],
  ['version', '正在确认 OpenClaw 版本'],
  ['permissions_check', '正在检查插件权限'],
  ['cli_check', '正在检查安装命令'],
  ['copying', '正在准备插件文件'],
  ['plugin_install', '正在安装插件'],
  ['plugin_enable', '正在启用插件'],
  ['plugin_enable_waiting', '启用耗时较长，仍在等待 OpenClaw…'],
  ['activation_check', '正在核验插件是否已启用'],
  ['permissions_save', '正在保存插件权限'],
  ['plugin_reload', '正在等待 OpenClaw 加载插件'],
  ['plugin_reload_check', '正在检查插件加载条件'],
  ['plugin_reload_waiting', '正在等待 OpenClaw 当前任务结束…'],
  ['saving', '正在保存接入配置'],
  ['complete', '正在更新接入状态'],
]);

/** Older releases load plugins only when they start. The plugin then reports itself, and nobody has to ask. */
export const needsRestart = ({ reloadRequired, reloadIssue }: Partial<IntegrationRecord>): boolean =>
  Boolean(reloadRequired) && reloadIssue === 'openclaw_plugin_reload_unsupported';

type Slots<Value> = Readonly<Record<string, Value>>;

export function openClawCardState(status: Partial<FullStatus>, errors: Slots<string>, running: Slots<boolean>) {
  const { integration = { installed: false }, integrationOperation: operation, pluginUpdate, openClawPaused } = status;
  const checking = Boolean(running.detect);
  const installing = Boolean(running.integration || operation?.running);
  const verifying = Boolean(running.agentCheck);
  const busy = checking || installing || verifying;

  const { version, environmentError } = environment(status, errors);
  const environmentReady = Boolean(version) && !environmentError;
  const installed = Boolean(integration.installed);
  const outdated = installed && !(Number(integration.version) >= 2);
  const integrationIssue: string =
    errors.integration ||
    operation?.error ||
    integration.error ||
    (pluginUpdate?.needsRepair ? 'openclaw_plugin_repair_required' : '');
  const issue = integrationIssue || errors.agentCheck || errors.agentHealth || '';

  const ready = environmentReady && integrationReady(status) && !issue;
  const needsRepair = Boolean(integrationIssue) || outdated;
  const waitingActivation = environmentReady && Boolean(integration.activationPending) && !needsRepair;
  const waitingReload = environmentReady && Boolean(integration.reloadRequired) && !needsRepair && !waitingActivation;
  const needsCheck = installed && !ready && !needsRepair;

  function label(): [string, Tone] {
    if (openClawPaused && installed) return ['已暂停', 'neutral'];
    if (installing) return [installingLabel(operation?.kind), 'warning'];
    if (checking || verifying) return ['检查中', 'warning'];
    if (environmentError) return ['检测失败', 'danger'];
    if (issue || outdated) return [installed ? '需要处理' : '接入失败', 'danger'];
    if (waitingActivation) return ['待确认启用', 'warning'];
    if (waitingReload) return ['待生效', 'warning'];
    if (ready) return [status.busy ? '正在处理事件' : '已接入', 'success'];
    if (needsCheck) return ['待检查', 'warning'];
    return [environmentReady ? '待安装插件' : '待接入', 'neutral'];
  }

  function action(): string {
    if (busy) return '查看进度';
    if (ready) return '管理连接';
    if (needsRepair) return '修复连接';
    return waitingReload || needsCheck || environmentReady ? '继续接入' : '立即接入';
  }

  const [text, tone] = label();
  return {
    environmentReady,
    environmentError,
    version,
    checking,
    installing,
    verifying,
    busy,
    ready,
    needsRepair,
    waitingReload,
    waitingActivation,
    needsCheck,
    label: text,
    tone,
    issue: issue ? errorText(issue) : outdated ? '接入插件需要更新。' : '',
    cta: action(),
  };
}

export type OpenClawCard = ReturnType<typeof openClawCardState>;

function environment(status: Partial<FullStatus>, errors: Slots<string>) {
  if (errors.detect || !status.agent) return { version: '', environmentError: errors.detect ?? '' };
  try {
    return { version: openClawFeatures(status.agentVersion).version, environmentError: '' };
  } catch (error) {
    return { version: '', environmentError: errorText(error) };
  }
}

function installingLabel(kind: unknown): string {
  if (kind === 'reload') return '加载中';
  return kind === 'update' ? '更新中' : '接入中';
}
