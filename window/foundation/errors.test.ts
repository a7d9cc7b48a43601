import { expect, test } from 'vitest';
import english from '../../app/locales/en.json';
import { translate } from '../../app/locales/translation.js';
import { errorMessages } from './errors/messages.js';
import { errorCode, errorText, type ErrorContext } from './errors.js';

const remote = (message: string) => new Error(`Error invoking remote method 'tavirn:connect': Error: ${message}`);

test.each<[what: string, error: unknown, text: string, context?: ErrorContext]>([
  ['nothing at all', undefined, '操作未完成，请重试。'],
  ['a failed request', remote('api_key_invalid'), '登录已失效，请重新登录 Tavirn。'],
  ['a code with a detail', remote('api_key_invalid: 401'), 'api_key_invalid: 401'],
  ['a code that nobody explained', 'invalid_presentation', 'invalid_presentation'],
  ['no network', remote('fetch failed'), '无法连接服务。请检查网络、防火墙和代理设置。'],
  ['a broken service', remote('server_http_502'), '服务返回了错误（HTTP 502）。请稍后重试。'],
  [
    'a full disk',
    remote("ENOSPC: no space left on device, open '/home/mara/preferences.json'"),
    '未能保存。请检查磁盘空间和文件权限后重试。',
  ],
  ['a database without room', remote('database or disk is full'), '未能保存。请检查磁盘空间和文件权限后重试。'],
  ['a name every object has', 'constructor', 'constructor'],
  [
    'a version in the text',
    'openclaw_version_unsupported',
    '规则自动追加需要 OpenClaw 2026.3.7 起提供的接口，请更新后重试。',
  ],
  ['a Lark code', 'lark_disconnect_confirmation_required', '请核对当前 Lark 应用，再确认解除关联。'],
  ['a Lark failure', remote('lark_registration_expired'), 'Lark 授权已过期，请重新扫码。'],
  ['Lark inside a code', 'invalid_lark_app', 'App ID 或 App Secret 格式不对。请从 Lark 开放平台重新复制。'],
  ['an unknown Lark code', 'invalid_lark_reference', 'invalid_lark_reference'],
  ['a numbered code', 'feishu_api_99', '飞书拒绝了请求（错误码 99）。请根据该错误码检查发送应用和接收人配置。'],
  ['a status without a code', 'lark_http_404', 'Lark 拒绝了请求（HTTP 404）。请稍后重试。'],
  ['a numbered Lark code', 'lark_app_verification_7', 'Lark 应用验证未通过（7）。请核对 App ID 和 App Secret 后重试。'],
  [
    'a numbered code with its own text',
    'feishu_api_230002',
    '发送应用的机器人不在这个群里（230002）。请先把它加入群聊。',
  ],
  [
    'a permission with a number that another code explains',
    'feishu_message_permission_230027',
    '发送应用缺少消息权限（230027）。请在飞书开放平台开通「以应用的身份发消息」后重试。',
  ],
  ['a context', 'source_webhook_permission_required', '此仓库需要管理员权限才能开启收件。', 'bitbucket_subscription'],
  [
    'no matching context',
    'source_webhook_permission_required',
    '平台拒绝了订阅。请检查应用权限。',
    'figma_subscription',
  ],
])('%s', (_, error, text, context) => {
  expect(errorText(error, context)).toBe(text);
});

test('the code comes without what the bridge puts before it', () => {
  expect(errorCode(remote('device_disabled'))).toBe('device_disabled');
  expect(errorCode({ message: '' })).toBe('[object Object]');
});

test('every sentence has its English, in its Lark form too', () => {
  const numbered = ['message_permission', 'app_verification', 'http', 'api'].map((family) => `feishu_${family}_7`);
  const codes = [...errorMessages.keys(), ...numbered];
  const larkCodes = codes.filter((code) => /(^|_)feishu(_|$)/.test(code)).map((code) => code.replace('feishu', 'lark'));
  const untranslated = [...codes, ...larkCodes]
    .map((code) => errorText(code))
    .filter((text) => translate(text, english, 'en') === text && /\p{Script=Han}/u.test(text));
  expect(untranslated).toEqual([]);
});
