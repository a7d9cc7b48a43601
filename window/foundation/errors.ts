import { minimumOpenClawVersion } from '../../app/lib/domain/openclaw/integration.js';
import { errorMessages } from './errors/messages.js';
import { fillPlaceholders } from './translation.js';

/** The bare code of a failure, without what the bridge puts before it. */
export function errorCode(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  const text = typeof message === 'string' && message ? message : String((error as string | undefined) ?? '');
  return text.replace(/^Error invoking remote method '[^']+': Error: /, '');
}

/** What the user was doing, where that makes another sentence more helpful. */
export type ErrorContext = 'repository_setup' | 'bitbucket_workspace_subscription' | `${string}_subscription`;

/** The Chinese source text that tells the user what happened. A code that nobody explained is shown as it is. */
export function errorText(error: unknown, context?: ErrorContext): string {
  const code = errorCode(error);
  const asFeishu = feishuCode(typeof error === 'string' ? error : '', code);
  if (asFeishu) {
    const text = errorText(asFeishu);
    return text === asFeishu ? code : fillPlaceholders(text.replaceAll('飞书', '{p0}'), ['Lark']);
  }
  return (
    inContext(code, context) ?? numbered(code) ?? unwritable(code) ?? message(code) ?? (code || '操作未完成，请重试。')
  );
}

/** Feishu and Lark fail alike; only the name differs. */
function feishuCode(text: string, code: string): string | undefined {
  if (text.startsWith('lark_')) return text.replace('lark_', 'feishu_');
  return /(^|_)lark(_|$)/.test(code) ? code.replaceAll('lark', 'feishu') : undefined;
}

function inContext(code: string, context?: ErrorContext): string | undefined {
  switch (`${context} ${code}`) {
    case 'repository_setup gitee_object_unavailable':
      return 'Gitee 未返回仓库或订阅信息（404）。请核对当前账号的仓库访问权限和 Tavirn 应用的 Webhook 授权。';
    case 'figma_subscription source_permission_required':
      return 'Figma 拒绝了访问。请确认授权账号有此文件的编辑权限，且组织已批准 Tavirn。';
    case 'linear_subscription source_request_rejected':
      return 'Linear 拒绝了团队订阅。请稍后重新勾选该团队。';
    case 'bitbucket_workspace_subscription source_webhook_permission_required':
      return '需要工作区所有者授权才能接收整个工作区。';
    case 'bitbucket_subscription source_webhook_permission_required':
      return '此仓库需要管理员权限才能开启收件。';
    case 'frameio_subscription source_webhook_permission_required':
      return 'Frame.io 拒绝了订阅。请确认账号能管理此工作区的 Webhook。';
    default:
      return undefined;
  }
}

/** Codes that end in the number that a service or Feishu gave. */
function numbered(code: string): string | undefined {
  const [, status] = /^server_http_(\d{3})$/.exec(code) ?? [];
  if (status) return fillPlaceholders('服务返回了错误（HTTP {p0}）。请稍后重试。', [status]);
  const [, family, number = ''] = /^feishu_(message_permission|app_verification|api|http)_(\d+)$/.exec(code) ?? [];
  if (!family || errorMessages.has(code)) return undefined;
  return fillPlaceholders(numberedTexts[family as keyof typeof numberedTexts], [number]);
}

const numberedTexts = {
  message_permission: '发送应用缺少消息权限（{p0}）。请在飞书开放平台开通「以应用的身份发消息」后重试。',
  app_verification: '飞书应用验证未通过（{p0}）。请核对 App ID 和 App Secret 后重试。',
  http: '飞书拒绝了请求（HTTP {p0}）。请稍后重试。',
  api: '飞书拒绝了请求（错误码 {p0}）。请根据该错误码检查发送应用和接收人配置。',
};

/** What the system, with the file's path, or SQLite says when a file can't be written. */
function unwritable(code: string): string | undefined {
  return /^((ENOSPC|EDQUOT|EROFS|EACCES|EPERM): |database or disk is full$)/.test(code)
    ? '未能保存。请检查磁盘空间和文件权限后重试。'
    : undefined;
}

function message(code: string): string | undefined {
  const text = errorMessages.get(code);
  return text && fillPlaceholders(text, [minimumOpenClawVersion]);
}
