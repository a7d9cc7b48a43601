import type { ServerResponse } from 'node:http';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { describe, expect, test } from 'vitest';
import { loopback } from '../../../test/support/loopback.js';
import { cancelledBy, readBoundedBytes, requestBytes, requestText } from './http.js';

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

/** A server whose answers the test writes. `idle` resolves once no client waits for one any more. */
async function scripted(answer: (response: ServerResponse) => void) {
  let waiting = 0;
  const origin = await loopback((_, response) => {
    waiting++;
    response.once('close', () => waiting--);
    answer(response);
  });
  return { origin, idle: () => expect.poll(() => waiting).toBe(0) };
}

function trickle(response: ServerResponse): void {
  const timer = setInterval(() => response.write('.'), 5);
  response.once('close', () => clearInterval(timer));
}

describe('an exchange ends', () => {
  test('at its deadline, although the body goes on', async () => {
    const { origin, idle } = await scripted(trickle);
    await expect(requestBytes(origin, {}, { timeout: 300 })).rejects.toMatchObject({ name: 'TimeoutError' });
    await idle();
  });

  test('at its deadline, when no head ever comes', async () => {
    const { origin, idle } = await scripted(() => {});
    await expect(requestBytes(origin, {}, { timeout: 300 })).rejects.toMatchObject({ name: 'TimeoutError' });
    await idle();
  });

  test.each(['options', 'fetcher'])('with the reason of its caller, given by %s', async (way) => {
    const caller = new AbortController();
    const { origin, idle } = await scripted((response) => {
      response.write('.');
      setTimeout(() => {
        collectGarbage();
        caller.abort(new Error('changed_my_mind'));
      }, 50);
    });
    const call =
      way === 'options'
        ? requestBytes(origin, { signal: caller.signal })
        : requestBytes(origin, {}, { fetcher: cancelledBy(caller.signal) });
    await expect(call).rejects.toThrow('changed_my_mind');
    await idle();
  });

  test('when a check of its head fails, without reading on', async () => {
    const { origin, idle } = await scripted(trickle);
    const validate = () => {
      throw new Error('not_an_image');
    };
    await expect(requestBytes(origin, {}, { validate })).rejects.toThrow('not_an_image');
    await idle();
  });

  test('before it begins, for a caller who already gave up', async () => {
    const fetcher = () => Promise.reject(new Error('asked'));
    const signal = AbortSignal.abort(new Error('too_late'));
    await expect(requestBytes('http://127.0.0.1', { signal }, { fetcher })).rejects.toThrow('too_late');
  });
});

describe('the cap', () => {
  test('cuts a body of unknown length and its connection', async () => {
    const { origin, idle } = await scripted((response) => {
      const more = () => {
        while (!response.destroyed && response.write('x'.repeat(1000)));
      };
      response.on('drain', more);
      more();
    });
    const fetcher = cancelledBy(new AbortController().signal);
    const settings = { fetcher, maxBytes: 5000, tooLarge: 'image_too_large' };
    await expect(requestBytes(origin, {}, settings)).rejects.toThrow('image_too_large');
    await idle();
  });

  test('refuses a declared length before reading', async () => {
    const { origin, idle } = await scripted((response) => {
      response.writeHead(200, { 'content-length': 2 * 1024 * 1024 + 1 });
      response.flushHeaders();
    });
    await expect(requestBytes(origin)).rejects.toThrow('response_too_large');
    await idle();
  });

  test('admits exactly its size', async () => {
    const { origin } = await scripted((response) => response.end(Buffer.alloc(2 * 1024 * 1024)));
    expect((await requestBytes(origin)).bytes).toHaveLength(2 * 1024 * 1024);
  });

  test('holds for answers that can only be read whole', async () => {
    const whole = { headers: new Headers(), arrayBuffer: async () => new ArrayBuffer(9) } as Response;
    await expect(readBoundedBytes(whole, { maxBytes: 8 })).rejects.toThrow('response_too_large');
    expect(await readBoundedBytes(whole, { maxBytes: 9 })).toHaveLength(9);
  });
});

test('an answer may give its reason in Chinese', async () => {
  const { origin } = await scripted(({ socket }) => socket!.end('HTTP/1.1 200 成功\r\ncontent-length: 2\r\n\r\n{}'));
  const settings = { fetcher: cancelledBy(new AbortController().signal) };
  expect((await requestText(origin, {}, settings)).text).toBe('{}');
});

test('a redirect is not followed, whatever the caller asks', async () => {
  const seen: unknown[] = [];
  const other = await loopback((request, response) => {
    seen.push(request.headers);
    response.end();
  });
  const { origin } = await scripted((response) => response.writeHead(307, { location: other }).end());
  const options = { headers: { authorization: 'Bearer of-the-first-server' }, redirect: 'follow' } as const;
  await expect(requestText(origin, options)).rejects.toThrow(TypeError);
  expect(seen).toEqual([]);
});
