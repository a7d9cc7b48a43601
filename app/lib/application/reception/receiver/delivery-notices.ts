import type { Shell } from '../../../../shell/shell.js';

interface Dependencies {
  notices: Shell['notices'];
  /** Into the display language. */
  nativeText(text: string): string;
  showWindow(): void;
}

interface PermissionRequest {
  /** The agent's, as the user knows it. */
  name: string;
  runtime: string;
  /** "review": the agent was refused a permission, and went on without. */
  status?: string;
}

/** Tells the user what deliveries need of them, even while no window is open. */
export function createDeliveryNotices({ notices, nativeText, showWindow }: Dependencies) {
  function show(title: string, body: string): void {
    if (notices.supported()) notices.show({ title, body: nativeText(body), clicked: showWindow });
  }

  return {
    /** An agent can't go on alone. */
    permission({ name, runtime, status }: PermissionRequest): void {
      const refused = status === 'review';
      const body =
        refused && runtime === 'claude-code'
          ? 'Claude 后台执行受到权限限制。请打开事件详情查看被拦截的工具，并核对原 PR 的改动和回帖。'
          : '请回到创建该产物的原对话，查看权限请求和回帖进度。同一任务可能需要多次确认。';
      show(name + nativeText(refused ? ' 需要核对权限' : ' 正在等待授权'), body);
    },
    /** Nobody knows whether agents have handled some feedback. */
    doubt(): void {
      show(
        nativeText('投递结果需要核查'),
        '无法确认 Agent 是否已处理反馈。请在「事件记录」中核查；确认之前，同一产物的后续反馈会等待。',
      );
    },
  };
}

export type DeliveryNotices = ReturnType<typeof createDeliveryNotices>;
