/*
 * Holds the texts of the cloud connection panels, together with two small rules: which text counts
 * as a web address and which scopes are shown. The tables are looked up by provider or by state,
 * and a key without an entry gives undefined.
 */
import type { CloudProvider, ReceivingScope } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import type { Tone } from '../../../foundation/views/receiving.js';

export const connectionTexts: Partial<Record<CloudProvider, string>> = {
  google: '仅访问你通过文件选择器授权的 Google Drive 文件。',
  gmail: '接收 Gmail 新邮件的发件人、主题与时间。',
  linear: '接收团队评论和状态更新。',
  clickup: '接收所选任务的评论和状态更新。',
  bitbucket: '接收 Bitbucket 工作区内的 PR 评论与行内讨论。',
  frameio: '接收所选视频版本的评论和帧位置。',
};

export interface ReceivingState {
  label: string;
  /**
   * Set for states that pass by themselves, here those of enabling and removing.
   */
  tone: Tone;
  /** It will soon be something else. */
  changes?: boolean;
}

/**
 * These three objects are shared by several states in the map below, so a change to one shows for
 * each of them.
 */
const ready: ReceivingState = { label: '收件就绪', tone: 'success' };
const begins: ReceivingState = { label: '正在启用', tone: 'neutral', changes: true };
const stopped: ReceivingState = { label: '需要恢复', tone: 'warning' };

/** Of a file's subscription, or of a scope. */
export const receivingStates = new Map<string, ReceivingState>([
  ['live', ready],
  ['active', ready],
  ['pending', begins],
  ['creating', begins],
  ['restore_required', stopped],
  ['authorization_required', stopped],
  ['removing', { label: '正在移除', tone: 'neutral', changes: true }],
  ['paused', { label: '已暂停', tone: 'neutral' }],
]);

/**
 * The first three are shown as they stand, while `refusal` holds a message code such as
 * `websub_url_invalid`.
 */
interface LinkTexts {
  label: string;
  example: string;
  hint: string;
  /** What is said of an address that can't be one. */
  refusal: string;
}

export const linkTexts: Partial<Record<CloudProvider, LinkTexts>> = {
  linear: {
    label: 'Linear Issue 链接',
    example: 'https://linear.app/workspace/issue/TEAM-123',
    hint: '粘贴目标团队中任一 Issue 的完整链接。添加后可在「接收范围」选择要接收的事件。',
    refusal: 'source_locator_invalid',
  },
  frameio: {
    label: 'Frame.io 视频链接',
    example: 'https://next.frame.io/project/PROJECT_ID/view/FILE_ID',
    hint: '在 Frame.io V4 打开指定视频版本，复制地址栏中的链接。',
    refusal: 'source_locator_invalid',
  },
  websub: {
    label: '网站或 Feed 地址',
    example: 'https://example.com/feed/',
    hint: '添加提供 WebSub 的网站或 Feed。订阅生效后接收新文章。',
    refusal: 'websub_url_invalid',
  },
};

export const isWebAddress = (text: string) => /^https:\/\/[^/]/i.test(text) && URL.canParse(text);

/** Those that can't deliver anything are shown nowhere; of a website that failed, a message tells. */
export const visibleScopes = (provider: CloudProvider, scopes: readonly ReceivingScope[]) =>
  scopes.filter(({ state }) => state !== 'restore_required' && !(provider === 'websub' && state === 'failed'));
