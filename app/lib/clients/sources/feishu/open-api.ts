import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Frozen, PlatformApp } from '../../../contracts/profile.js';
import { createSteadyClock, type Now } from '../../../contracts/time.js';
import { parsePlatformJSON } from '../../../domain/artifacts/artifact-identity.js';
import { isToken } from '../../../domain/sources/feishu/documents.js';
import { larkProvider, type DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import { requestText, type Fetcher } from '../../../infrastructure/http.js';

/** One app on the open platform of its brand. */
export interface FeishuClient {
  provider: DocumentProvider;
  /** Asks in the app's name, and gives the answer's data. Only for what may be asked twice. */
  request(path: string, body?: unknown): Promise<any>;
  /** Names the company that the app belongs to. */
  tenant(): Promise<string>;
  bot(): Promise<{ open_id?: string; app_name?: string }>;
  getToken(): Promise<string>;
}

const mebibyte = 1024 * 1024;
const longestAnswer = 4 * mebibyte;
const tooLarge = 'feishu_response_too_large';
/** What the platform says where its administrator hasn't granted enough. */
const missingScope = ['feishu_api_99991672', 'feishu_api_99991679'];
/** By code or by status. Too many calls are refused whatever the token. */
const isRefused = (error: unknown) => /^feishu_(api_\d+|http_4(?!29)\d\d)$/.test(codeOf(error));

export const isAppId = (value: unknown): value is string => typeof value === 'string' && /^cli_[\w-]+$/.test(value);

export function createLocalFeishuAPI(
  { appId, secret }: Frozen<PlatformApp>,
  fetcher?: Fetcher,
  provider: DocumentProvider = 'feishu',
  now: Now = createSteadyClock(),
): FeishuClient {
  if (!isAppId(appId) || typeof secret !== 'string' || secret.length < 8) throw new Failure('invalid_feishu_app');
  /** The one address that gets to see the app's secret and tokens. */
  const origin = larkProvider(provider).api;
  let cached = '';
  let expiresAt = 0;

  async function send(path: string, token: string, body?: unknown): Promise<any> {
    const { text } = await requestText(
      `${origin}/open-apis${path}`,
      {
        method: body === undefined ? 'GET' : 'POST',
        headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      },
      {
        fetcher,
        timeout: 15_000,
        maxBytes: 12 * mebibyte,
        tooLarge,
        validate({ ok, status }) {
          if (!ok) throw new Failure(`feishu_http_${status}`, { status });
        },
      },
    );
    if (text.length > longestAnswer) throw new Failure(tooLarge);
    return accepted(parsed(text));
  }

  async function getToken(): Promise<string> {
    if (now() < expiresAt) return cached;
    const answer = await send('/auth/v3/tenant_access_token/internal', '', { app_id: appId, app_secret: secret });
    const { tenant_access_token: token, expire } = answer;
    if (typeof token !== 'string' || !token) throw new Failure('feishu_invalid_token');
    const lifetime = typeof expire === 'number' ? expire : 0;
    cached = token;
    expiresAt = now() + Math.max(0, lifetime - 60) * 1000;
    return token;
  }

  /** A kept token may have ended there: what it is refused for is asked once more with a new one. */
  async function ask(path: string, body?: unknown, kept = now() < expiresAt): Promise<any> {
    const token = await getToken();
    try {
      return await send(path, token, body);
    } catch (error) {
      if (!isRefused(error)) throw error;
      if (token === cached) expiresAt = 0;
      if (!kept) throw error;
      return ask(path, body, false);
    }
  }

  const request = async (path: string, body?: unknown): Promise<any> => (await ask(path, body)).data;

  return {
    provider,
    request,
    getToken,
    async tenant() {
      const answer = await request('/tenant/v2/tenant/query').catch((error: unknown) => {
        if (!missingScope.includes(codeOf(error))) throw error;
        throw new Failure('feishu_tenant_permission_required', { cause: error });
      });
      const key: unknown = answer?.tenant?.tenant_key;
      if (!isToken(key)) throw new Failure('feishu_tenant_unverified');
      return key;
    },
    bot: async () => (await ask('/bot/v3/info')).bot ?? {},
  };
}

/** Whether the platform takes this id and secret. */
export async function checkCredentials(
  credentials: PlatformApp,
  fetcher: Fetcher,
  provider: DocumentProvider,
): Promise<void> {
  const client = createLocalFeishuAPI(credentials, fetcher, provider);
  await client.getToken().catch((error: unknown) => {
    const [, code = 'failed'] = /^feishu_api_(\d+)$/.exec(codeOf(error)) ?? [];
    throw new Failure(`feishu_app_verification_${code}`, { cause: error });
  });
}

function parsed(text: string): any {
  try {
    return parsePlatformJSON(text);
  } catch (error) {
    throw new Failure('feishu_invalid_response', { cause: error });
  }
}

function accepted(answer: any): any {
  const code: unknown = answer?.code;
  if (code === 0) return answer;
  throw new Failure(Number.isSafeInteger(code) ? `feishu_api_${code as number}` : 'feishu_api_invalid');
}
