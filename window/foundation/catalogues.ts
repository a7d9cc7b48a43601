/*
 * Holds the fixed tables from which the window takes names, marks, descriptions and status labels,
 * and derives the list of GitHub repositories from a connections snapshot. Small builders turn
 * short arguments into catalogue entries, and the entries of all platform tables are then gathered
 * in one map by id. The tables are built once, when the module loads; the repositories are worked
 * out once for each snapshot object.
 */
import type { ConnectionsState } from '../../app/lib/contracts/sources/connections-state.js';
import { eventPlatformName } from '../../app/lib/domain/events/event-presentation.js';
import { agents } from '../../app/lib/domain/runtimes/agents.js';
import { appLogo } from '../assets/logo.js';

export interface CatalogEntry {
  readonly id: string;
  readonly name: string;
  /**
   * Undefined if no brand file matches the mark.
   */
  readonly icon?: string;
  /**
   * A Chinese source text, or empty if the entry gives none.
   */
  readonly description: string;
  readonly supported: boolean;
  /** Needs no connection. */
  readonly builtIn?: boolean;
}

/** By file name, the marks in `assets/brands`. */
const brandIcons = import.meta.glob<string>('../assets/brands/*.svg', {
  eager: true,
  query: '?no-inline',
  import: 'default',
});

type Details = Partial<Pick<CatalogEntry, 'description' | 'supported' | 'builtIn' | 'icon'>>;

/**
 * An entry counts as unsupported until its details say otherwise. They are spread last, so they
 * can also replace the icon. An empty mark looks for `../assets/brands/.svg`, which leaves the
 * icon undefined unless the details bring one.
 */
const entry = (id: string, name: string, mark = '', details: Details = {}): CatalogEntry => ({
  id,
  name,
  icon: brandIcons[`../assets/brands/${mark}.svg`],
  description: '',
  supported: false,
  ...details,
});

const originalConversation = '原对话事件接入';
const agent = (id: string, name: string, mark: string, description = originalConversation) =>
  entry(id, name, mark, { description, supported: true });
/**
 * Differs from `agent` in that `supported` stays false: the platform is listed all the same.
 */
const plannedAgent = (id: string, name: string, mark: string) =>
  entry(id, name, mark, { description: originalConversation });
/**
 * Takes the name from the event presentation, so that catalogue and events call a platform the
 * same. The details come after `supported: true` and can take it back, as for Linear.
 */
const source = (id: string, mark: string, description: string, details: Details = {}) =>
  entry(id, eventPlatformName(id), mark, { description, supported: true, ...details });

export const agentPlatforms: readonly CatalogEntry[] = [
  agent('openclaw', 'OpenClaw', 'openclaw', '检测本机环境，接入原对话'),
  agent('codex', 'Codex', 'codex'),
  agent('claude-code', 'Claude Code', 'claude-code'),
  agent('hermes', 'Hermes Agent', 'hermes'),
  agent('deepseek-harness', 'DeepSeek Harness', 'deepseek-harness', '桌面和本机 Web 原对话接入'),
  agent('opencode', 'OpenCode Desktop', 'opencode'),
  plannedAgent('antigravity', 'Google Antigravity', 'antigravity'),
  plannedAgent('workbuddy', 'WorkBuddy', 'workbuddy'),
  plannedAgent('muse', 'Meta Muse', 'muse'),
  plannedAgent('dots', 'OpenAI Dots', 'dots'),
  plannedAgent('grok-bot', 'Grok Bot', 'grok-bot'),
];

/**
 * The system notifications use `entry` because their name is given here and not looked up by id.
 * Feishu and Lark share one mark, and the browser, which has no brand file, gets the product's
 * own.
 */
export const sourcePlatforms: readonly CatalogEntry[] = [
  source('browser', '', '在授权的网站上与本地 Agent 协作', {
    builtIn: true,
    icon: appLogo,
  }),
  entry('system-notifications', '系统通知', 'system-notifications', {
    description: 'Mac 通知与 iPhone 转发通知',
    supported: true,
    builtIn: true,
  }),
  source('github', 'github', 'PR 进展与协作事件'),
  source('feishu', 'feishu', '文档与表格协作'),
  source('lark', 'feishu', '云文档、Sheets、Base 与看板协作'),
  source('notion', 'notion', '页面与块评论协作'),
  source('gitee', 'gitee', '公开与私有仓库 PR 协作'),
  source('gitlab', 'gitlab', '公共与自托管实例的 MR 协作'),
  source('google', 'google-drive', '文档、表格和演示文稿批注'),
  // The service says whether it offers Linear.
  source('linear', 'linear', 'Issue 评论与状态更新', { supported: false }),
  source('clickup', 'clickup', '任务评论与状态更新'),
  source('bitbucket', 'bitbucket', '合并请求评论与行内讨论'),
  source('frameio', 'frameio', '视频版本与帧位置评论'),
  source('gmail', 'gmail', '接收收件箱新邮件'),
  source('websub', '', '接收支持 WebSub 的网站新文章'),
];

/** The agents that keep conversations, by runtime. */
export const runtimeNames: ReadonlyMap<string, string> = new Map([
  ['openclaw', 'OpenClaw'],
  ...Object.entries(agents).map(([id, { name }]) => [id, name] as const),
]);

/**
 * An unknown runtime shows its id instead of a name.
 */
export const runtimeName = (runtime: string) => runtimeNames.get(runtime) ?? runtime;

/** What the Google Drive source accepts. */
const googleFileKinds: readonly CatalogEntry[] = [
  entry('google-docs', 'Google Docs', 'google-docs'),
  entry('google-sheets', 'Google Sheets', 'google-sheets'),
  entry('google-slides', 'Google Slides', 'google-slides'),
];

/** Name and mark of a platform of which only the id is at hand. */
export const platformCatalog: ReadonlyMap<string, CatalogEntry> = new Map(
  [...agentPlatforms, ...sourcePlatforms, ...googleFileKinds, entry('figma', eventPlatformName('figma'), 'figma')].map(
    (platform) => [platform.id, platform],
  ),
);

/**
 * Any status not listed gives undefined, so a lookup needs a fallback of its own.
 */
export const deliveryStatusLabels: ReadonlyMap<string, string> = new Map([
  ['held', '已保留，未自动发送'],
  ['origin_marker_missing', '缺少有效来源标记'],
  ['pending', '等待接收'],
  ['running', '正在投递'],
  ['done', '已送回原对话'],
  ['sent', '已通知'],
  ['failed', '投递失败'],
  ['uncertain', '需要核查'],
  ['unknown', '结果未知'],
  ['cancelled', '已取消'],
  ['skipped', '无需投递'],
  ['registered', '已识别原对话'],
  ['unbound', '未关联对话'],
  ['awaiting_registration', '来源尚未核验'],
  ['own_version_recorded', '已记录自身更新'],
]);

/**
 * GitHub keeps the general comments of a pull request under issues, hence the label for `issues`.
 */
export const githubPermissionLabels: ReadonlyMap<string, string> = new Map([
  ['metadata', '仓库信息'],
  ['pull_requests', 'PR'],
  ['issues', 'PR 讨论'],
]);

export const deviceNotificationSources = ['mac-notifications', 'iphone-notifications'] as const;

/**
 * Keyed by the snapshot object itself: a new read brings a new object and is worked out afresh,
 * and a result can be collected along with its snapshot. Changing a snapshot in place would leave
 * the old result standing.
 */
const repositoriesBySnapshot = new WeakMap<ConnectionsState, ReturnType<typeof readRepositories>>();

/**
 * The repositories of a connections snapshot, each with its receiving override and its account. Several screens ask for
 * them after each read, and nobody changes a snapshot.
 */
export function githubRepositories(snapshot: ConnectionsState | null | undefined) {
  if (!snapshot) return [];
  const known = repositoriesBySnapshot.get(snapshot) ?? readRepositories(snapshot);
  repositoriesBySnapshot.set(snapshot, known);
  // Callers with the same snapshot share this array, so none may sort or change it in place.
  return known;
}

/**
 * Parts absent from the snapshot count as empty. Repository 42 finds its override under `id:42`,
 * or gets an empty one. The account comes from the installation; if that is unknown or has an
 * empty name, it is the owner in the repository's name, so `acme/site` gives `acme`, and no name
 * gives an empty string. The fields go into a new object, which leaves the snapshot as it was.
 */
function readRepositories({ repositories = {}, overrides = {}, installations = {} }: ConnectionsState) {
  // With thousands of them, spreading each would take thirty times as long.
  return Object.values(repositories).map((repository) =>
    Object.assign({}, repository, {
      override: overrides[`id:${repository.id}`] ?? {},
      account:
        installations[String(repository.installation_id)]?.account || String(repository.repo ?? '').split('/')[0]!,
    }),
  );
}
