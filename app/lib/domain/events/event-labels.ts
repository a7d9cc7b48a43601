import { eventPlatformName } from './event-presentation.js';

/** What the window knows of an event: one kept on this computer, or the feedback of a website review. */
export interface ShownEvent {
  [field: string]: any;
  event_items?: readonly Record<string, any>[];
}

type Localize = (text: string) => string;
const asItIs: Localize = (text) => text;

interface CaptureKind {
  label: string;
  mark: string;
  feedback?: string;
}

const captureKinds = new Map<string, CaptureKind>([
  ['page', { label: '页面', mark: '页面标记' }],
  ['text', { label: '划词', mark: '划词标记', feedback: '划词反馈' }],
  ['region', { label: '选区', mark: '选区标记', feedback: '选区反馈' }],
]);

function captureKind(event: ShownEvent): CaptureKind | undefined {
  const kind = event.captureKind || event.capture?.kind;
  return captureKinds.get(kind === 'element' ? 'region' : kind);
}

const providerOf = (event: ShownEvent): string => event.provider || event.object?.provider || '';

export const browserMarkTitle = (event: ShownEvent): string => captureKind(event)?.mark ?? '网页标记';

/** The badge of website feedback; empty for everything else. */
export function browserEventLabel(event: ShownEvent, localize = asItIs, { includeKind = false } = {}): string {
  if (!event.roundId) return '';
  const kind = includeKind && captureKind(event)?.label;
  return kind ? `${localize('协作')} · ${localize(kind)}` : localize('协作');
}

/** The headline. Titles that people wrote stay as they are. */
export function eventDisplayTitle(event: ShownEvent, localize = asItIs): string {
  if (event.roundId) return localize(captureKind(event)?.feedback ?? '新评论');
  if (event.provider === 'browser' && event.intake === 'mark') {
    return localize('个人：{p0}').replace('{p0}', () => localize(browserMarkTitle(event)));
  }
  const first = event.event_items?.[0];
  const kind: string = event.event_kind || event.kind || first?.kind || '';
  const action: string = event.action || first?.action || '';
  if (event.provider === 'gmail' && kind === 'gmail.message_received') {
    if (!event.title || event.generated_title) return localize('新邮件');
    return localize('新邮件：{p0}').replace('{p0}', () => event.title);
  }
  if (kind === 'collaboration_push') return localize(event.title || '新评论');
  const title = titleOfKind(kind, action, event);
  if (title) return localize(title);
  if (!event.title) return localize('外部事件');
  return event.generated_title ? localize(event.title) : event.title;
}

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

const isInline = (event: ShownEvent, inlineTitle: string): boolean =>
  [event, event.event_items?.[0]].some((copy) => copy?.path || copy?.title === inlineTitle);

/** Where the event comes from, in a few words under the headline. */
export function eventSourceLabel(event: ShownEvent, localize = asItIs): string {
  if (event.roundId) return event.collaborationTitle || localize('网页协作');
  const provider = providerOf(event);
  if (provider === 'gmail') return mailboxOf(event.source_url);
  const subject: string = event.repo || event.object?.title || '';
  if (subject) {
    if (event.release_tag) return `${subject} · ${event.release_tag}`;
    return event.pr_number ? `${subject} #${event.pr_number}` : subject;
  }
  const kind: string = event.object?.kind ?? '';
  if (provider === 'notion') return localize(kind === 'database' ? 'Notion 数据库' : 'Notion 页面');
  if (provider === 'feishu') return localize(feishuDocuments.get(kind) ?? '飞书云文档');
  if (provider === 'lark') return localize(larkDocuments.get(kind) ?? 'Lark 云文档');
  return localize(eventPlatformName(provider));
}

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
  if (typeof link !== 'string' || !URL.canParse(link)) return '';
  const url = new URL(link);
  const isMailbox =
    url.origin === 'https://mail.google.com' && url.pathname === '/mail/' && !url.username && !url.password;
  const accounts = url.searchParams.getAll('authuser');
  return isMailbox && accounts.length === 1 && /^[^\s@/?#]+@[^\s@/?#]+$/.test(accounts[0]!) ? accounts[0]! : '';
}
