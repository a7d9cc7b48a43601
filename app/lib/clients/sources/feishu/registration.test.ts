/*
 * Tests how an app is registered: getting a code, polling for the user's consent and what may be
 * shown meanwhile. The helper client hands out prepared answers in turn and notes the hosts asked,
 * so a test can tell which brand's accounts were used. Time is a fixed number, given both as the
 * client's clock and as the now of poll, which makes each expected deadline exact.
 */
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import type { PendingRegistration } from '../../../contracts/sources/receiver-apps.js';
import { createRegistrationClient } from './registration.js';

const now = 1_760_000_000_000;
const { signal } = new AbortController();

/** Answers in turn, and notes who was asked. */
function client(...answers: [status: number, body: object | string][]) {
  const hosts: string[] = [];
  const fetcher: typeof fetch = async (url) => {
    hosts.push(new URL(url as string).host);
    // A request beyond the prepared answers finds undefined here and is rejected.
    const [status, body] = answers.shift()!;
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  };
  return { hosts, ...createRegistrationClient(fetcher, () => now) };
}

const begun = {
  device_code: 'device',
  user_code: 'user',
  verification_uri: 'https://accounts.feishu.cn/page?clientID=x',
};

test('the code leads to a page that knows what the app is to be', async () => {
  const { begin, hosts } = client([200, { ...begun, expire_in: 3600, interval: 2 }]);
  const registration = await begin(signal, 'lark');
  // The 3600 seconds offered are cut to 1800, which is 1,800,000 ms, and the interval of 2 is
  // raised to 5.
  expect(registration).toMatchObject({ expiresAt: now + 1_800_000, interval: 5, nextPoll: 0, pollProvider: 'feishu' });
  expect(hosts).toEqual(['accounts.feishu.cn']);
  const { host, searchParams } = new URL(registration.verificationURL);
  expect(host).toBe('accounts.larksuite.com');
  const { addons, ...told } = Object.fromEntries(searchParams);
  expect(told).toMatchObject({ user_code: 'user', from: 'sdk', tp: 'sdk', createOnly: 'true', name: 'Tavirn' });
  // The address in begun carries a clientID, which must not reach the page for a new app.
  expect(told).not.toHaveProperty('clientID');
  const { scopes, events } = JSON.parse(gunzipSync(Buffer.from(addons!, 'base64url')).toString()) as {
    scopes: { tenant: string[] };
    events: object;
  };
  expect(scopes.tenant).toHaveLength(10);
  expect(events).toEqual({ items: { tenant: ['drive.notice.comment_add_v1'] } });
});

// The first address merely begins with the right host, and the second has another port. The 70,000
// blanks exceed the limit of 65,536 bytes.
test.each<[code: string, status: number, answer: object | string]>([
  ['invalid', 200, { ...begun, verification_uri: 'https://accounts.feishu.cn.evil.test/' }],
  ['invalid', 200, { ...begun, verification_uri: 'https://accounts.feishu.cn:444/' }],
  ['invalid', 200, 'no JSON'],
  ['invalid', 200, ' '.repeat(70_000)],
  ['unavailable', 200, { ...begun, device_code: '' }],
  ['unavailable', 400, { error: 'invalid_request' }],
  ['unavailable', 500, {}],
])('no code: %s (%i %j)', async (code, status, answer) => {
  await expect(client([status, answer]).begin(signal, 'feishu')).rejects.toThrow(`feishu_registration_${code}`);
});

/**
 * Version 6 is the one expected for Feishu. The interval already stands at its upper limit of 60,
 * which matters for slow_down below.
 */
const waiting: PendingRegistration = {
  version: 6,
  provider: 'feishu',
  pollProvider: 'feishu',
  deviceCode: 'device',
  verificationURL: '',
  expiresAt: now + 1000,
  interval: 60,
  nextPoll: 0,
};
const app = { client_id: 'cli_a', client_secret: 'secret' };

// After slow_down the next poll waits 60 + 5 = 65 seconds, while the stored interval stays capped
// at 60. An empty answer with status 200 counts as still pending.
test.each<[expected: object | string, status: number, answer: object]>([
  [{ pending: { ...waiting, nextPoll: now + 60_000 } }, 400, { error: 'authorization_pending' }],
  [{ pending: { ...waiting, nextPoll: now + 60_000 } }, 200, {}],
  [{ pending: { ...waiting, nextPoll: now + 65_000 } }, 400, { error: 'slow_down' }],
  [{ credentials: { appId: 'cli_a', secret: 'secret', openId: '' } }, 200, app],
  ['feishu_registration_denied', 400, { error: 'access_denied' }],
  ['feishu_registration_expired', 400, { error: 'invalid_grant' }],
  ['feishu_registration_invalid', 400, { error: 'odd' }],
  ['feishu_registration_invalid', 200, { ...app, client_id: '../x' }],
  ['feishu_registration_unavailable', 502, {}],
  ['feishu_brand_not_supported', 200, { ...app, user_info: { tenant_brand: 'lark' } }],
])('%j comes of %i %j', async (expected, status, answer) => {
  const result = client([status, answer]).poll(waiting, signal, now, 'feishu');
  if (typeof expected === 'string') await expect(result).rejects.toThrow(expected);
  else expect(await result).toEqual(expected);
});

test('a company on Lark has its app on its own accounts', async () => {
  const lark = { ...waiting, version: 7, provider: 'lark' } as const;
  const named = { user_info: { tenant_brand: 'lark' } };
  // The first answer names the brand but holds no app, so the same poll goes on to Lark's accounts
  // and gets the second. The third comes from Feishu's accounts with an app but no brand, and is
  // refused for a Lark registration.
  const { poll, hosts } = client([200, named], [200, { ...app, ...named }], [200, app]);
  expect(await poll(lark, signal, now, 'lark')).toMatchObject({ credentials: { appId: 'cli_a' } });
  expect(hosts).toEqual(['accounts.feishu.cn', 'accounts.larksuite.com']);
  await expect(poll(lark, signal, now, 'lark')).rejects.toThrow('feishu_brand_not_supported');
});

test('nobody is asked too early, or for an old code', async () => {
  const { poll, public: shown, hosts } = client();
  const early = { ...waiting, nextPoll: now + 1 };
  expect(await poll(early, signal, now, 'feishu')).toEqual({ pending: early });
  const old = { ...waiting, version: 5 };
  await expect(poll(old, signal, now, 'feishu')).rejects.toThrow('feishu_registration_expired');
  expect(hosts).toEqual([]);
  // A registration of an old version is reported as none at all, not as expired; one that ends
  // exactly now is expired.
  expect(shown(old, 'feishu')).toEqual({ pending: false, expired: false });
  expect(shown({ ...waiting, expiresAt: now }, 'feishu')).toEqual({ pending: false, expired: true });
});
