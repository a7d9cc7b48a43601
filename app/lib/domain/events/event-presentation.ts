import { form, uuid } from '../ids.js';
import { parseJSON } from '../json.js';

/*
 * The system's own copy for what happened on a platform. Stored events keep these Chinese texts for years.
 * The window uses this module too: nothing here may need Node.
 */

interface EventCopy {
  /** The title, or the text, is the system's own copy, which may be translated. */
  generated_title: boolean;
  generated_text?: boolean;
  title: string;
  text?: string;
  kind?: string;
  action?: string;
  actor?: string;
  source_url?: string;
  comment_id?: string;
  discussion_id?: string;
  reply_id?: string;
  page_id?: string;
  review_id?: string;
  path?: string;
  line?: number;
  side?: string;
  version?: string;
}

export interface EventPresentation extends EventCopy {
  /** One for each comment or change. */
  event_items?: EventCopy[];
}

type Fields = Record<string, unknown>;

/** Titles and texts for a received task. Content that can't be read is shown as it came. */
export function eventPresentation(payload: unknown): EventPresentation {
  const task = record(payload);
  const content = task.message || task.text;
  const decoded = decode(content);
  const event = record(decoded);
  if (event.type === 'github_feedback_batch' && Array.isArray(event.events)) return batchOf(event.events);
  const copy = copyOf(event);
  if (copy) return { ...copy, event_items: [copy] };

  const title = text(task.title) || text(record(task.notification).title);
  const body = decoded ? event.body : content;
  return {
    generated_title: !title,
    title: title || '外部事件',
    text: typeof body === 'string' ? body : '',
    source_url: '',
  };
}

function decode(content: unknown): unknown {
  const value: unknown = typeof content === 'string' ? parseJSON(content) : undefined;
  return typeof value === 'object' && value !== null ? value : undefined;
}

function copyOf(event: Fields): EventCopy | undefined {
  const reference = event.reference ? record(event.reference) : event;
  const kind = text(event.type);
  switch (kind) {
    case 'collaboration_push':
      return { kind, ...workspaceChange(reference) };
    case 'google_docs_comment':
      return present({
        generated_title: true,
        title: reference.action === 'edited' ? 'Google Drive · 编辑批注' : 'Google Drive · 新增批注',
        kind,
        action: given(reference.action),
        comment_id: given(reference.comment_id),
        source_url: externalURL(reference.url),
      });
    case 'gitee_comment_reference':
    case 'gitlab_comment_reference':
    case 'gitee_pr_event':
    case 'gitlab_mr_event':
      return { kind, ...mergeRequestChange(kind, reference) };
    case 'notion_comment_reference':
      return { kind, ...notionComment(reference) };
    case 'feishu_comment_reference':
    case 'lark_comment_reference':
      return { kind, ...documentComment(kind === 'lark_comment_reference' ? 'Lark' : '飞书', reference) };
    case 'github_pr_event':
    case 'github_issue_event':
    case 'feishu_doc_event':
      return platformChange(event);
    default:
      return undefined;
  }
}

/** The title of a change that is no comment. */
export const statusUpdate = '状态更新';

const linearState = form(uuid, 'i');

function workspaceChange(reference: Fields): EventCopy {
  const { provider, action, parent, id } = reference;
  const listed = reference.kind === 'fields' && Array.isArray(reference.fields) ? reference.fields.map(record) : null;
  const isHidden = ({ field, before, after }: Fields) =>
    field === 'stateId' && [before, after].some((state) => linearState.test(text(state)));
  const hidden = provider === 'linear' && Boolean(listed?.some(isHidden));
  const changes = listed?.map(({ before, after }) => `${given(before) ?? '—'} → ${given(after) ?? '—'}`).join('\n');
  const title = listed ? statusUpdate : action === 'edited' ? '评论已编辑' : parent ? '新讨论回复' : '新评论';
  return present({
    generated_title: true,
    generated_text: hidden || undefined,
    title,
    text: hidden ? '状态已更新。打开 Linear 查看前后状态。' : (changes ?? text(reference.body)),
    source_url: externalURL(reference.url),
    action: given(action),
    actor: given(reference.actor),
    path: workspacePosition(provider, record(reference.position)),
    comment_id: given(id),
    discussion_id: given(reference.discussion_id || parent || id),
  });
}

function workspacePosition(provider: unknown, position: Fields): string | undefined {
  const { node_id, path, frame, duration_frames } = position;
  if (typeof node_id === 'string') return node_id;
  if (provider === 'bitbucket' && typeof path === 'string') {
    const line = (value: unknown) => (Number.isInteger(value) ? String(value) : '—');
    return `${path} (${line(position.from)} → ${line(position.to)})`;
  }
  if (provider !== 'frameio' || typeof frame !== 'number') return undefined;
  const range = typeof duration_frames === 'number' && duration_frames > 0;
  return range ? `#${frame}–#${frame + duration_frames}` : `#${frame}`;
}

function mergeRequestChange(kind: string, reference: Fields): EventCopy {
  const gitlab = kind.startsWith('gitlab');
  const inline = record(reference.anchor).path || reference.position;
  const change = kind.endsWith('_event') ? statusUpdate : inline ? '新行评论' : '新评论';
  return present({
    generated_title: true,
    title: `${gitlab ? 'GitLab MR' : 'Gitee PR'} · ${change}`,
    source_url: externalURL(reference.comment_url || reference.url, gitlab ? reference.instance_url : undefined),
    comment_id: given(reference.note_id || reference.comment_id),
    discussion_id: given(reference.discussion_id),
  });
}

function notionComment(reference: Fields): EventCopy {
  const { property_id, database_id, page_id, block_id, block_type, discussion_id } = reference;
  const place = () => {
    if (property_id) return '属性';
    if (database_id && page_id === block_id) return '条目';
    if (block_type === 'table_row') return '表格行';
    if (block_type === 'table') return '表格';
    return block_id && page_id && block_id !== page_id ? '块' : '';
  };
  const source = property_id ? '数据库条目的属性讨论' : database_id ? '数据库条目的讨论' : '页面的讨论';
  return present({
    generated_title: true,
    generated_text: true,
    title: `Notion · ${place()}评论交办`,
    text: `来源为 Notion ${source}。`,
    source_url: externalURL(reference.url),
    page_id: given(page_id),
    comment_id: given(reference.comment_id),
    discussion_id: given(discussion_id),
  });
}

function documentComment(platform: string, reference: Fields): EventCopy {
  const { action, comment_id, reply_id } = reference;
  return present({
    generated_title: true,
    generated_text: true,
    title: `${platform} · ${action === 'add_reply' ? '讨论回复交办' : '评论交办'}`,
    text: `来源为${platform}成果中的讨论。`,
    source_url: externalURL(reference.url),
    action: given(action),
    comment_id: given(comment_id),
    reply_id: given(reply_id),
  });
}

function batchOf(events: unknown[]): EventPresentation {
  const members = events.map(record);
  const changes = members.filter(({ type }) => type === 'github_pr_event' || type === 'github_issue_event');
  const event_items = changes.map(platformChange);
  const subject = members[0]?.type === 'github_issue_event' ? 'Issue' : 'PR';
  return {
    generated_title: true,
    title: `${subject} 事件汇总（${event_items.length} 条）`,
    text: event_items.flatMap((item) => item.text || []).join('\n\n'),
    source_url: event_items.length === 1 ? event_items[0]!.source_url! : '',
    event_items,
  };
}

function platformChange(event: Fields): EventCopy {
  const { path, line, side, version, comment_id, review_id } = event;
  return present({
    generated_title: true,
    title: changeTitle(event),
    kind: text(event.event_type),
    action: text(event.action),
    actor: typeof event.actor === 'string' ? event.actor : '',
    text: displayBody(event),
    source_url: externalURL(event.comment_url || event.url || record(event.object).url),
    // A comment on an outdated line has none.
    ...(path
      ? { path: given(path), line: Number.isInteger(line) ? (line as number) : undefined, side: given(side) }
      : {}),
    version: given(version || undefined),
    comment_id: given(comment_id || undefined),
    review_id: given(review_id || undefined),
  });
}

function changeTitle({ type, event_type, action, pr_merged }: Fields): string {
  if (type === 'feishu_doc_event') return event_type === 'comment' ? '文档新评论' : '文档已更新';
  switch (event_type) {
    case 'issue_comment': {
      const subject = type === 'github_issue_event' ? 'Issue' : 'PR';
      if (action === 'edited') return `${subject} 评论已编辑`;
      return action === 'deleted' ? `${subject} 评论已删除` : `${subject} 新评论`;
    }
    case 'pull_request_review_comment':
      return action === 'edited' ? '行评论已编辑' : 'PR 新行评论';
    case 'pull_request_review':
      return action === 'dismissed' ? 'PR 评审已撤销' : 'PR 评审';
    case 'pull_request':
      if (action === 'closed' && pr_merged === true) return 'PR 已合并';
      return pullRequestTitles.get(action) ?? 'PR 状态已更新';
    default:
      return '外部事件';
  }
}

const pullRequestTitles = new Map<unknown, string>([
  ['opened', 'PR 已创建'],
  ['edited', 'PR 描述已更新'],
  ['synchronize', 'PR 代码已更新'],
  ['reopened', 'PR 已重新打开'],
  ['ready_for_review', 'PR 已就绪'],
  ['converted_to_draft', 'PR 已转为草稿'],
  ['closed', 'PR 已关闭'],
]);

const reviewMarker = /<!--\s*tavirn-review:v[12]:[0-9a-f]{64}\s*-->/g;
const originMarkers = [
  /<!--\s*tavirn-origin:v1:[0-9a-f]{48}:[0-9a-f]{64}\s*-->/g,
  /tavirn-origin:v1:[0-9a-f]{48}:[0-9a-f]{64}/g,
  /<!--\s*tavirn-origin:v[23]:[A-Za-z0-9_.-]+\s*-->/g,
  /tavirn-origin:v[23]:[A-Za-z0-9_.-]+/g,
];

function displayBody({ body, event_type }: Fields): string {
  const shown = text(typeof body === 'string' ? body : '').replace(reviewMarker, '');
  if (event_type !== 'pull_request') return shown.trim();
  return originMarkers.reduce((rest, marker) => rest.replace(marker, ''), shown).trim();
}

/** A link that may be opened. Plain http is for merge requests of the named GitLab instance. */
function externalURL(value: unknown, instance?: unknown): string {
  const address = text(value);
  if (!URL.canParse(address)) return '';
  const { protocol, username, password, href, origin, pathname } = new URL(address);
  if (username || password) return '';
  if (protocol === 'https:') return href;
  const own = text(instance) !== '' && `${origin}${pathname}`.startsWith(`${text(instance)}/`);
  return protocol === 'http:' && own && /\/-\/merge_requests\/[1-9][0-9]*\/?$/.test(pathname) ? href : '';
}

interface RecordedEvent {
  provider?: string;
  object?: { provider: string };
  targets: readonly { target_type: string; status: string; skip_reason?: string }[];
  event_kind?: string;
  title?: string;
}

const discussed = new Set(['notion', 'feishu', 'lark', 'gitee', 'gitlab']);
const answered = (provider: string) => `${eventPlatformName(provider)} · 交办完成`;
const noted = (provider: string) => `${eventPlatformName(provider)} · 评论记录`;

export const isRecordedTitle = (title: string | undefined, provider: string): boolean =>
  discussed.has(provider) && (title === answered(provider) || title === noted(provider));

/** The title that an event is stored with. */
export function recordedEventTitle(event: RecordedEvent): string {
  const provider = event.provider || event.object?.provider || '';
  const deliveries = event.targets.filter(({ target_type }) => target_type === 'openclaw');
  const onlyRecorded = deliveries.length > 0 && deliveries.every(({ status }) => status === 'skipped');
  if (discussed.has(provider) && onlyRecorded) {
    // The agent's own reply came back as feedback.
    const ownReplies = deliveries.every(({ skip_reason }) => skip_reason === 'confirmed_self_reply');
    if (ownReplies) return answered(provider);
    if (event.event_kind === `${provider}_comment_reference`) return noted(provider);
  }
  return event.title || '外部事件';
}

const platformNames = new Map([
  ['browser', '浏览器助手'],
  ['gitee', 'Gitee'],
  ['gitlab', 'GitLab'],
  ['github', 'GitHub'],
  ['feishu', '飞书'],
  ['lark', 'Lark'],
  ['notion', 'Notion'],
  ['google', 'Google Drive'],
  ['figma', 'Figma'],
  ['linear', 'Linear'],
  ['clickup', 'ClickUp'],
  ['bitbucket', 'Bitbucket Cloud'],
  ['frameio', 'Frame.io'],
  ['websub', '网站更新'],
  ['gmail', 'Gmail'],
  ['mac-notifications', 'Mac 通知'],
  ['iphone-notifications', 'iPhone 通知'],
  ['share', '系统分享'],
]);

export const eventPlatformName = (provider: string): string => platformNames.get(provider) ?? '来源平台';

function record(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

function text(value: unknown): string {
  return given(value) ?? '';
}

/** A value that has a text form. */
function given(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined;
}

function present<Copy extends object>(copy: Copy): { [Name in keyof Copy]: Exclude<Copy[Name], undefined> } {
  const members = Object.entries(copy).filter(([, value]) => value !== undefined);
  return Object.fromEntries(members) as { [Name in keyof Copy]: Exclude<Copy[Name], undefined> };
}
