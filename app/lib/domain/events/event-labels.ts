/*
 * Turns an event into the short texts of the interface: badge, headline, source line and a
 * sentence about its delivery. Fixed wording is Chinese and is also what `localize` receives;
 * values are filled into a template after its translation. Website feedback, known by its
 * `roundId`, is settled first in badge, headline and source, before provider or kind count.
 * Otherwise the functions go from the most specific fact to a general fallback, so the order of
 * their checks matters.
 */
import { fillPlaceholders } from '../../../locales/translation.js';
import type { ShownEvent, ShownResult } from '../../contracts/artifacts/event-views.js';
import { eventPlatformName } from './event-presentation.js';

type Localize = (text: string) => string;
/**
 * The default translator: callers that pass none get the Chinese texts.
 */
const asItIs: Localize = (text) => text;

interface CaptureKind {
  label: string;
  mark: string;
  /**
   * The headline for website feedback of this kind. `page` has none, so `eventDisplayTitle` falls
   * back to 新评论.
   */
  feedback?: string;
}

/**
 * A `Map` has no inherited keys: a kind such as `constructor` finds nothing, where a plain object
 * would return a function.
 */
const captureKinds = new Map<string, CaptureKind>([
  ['page', { label: '页面', mark: '页面标记' }],
  ['text', { label: '划词', mark: '划词标记', feedback: '划词反馈' }],
  ['region', { label: '选区', mark: '选区标记', feedback: '选区反馈' }],
]);

/**
 * The flat `captureKind` wins over the nested one. `element` is read as `region`, so it gets the
 * label 选区; a missing or unknown kind gives undefined and leaves the fallback to the caller.
 */
function captureKind(event: ShownEvent): CaptureKind | undefined {
  const kind = event.captureKind || event.capture?.kind;
  return captureKinds.get(kind === 'element' ? 'region' : (kind ?? ''));
}

const providerOf = (event: ShownEvent): string => event.provider || event.object?.provider || '';

export const browserMarkTitle = (event: ShownEvent): string => captureKind(event)?.mark ?? '网页标记';

/** The badge of website feedback; empty for everything else. */
export function browserEventLabel(event: ShownEvent, localize = asItIs, { includeKind = false } = {}): string {
  if (!event.roundId) return '';
  // False without the option and undefined for an unknown kind; both lead to the plain badge.
  const kind = includeKind && captureKind(event)?.label;
  return kind ? `${localize('协作')} · ${localize(kind)}` : localize('协作');
}

/** The headline. Titles that people wrote stay as they are. */
export function eventDisplayTitle(event: ShownEvent, localize = asItIs): string {
  if (event.roundId) return localize(captureKind(event)?.feedback ?? '新评论');
  if (event.provider === 'browser' && event.intake === 'mark') {
    return fillPlaceholders(localize('个人：{p0}'), [localize(browserMarkTitle(event))]);
  }
  // The first item stands in for what the event itself lacks. `||` lets an empty string fall
  // through to it as well.
  const first = event.event_items?.[0];
  const kind: string = event.event_kind || event.kind || first?.kind || '';
  const action: string = event.action || first?.action || '';
  if (event.provider === 'gmail' && kind === 'gmail.message_received') {
    if (!event.title || event.generated_title) return localize('新邮件');
    // Filled in after translation, so a mail titled `$& {p0}` keeps these characters.
    return fillPlaceholders(localize('新邮件：{p0}'), [event.title]);
  }
  if (kind === 'collaboration_push') return localize(event.title || '新评论');
  // A kind with a headline of its own beats the stored title, which counts only for the remaining
  // kinds.
  const title = titleOfKind(kind, action, event);
  if (title) return localize(title);
  if (!event.title) return localize('外部事件');
  return event.generated_title ? localize(event.title) : event.title;
}

/**
 * Undefined sends the caller on to the stored title. `action` tells replies from comments and
 * edits from new ones.
 */
function titleOfKind(kind: string, action: string, event: ShownEvent): string | undefined {
  switch (kind) {
    case 'notion_comment_reference':
      return '新评论';
    case 'feishu_comment_reference':
    case 'lark_comment_reference':
      return action === 'add_reply' ? '新讨论回复' : '新评论';
    case 'google_docs_comment':
      return action === 'edited' ? '批注已编辑' : '新批注';
    case 'gitee_pr_event':
      return 'PR 状态已更新';
    case 'gitlab_mr_event':
      return 'MR 状态已更新';
    case 'gitee_comment_reference':
      return isInline(event, 'Gitee PR · 新行评论') ? 'PR 新行评论' : 'PR 新评论';
    case 'gitlab_comment_reference':
      return isInline(event, 'GitLab MR · 新行评论') ? 'MR 新行评论' : 'MR 新评论';
    default:
      return undefined;
  }
}

/**
 * A path on the event or its first item marks an inline comment. The exact title is a second sign
 * for events without a path, such as a GitLab comment whose position is empty.
 */
const isInline = (event: ShownEvent, inlineTitle: string): boolean =>
  [event, event.event_items?.[0]].some((copy) => copy?.path || copy?.title === inlineTitle);

/** Where the event comes from, in a few words under the headline. */
export function eventSourceLabel(event: ShownEvent, localize = asItIs): string {
  if (event.roundId) return event.collaborationTitle || localize('网页协作');
  const provider = providerOf(event);
  // Returns even when the account is unknown: such a mail has an empty source, not the platform's
  // name.
  if (provider === 'gmail') return mailboxOf(event.source_url);
  const subject: string = event.repo || event.object?.title || '';
  if (subject) {
    // A release tag wins over a number: `a/b` with `v1` gives `a/b · v1`, with only number 4 it
    // gives `a/b #4`.
    if (event.release_tag) return `${subject} · ${event.release_tag}`;
    return event.pr_number ? `${subject} #${event.pr_number}` : subject;
  }
  // Reached only without a repo or object title, so the type of document stands in for its name.
  const kind: string = event.object?.kind ?? '';
  if (provider === 'notion') return localize(kind === 'database' ? 'Notion 数据库' : 'Notion 页面');
  if (provider === 'feishu') return localize(feishuDocuments.get(kind) ?? '飞书云文档');
  if (provider === 'lark') return localize(larkDocuments.get(kind) ?? 'Lark 云文档');
  return localize(eventPlatformName(provider));
}

/** The same with who wrote it. */
export const eventOrigin = (event: ShownEvent, localize = asItIs): string =>
  [eventSourceLabel(event, localize), event.actor].filter(Boolean).join(' · ');

const feishuDocuments = new Map([
  ['sheet', '飞书电子表格'],
  ['bitable', '飞书多维表格'],
  ['whiteboard', '飞书画板'],
  ['slides', '飞书幻灯片'],
]);
const larkDocuments = new Map([
  ['sheet', 'Lark 电子表格'],
  ['bitable', 'Lark 多维表格'],
  ['whiteboard', 'Lark 画板'],
  ['slides', 'Lark 幻灯片'],
]);

/** A link into a mailbox names its account. */
function mailboxOf(link: unknown): string {
  // `canParse` has to come first, because the `URL` constructor throws on malformed input.
  if (typeof link !== 'string' || !URL.canParse(link)) return '';
  const url = new URL(link);
  const isMailbox =
    url.origin === 'https://mail.google.com' && url.pathname === '/mail/' && !url.username && !url.password;
  // Exactly one account is accepted, since two would contradict each other. The pattern wants one
  // `@` with text on both sides and no space, slash, `?` or `#`.
  const accounts = url.searchParams.getAll('authuser');
  return isMailbox && accounts.length === 1 && /^[^\s@/?#]+@[^\s@/?#]+$/.test(accounts[0]!) ? accounts[0]! : '';
}

/** What became of the delivery into the original conversation: for one target, or for an event without any. */
export function conversationResultText(event: ShownEvent, target?: ShownResult | null, localize = asItIs): string {
  const platform = localize(eventPlatformName(providerOf(event)));
  return fillPlaceholders(localize(resultTemplate(event, target, platform)), [platform]);
}

/**
 * The first fitting sentence wins. A self reply has to come first, as its status `skipped` would
 * otherwise get the general text for records. After it come delivery results, binding states,
 * records and reminders.
 */
function resultTemplate(event: ShownEvent, target: ShownResult | null | undefined, platform: string): string {
  const status: string = target?.status ?? '';
  if (status === 'skipped' && target?.skip_reason === 'confirmed_self_reply') {
    return platform === 'Notion'
      ? '这是 AI 在 {p0} 原讨论中的回复。只记录，不再投递到原对话。'
      : '这是 AI 在 {p0} 原讨论中的回复。为避免循环回复，只记录，不再投递到原对话。';
  }
  // The binding state counts only when the target has no status: a target that is `sent` on an
  // `unbound` event asks the second table for `sent` and finds nothing.
  const result = deliveryResults.get(status) ?? bindingResults.get(status || event.binding_status || '');
  if (result) return result;
  const onlyRecorded = event.handling === 'record';
  // `handling` is enough only without a target; once there is one, its own status has to say
  // `skipped`.
  if (status === 'skipped' || (!target && onlyRecorded)) {
    if (providerOf(event) === 'github' && event.event_kind === 'pull_request') {
      return '这是 GitHub 的 PR 状态或内容更新，没有新的评论交办，因此只作记录。';
    }
    return onlyRecorded || target?.skip_reason === 'record_only'
      ? '这条 {p0} 事件没有产生需要 AI 处理的新交办，因此只作记录。'
      : '这条 {p0} 事件只作了记录。历史记录没有保存具体的跳过原因。';
  }
  const isReminder = ({ target_type }: ShownResult) => target_type === 'feishu' || target_type === 'lark';
  if (!target && event.targets?.some(isReminder)) {
    return '这条 {p0} 事件目前只有消息提醒的投递记录。';
  }
  // `registered` has no entry in `bindingResults`, because a known link does not yet tell what
  // became of the delivery.
  return event.binding_status === 'registered'
    ? '已找到与成果关联的对话，暂未记录这条反馈的投递结果。'
    : '这条事件来自 {p0}，暂未记录最终的原对话投递结果。';
}

const deliveryResults = new Map([
  ['done', '这条来自 {p0} 的反馈已送回与成果关联的对话处理。'],
  ['pending', '这条来自 {p0} 的反馈正在等待送回原对话处理。'],
  ['running', '这条来自 {p0} 的反馈正在送回原对话处理。'],
  ['failed', '这条来自 {p0} 的反馈投递失败，具体原因见下方。'],
  ['uncertain', '这条来自 {p0} 的反馈尚未确认送达，需核对原对话。'],
]);

/**
 * Looked up with a target's status too, so these words may come from the target or from the event.
 */
const bindingResults = new Map([
  ['own_version_recorded', '这是已登记的成果版本更新，没有新的交办，因此只作记录。'],
  ['unbound', '这个成果尚未关联到原对话，无法投递这条反馈。'],
  ['disabled', '这个成果的关联已停用，无法投递这条反馈。'],
  ['origin_marker_missing', '无法从这个成果确认原对话，未投递这条反馈。'],
  ['origin_conflict', '这个成果的来源信息有冲突，无法确定要投递的原对话。'],
  ['awaiting_registration', '正在等待确认成果与原对话的关联，暂未投递。'],
]);
