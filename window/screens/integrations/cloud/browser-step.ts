import type { BrowserStepAnswer } from '../../../../app/lib/contracts/sources/desktop-connections.js';

/** A page in the browser that the user hasn't finished, and what there is to say of the last one. */
export interface BrowserStepState {
  waits: '' | 'authorization' | 'files';
  id: string;
  note: string;
}

export type BrowserStepEvent =
  | { type: 'opened'; waits: 'authorization' | 'files'; id: string }
  /** The browser couldn't be opened, or the step was given up for another. */
  | { type: 'forgotten' }
  /** `asked`: the user wanted to know. */
  | { type: 'answered'; status: string; asked?: boolean };

export const noStep: BrowserStepState = { waits: '', id: '', note: '' };

export function browserStep(state: BrowserStepState, event: BrowserStepEvent): BrowserStepState {
  switch (event.type) {
    case 'opened':
      return { waits: event.waits, id: event.id, note: '' };
    case 'forgotten':
      return noStep;
    case 'answered': {
      const authorizes = state.waits === 'authorization';
      if (event.status === 'pending') return event.asked && authorizes ? { ...state, note: '等待授权。' } : state;
      const failed = ['failed', 'expired'].includes(event.status);
      return failed && authorizes ? { ...noStep, note: '授权未完成，请重新发起授权。' } : noStep;
    }
  }
}

interface Outcome {
  tone: 'success' | 'error';
  text: string;
}

const filesChosen = new Map<string | undefined, Outcome>([
  ['restore_required', { tone: 'error', text: '文件已授权。请重新选择文件以恢复批注接收。' }],
  ['active', { tone: 'success', text: '已开启该文件的批注接收。' }],
  ['pending', { tone: 'success', text: '文件已授权，正在开启批注接收。' }],
]);

/** What the user hears of a step that has ended. */
export function outcomeOf({ status, selection }: BrowserStepAnswer): Outcome | undefined {
  switch (status) {
    case 'failed':
      return { tone: 'error', text: '操作失败，请重试。' };
    case 'expired':
      return { tone: 'error', text: '请求已过期，请重试。' };
    case 'selected':
      return (
        filesChosen.get(selection?.subscription) ?? {
          tone: 'success',
          text: '文件已授权。请在原 Agent 会话绑定文件链接。',
        }
      );
    default:
      return undefined;
  }
}
