import { expect, test } from 'vitest';
import { createSignalCapabilities } from './signal-capabilities.js';

function capabilities(offered: Record<string, unknown>, grant: () => unknown = () => ({})) {
  const calls: string[] = [];
  const state = { scope: 'one', time: 0 };
  const { read, forget } = createSignalCapabilities({
    changeScope: () => state.scope,
    async request(endpoint): Promise<any> {
      calls.push(endpoint);
      return endpoint === '/api/v1/capabilities' ? offered : grant();
    },
    deviceRoute: async () => void calls.push('route'),
    now: () => 0,
    steady: () => state.time,
  });
  const job = { signal: new AbortController().signal, assertCurrent() {} };
  return { calls, state, forget, read: () => read(job) };
}

const push = { push: { signalPushVersion: 1 }, signalPushVersion: 1, systemShareVersion: 1 };

test('they are read anew for another account, after a change and with time', async () => {
  const { calls, state, forget, read } = capabilities({ githubSignalVersion: 1, gmailSignalsVersion: 2 });
  expect(await read()).toMatchObject({ push: false, github: true, gmail: false, share: false });
  state.time = 299_999;
  await read();
  expect(calls).toHaveLength(1);
  state.time++;
  await read();
  state.scope = 'two';
  await read();
  forget();
  await read();
  expect(calls).toHaveLength(4);
});

test.each<[string, () => unknown, boolean]>([
  ['given', () => ({ active: true, expiresAt: 1 }), true],
  ['withdrawn', () => ({ active: false, expiresAt: 1 }), false],
  ['expired', () => ({ active: true, expiresAt: 0 }), false],
  ['not to be learned', () => Promise.reject(new Error('server_http_500')), true],
])('with push, shares are fetched when leave for them is %s', async (_, grant, share) => {
  const { calls, read } = capabilities(push, grant);
  expect(await read()).toMatchObject({ push: true, share });
  expect(calls).toEqual(['/api/v1/capabilities', 'route', '/api/v1/connections/desktop/share/status']);
});
