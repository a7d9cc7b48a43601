/*
 * Checks that a socket address on this computer isn't contacted when the platform names one, with
 * a loopback server that notes any request.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { loopback } from '../../../../../test/support/loopback.js';
import { createSocketConnector } from './event-socket.js';

test('the platform can’t have any other program on this computer called', async () => {
  const called = vi.fn();
  const origin = await loopback((_request, response) => {
    called();
    response.end();
  });
  // The address becomes a ws: one, while the fake answer wasn't fetched over http:, so the
  // connector expects wss: and refuses it.
  const data = { URL: `${origin.replace('http', 'ws')}/anything`, ClientConfig: { ReconnectInterval: 60 } };
  const fetcher = vi.fn(async () => Response.json({ code: 0, data }));
  const app = { appId: 'cli_0123456789abcdef', secret: 'secret' };
  const socket = await createSocketConnector(fetcher)(app, async () => {}, 'lark');
  onTestFinished(socket.close);
  // It asks anew as soon as the first address has failed.
  await expect.poll(() => fetcher).toHaveBeenCalledTimes(2);
  expect(called).not.toHaveBeenCalled();
});
