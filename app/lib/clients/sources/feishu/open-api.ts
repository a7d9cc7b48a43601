import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Frozen, PlatformApp } from '../../../contracts/profile.js';
import type { Now } from '../../../contracts/time.js';
import { parsePlatformJSON } from '../../../domain/artifacts/artifact-identity.js';
import { isToken } from '../../../domain/sources/feishu/documents.js';
import { larkProvider, type DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import { requestText, type Fetcher } from '../../../infrastructure/http.js';

type RawRequest = (url: string, token?: string, body?: unknown) => Promise<any>;

/** One app on the open platform of its brand. */
export interface FeishuClient {
  provider: DocumentProvider;
  platforms: {
    /** The one address that gets to see the app's secret and tokens. */
    feishu: string;
    request: RawRequest;
  };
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

export const isAppId = (value: unknown): value is string => typeof value === 'string' && /^cli_[\w-]+$/.test(value);

export function createLocalFeishuAPI(
  { appId, secret }: Frozen<PlatformApp>,
  fetcher?: Fetcher,
  provider: DocumentProvider = 'feishu',
  now: Now = Date.now,
): FeishuClient {
  if (!isAppId(appId) || typeof secret !== 'string' || secret.length < 8) throw new Failure('invalid_feishu_app');
  const origin = larkProvider(provider).api;
  let cached = '';
  let expiresAt = 0;

  const request: RawRequest = async (url, token, body) => {
    if (!url.startsWith(`${origin}/open-apis/`)) throw new Failure('invalid_feishu_endpoint');
    const { text } = await requestText(
      url,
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
  };

  async function getToken(): Promise<string> {
    if (now() < expiresAt) return cached;
    const answer = await request(`${origin}/open-apis/auth/v3/tenant_access_token/internal`, undefined, {
      app_id: appId,
      app_secret: secret,
    });
    const { tenant_access_token: token, expire } = answer;
    if (typeof token !== 'string' || !token) throw new Failure('feishu_invalid_token');
    const lifetime = typeof expire === 'number' ? expire : 0;
    cached = token;
    expiresAt = now() + Math.max(0, lifetime - 60) * 1000;
    return token;
  }

  const client: FeishuClient = {
    provider,
    platforms: { feishu: origin, request },
    getToken,
    async tenant() {
      const answer = await feishuRequest(client, await getToken(), '/tenant/v2/tenant/query').catch(
        (error: unknown) => {
          if (!missingScope.includes(codeOf(error))) throw error;
          throw new Failure('feishu_tenant_permission_required', { cause: error });
        },
      );
      const key: unknown = answer?.tenant?.tenant_key;
      if (!isToken(key)) throw new Failure('feishu_tenant_unverified');
      return key;
    },
    async bot() {
      return (await request(`${origin}/open-apis/bot/v3/info`, await getToken())).bot ?? {};
    },
  };
  return client;
}

/** Gives the answer's data. */
export async function feishuRequest(
  { platforms }: Pick<FeishuClient, 'platforms'>,
  token: string,
  path: string,
  body?: unknown,
): Promise<any> {
  return accepted(await platforms.request(`${platforms.feishu}/open-apis${path}`, token, body)).data;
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
