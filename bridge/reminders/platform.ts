import { createHmac } from 'node:crypto';
import { codeOf, Failure } from '../../app/lib/contracts/failure.js';
import type { ReminderProvider } from '../../app/lib/contracts/reception/reminders.js';
import { parseJSON } from '../../app/lib/domain/json.js';
import { larkProvider } from '../../app/lib/domain/sources/feishu/provider.js';
import { requestText } from '../../app/lib/infrastructure/http.js';

/** Text in a place where nothing in it can address people or look like a link. */
export interface Post {
  title: string;
  lines: string[];
  link: string;
}

interface Settings {
  provider: ReminderProvider;
  /** Takes the platform's place in tests. */
  origin?: string;
}

/** These say that the request never left. */
const unreached = /^(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|EHOSTUNREACH|ENETUNREACH)$|CERT|VERIFY/;

interface Refusal {
  code?: unknown;
  StatusCode?: unknown;
  msg?: string;
  error?: { field_violations?: { field?: string }[] };
}

interface Request {
  token?: string;
  body?: unknown;
  /** A message: without an answer nobody knows whether it was sent. */
  sends?: boolean;
  /** Names what a number means here, as the window's texts know it. */
  refusal?(code: number, answer: Refusal): string;
}

const unexplained = (code: number) => `api_${code}`;
/** Of the open platform, of messages, and of a group's webhook. */
const tooManyCalls: unknown[] = [99991400, 230020, 11232];
const wrongApp = new Set([10003, 10014]);
const noPermission = new Set([99991672, 99991679]);
const noMessages = 230027;
const wrongField = 230001;
const fieldName = /\b(receive_id_type|receive_id|msg_type|content|uuid|auth_type|auth|app_id)\b/;

function unsent(code: number, { error, msg = '' }: Refusal): string {
  if (noPermission.has(code) || code === noMessages) return `message_permission_${code}`;
  const named = error?.field_violations?.[0]?.field ?? /\bext=(.*)/.exec(msg)?.[1] ?? '';
  const field = code === wrongField && fieldName.exec(named)?.[1];
  return field ? `message_parameter_${code}_${field}` : unexplained(code);
}

/** The open platform of Feishu or Lark, which speak alike. */
export function createPlatform({ provider, origin = larkProvider(provider).api }: Settings) {
  async function call(path: string, { token = '', body, sends, refusal = unexplained }: Request = {}): Promise<any> {
    const headers = { 'content-type': 'application/json; charset=utf-8', authorization: `Bearer ${token}` };
    const request = body === undefined ? { headers } : { headers, method: 'POST', body: JSON.stringify(body) };
    const lost = sends ? `${provider}_delivery_outcome_unknown` : 'network_unavailable';
    let status: number;
    let answer: Refusal | null;
    try {
      const { response, text } = await requestText(origin + path, request, { timeout: 8000 });
      status = response.status;
      answer = parseJSON(text);
    } catch (cause) {
      const reason = String((cause as { cause?: { code?: unknown } }).cause?.code);
      const neverSent = unreached.test(reason) || codeOf(cause) === 'service_proxy_failed';
      throw new Failure(neverSent ? 'network_unavailable' : lost, { cause });
    }
    const code = answer?.code ?? answer?.StatusCode;
    if (code === 0) return answer;
    if (status === 429 || tooManyCalls.includes(code)) throw new Failure('rate_limited');
    const isNumber = typeof code === 'number';
    if (status >= 500 && !(sends && isNumber)) throw new Failure(lost);
    throw new Failure(`${provider}_${isNumber ? refusal(code, answer!) : `http_${status}`}`);
  }

  async function login(appId: string, secret: string): Promise<string> {
    const body = { app_id: appId, app_secret: secret };
    const refusal = (code: number) => (wrongApp.has(code) ? `app_verification_${code}` : unexplained(code));
    const path = '/open-apis/auth/v3/tenant_access_token/internal';
    const { tenant_access_token } = await call(path, { body, refusal });
    return String(tenant_access_token);
  }

  return {
    login,

    async checkBot(token: string): Promise<void> {
      const refusal = () => 'bot_identity_unavailable';
      const { bot } = await call('/open-apis/bot/v3/info', { token, refusal });
      if (!bot) throw new Failure(`${provider}_${refusal()}`);
    },

    async findPerson(token: string, { mobile, email }: { mobile?: string; email?: string }): Promise<string> {
      const body = { mobiles: mobile ? [mobile] : [], emails: email ? [email] : [] };
      const refusal = (code: number) => (noPermission.has(code) ? 'contact_permission_denied' : unexplained(code));
      const path = '/open-apis/contact/v3/users/batch_get_id?user_id_type=open_id';
      const { data } = await call(path, { token, body, refusal });
      const id: unknown = data?.user_list?.[0]?.user_id;
      if (typeof id !== 'string') throw new Failure(`${provider}_user_not_found`);
      return id;
    },

    async groups(token: string, cursor: string): Promise<{ items: { id: string; name: string }[]; cursor?: string }> {
      const query = new URLSearchParams({ page_size: '50', ...(cursor && { page_token: cursor }) });
      const { data } = await call(`/open-apis/im/v1/chats?${query}`, { token });
      const items = (data?.items ?? []) as { chat_id: string; name: string }[];
      return {
        items: items.map(({ chat_id: id, name }) => ({ id, name })),
        ...(data?.has_more && { cursor: data.page_token as string }),
      };
    },

    /** The platform sends one message for one reference, however often it is asked. */
    async send(token: string, to: { receiver: string; address: string }, post: Post, reference: string): Promise<void> {
      const body = {
        receive_id: to.address,
        msg_type: 'post',
        content: JSON.stringify(content(post)),
        uuid: reference,
      };
      const path = `/open-apis/im/v1/messages?receive_id_type=${to.receiver}`;
      await call(path, { token, body, sends: true, refusal: unsent });
    },

    async sendToGroup({ webhook, signing }: { webhook: string; signing: string }, post: Post): Promise<void> {
      const timestamp = String(Math.floor(Date.now() / 1000));
      const sign = signing && createHmac('sha256', `${timestamp}\n${signing}`).digest('base64');
      const body = { ...(sign && { timestamp, sign }), msg_type: 'post', content: { post: content(post) } };
      await call(new URL(webhook).pathname, { body, sends: true, refusal: (code) => `webhook_${code}` });
    },
  };
}

const content = ({ title, lines, link }: Post) => ({
  zh_cn: {
    title,
    content: [
      ...lines.map((text) => [{ tag: 'text', text }]),
      ...(link ? [[{ tag: 'a', text: link, href: link }]] : []),
    ],
  },
});
