import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { systemTimers } from '../../../contracts/time.js';
import { authorizationProof, createAuthorizationListener } from '../../../host/account/authorization-listener.js';
import { createBrowserExtensionCheck } from './browser-check.js';

function started(open = async (_address: string) => {}) {
  const opened: URLSearchParams[] = [];
  const owner = { baseURL: 'https://service.test', spaceId: 'space', deviceId: 'd'.repeat(32) };
  const context = { owner, statePath: `${temporaryFolder()}/bridge.json.state`, assertCurrent() {} };
  let changes = 0;
  const browser = createBrowserExtensionCheck({
    context: () => context,
    listener: () => createAuthorizationListener({ log: async () => {} }),
    newState: () => authorizationProof().state,
    async open(address) {
      expect(address).toMatch(/^https:\/\/service\.test\/collaborate\/install#port=\d+&state=[0-9a-f]{48}$/);
      opened.push(new URLSearchParams(new URL(address).hash.slice(1)));
      await open(address);
    },
    changed: () => void changes++,
    timers: systemTimers,
  });
  /** The page in the user's browser comes back. */
  const answer = async (check: number, code: string, change: { path?: string; state?: string } = {}) => {
    const { path = '/tavirn/browser-check', state = opened[check]!.get('state') } = change;
    const address = `http://127.0.0.1:${opened[check]!.get('port')}${path}?state=${state}&code=${code}`;
    return (await fetch(address)).status;
  };
  return { ...browser, answer, changes: () => changes };
}

test('takes one answer, from the page that it opened', async () => {
  const { check, answer, changes } = started();
  expect(check('last-check')).toBeNull();
  expect(await check('check-browser')).toEqual({ opened: true });
  const wrong = [
    answer(0, '1.2.3', { state: 'a'.repeat(48) }),
    answer(0, '1.2.3', { path: '/tavirn/callback' }),
    answer(0, '1'),
    answer(0, '1.2.3.4.5'),
    answer(0, ''),
  ];
  expect(await Promise.all(wrong)).toEqual([400, 400, 400, 400, 400]);
  expect([check('last-check'), changes()]).toEqual([null, 0]);
  expect(await answer(0, '1.2.3')).toBe(200);
  expect([check('last-check'), changes()]).toEqual([{ version: '1.2.3', checked_at: expect.any(Number) }, 1]);
  await expect(answer(0, 'missing')).rejects.toThrow();
});

test('the latest check is the one that counts', async () => {
  const { check, answer } = started();
  await check('check-browser');
  await check('check-browser');
  await expect(answer(0, '1.2.3')).rejects.toThrow();
  expect(await answer(1, 'missing')).toBe(200);
  expect(check('last-check')).toMatchObject({ version: 'missing' });
});

test('waits for nobody when the page can’t be opened', async () => {
  const { check, answer } = started(() => Promise.reject(new Error('invalid_external_url')));
  await expect(check('check-browser')).rejects.toThrow('invalid_external_url');
  await expect(answer(0, '1.2.3')).rejects.toThrow();
});
