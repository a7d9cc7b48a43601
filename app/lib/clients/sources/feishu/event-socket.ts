import type { Agent } from 'node:https';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, PlatformApp } from '../../../contracts/profile.js';
import { commentEvent } from '../../../domain/sources/feishu/app-access.js';
import { larkProvider, type DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import { cancelledBy, requestText, type Fetcher } from '../../../infrastructure/http.js';

/** On which the platform tells of comments. */
export interface ReferenceSocket {
  /** "idle" or "failed" while it is neither open nor being opened. */
  state(): string;
  /** At once. */
  close(): void;
}

export type ConnectReferenceSocket = (
  credentials: Frozen<PlatformApp>,
  handler: (event: Readonly<Record<string, any>>) => Promise<void>,
  provider: DocumentProvider,
) => Promise<ReferenceSocket>;

/** The platform's own client is big, so that it is read only when there is an app. */
export const createSocketConnector =
  (fetcher?: Fetcher, agent?: Agent): ConnectReferenceSocket =>
  async ({ appId, secret }, handler, provider = 'feishu') => {
    const { openEventConnection } = await import('./event-client.mjs');
    const closing = new AbortController();
    const connection = openEventConnection({
      appId,
      secret,
      origin: larkProvider(provider).api,
      agent,
      handlers: { [commentEvent]: handler },
      async post(url, data) {
        const headers = { 'content-type': 'application/json' };
        const { response, text } = await requestText(
          url,
          { method: 'POST', headers, body: JSON.stringify(data) },
          { fetcher: cancelledBy(closing.signal, fetcher), timeout: 15_000, maxBytes: 65_536 },
        );
        const answer = JSON.parse(text) as { code: number; data: { URL: string } };
        // Only a certificate shows who listens there. Where the platform is played on this computer, there is none.
        const protocol = response.url.startsWith('http:') ? 'ws:' : 'wss:';
        if (answer.code === 0 && new URL(answer.data.URL).protocol !== protocol) {
          throw new Failure('feishu_invalid_response');
        }
        return answer;
      },
    });
    return {
      state: () => connection.getConnectionStatus().state,
      close() {
        closing.abort();
        connection.close({ force: true });
      },
    };
  };
