import type { Shell } from '../../../../shell/shell.js';

interface Dependencies {
  notices: Shell['notices'];
  /** Into the display language. */
  nativeText(text: string): string;
  showWindow(): void;
}

export interface PermissionRequest {
  /** The agent's, as the user knows it. */
  name: string;
  runtime: string;
  /** "review": the agent was refused a permission, and went on without. */
  status?: string;
}

/** Tells the user that an agent can't go on alone, even while no window is open. */
export function createPermissionNotices({ notices, nativeText, showWindow }: Dependencies) {
  return ({ name, runtime, status }: PermissionRequest): void => {
    if (!notices.supported()) return;
    const refused = status === 'review';
    const body =
      refused && runtime === 'claude-code'
        ? 'Claude 后台执行受到权限限制。请打开事件详情查看被拦截的工具，并核对原 PR 的改动和回帖。'
        : '请回到创建该产物的原对话，查看权限请求和回帖进度。同一任务可能需要多次确认。';
    notices.show({
      title: name + nativeText(refused ? ' 需要核对权限' : ' 正在等待授权'),
      body: nativeText(body),
      clicked: showWindow,
    });
  };
}
