/*
 * Speaks to the official service for two purposes: reading its maintenance status, and signing in
 * through the browser. For a sign-in, `authorize` gives the page to open, and `exchange` later
 * trades the code for a token. Both go through `post`, which turns bad answers into failure codes
 * and reports maintenance through `interrupted`.
 */
import { Failure } from '../../contracts/failure.js';
import { requestText, type Fetcher } from '../../infrastructure/http.js';

interface Dependencies {
  /** The official service. */
  origin: string;
  fetcher?: Fetcher;
}

export function createServiceMaintenanceClient({ origin, fetcher }: Dependencies) {
  return {
    async read(): Promise<unknown> {
      const { response, text } = await requestText(
        `${origin}/api/service-status`,
        { cache: 'no-store' },
        { fetcher, timeout: 4000 },
      );
      // Checked before parsing, so that an error page fails with its status and not with a syntax
      // error.
      if (!response.ok) throw new Failure('service_status_unavailable', { status: response.status });
      return JSON.parse(text);
    },
  };
}

export interface AuthorizeBody {
  challenge: string;
  deviceProofs: { device: string; space: string; proof: string }[];
  state: string;
  redirectUri: string;
  label: string;
}

/** The two calls of a browser sign-in. They carry no key: there is none yet. */
export function createOfficialAuthorizationClient({
  origin,
  fetcher,
  interrupted,
}: Dependencies & { interrupted: (report: unknown) => void }) {
  async function post(endpoint: string, body: unknown, signal: AbortSignal, fallback: string): Promise<any> {
    const { response, text } = await requestText(
      origin + endpoint,
      { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body), signal },
      { fetcher },
    );
    const { status, ok } = response;
    // Parsed before the status is looked at, because the cases below need the body. An HTML page
    // sent with a 502 therefore fails here with the fallback code, and carries the parse error in
    // place of the status.
    const answer = parsed(text, fallback);
    // A 503 without this error code falls through to the fallback.
    if (status === 503 && answer.error === 'service_maintenance') {
      interrupted(answer.serviceStatus);
      throw new Failure('service_maintenance', { status, serviceStatus: answer.serviceStatus });
    }
    // Here the error code lies under `data`, unlike that of maintenance.
    if (status === 409 && endpoint === '/api/client/token' && answer.data?.error === 'device_limit_exceeded') {
      throw new Failure('device_limit_exceeded', { status });
    }
    if (!ok) throw new Failure(fallback, { status });
    return answer;
  }

  return {
    /** The page to open in the browser. */
    async authorize(body: AuthorizeBody, signal: AbortSignal): Promise<string> {
      const answer = await post('/api/client/authorize', body, signal, 'official_service_unavailable');
      const address: unknown = answer.authorizationUrl;
      const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
      // The address comes from the answer and will be opened, so it must lead to the service's own
      // connect page. `origin` has to be written as `URL.origin` gives it, without a slash at the
      // end, or no address matches. A missing or unreadable address fails here too, as `url` is
      // undefined then.
      if (url?.origin !== origin || url.pathname !== '/connect') throw new Failure('invalid_authorization_url');
      return url.href;
    },

    exchange(body: { code: string; verifier: string }, signal: AbortSignal): Promise<{ token: string }> {
      return post('/api/client/token', body, signal, 'official_authorization_failed');
    },
  };
}

export type OfficialAuthorizationClient = ReturnType<typeof createOfficialAuthorizationClient>;

function parsed(text: string, fallback: string): any {
  try {
    // The text `null` is valid JSON; the empty object lets callers read `answer.error` without
    // throwing.
    return (JSON.parse(text) as unknown) ?? {};
  } catch (cause) {
    throw new Failure(fallback, { cause });
  }
}
