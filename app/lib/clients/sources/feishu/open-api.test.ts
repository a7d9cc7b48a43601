/*
 * Tests the client for the open platform, and the document lookups built on it, against a fake
 * fetcher and a clock that is moved by hand. The helper client answers token requests by itself
 * and gives the test's answer to any other, noting each address in calls. The order and number of
 * those addresses show when a token was fetched anew and when a kept one was used.
 */
import { expect, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import type { DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import { eventArtifact, resolveFeishuArtifact } from './documents.js';
import { createLocalFeishuAPI } from './open-api.js';

/**
 * A token is dropped 60 seconds before its end, so these 100 seconds allow 40 seconds of use.
 */
const token = { code: 0, tenant_access_token: 'token', expire: 100 };

/**
 * A function as answer is run anew for each call and may return a Response with its own status;
 * text is sent as it stands, which allows broken JSON.
 */
function client(
  answer: object | string | (() => object),
  { status = 200, provider = 'feishu' }: { status?: number; provider?: DocumentProvider } = {},
) {
  const clock = heldClock();
  const calls: string[] = [];
  const fetcher: typeof fetch = async (url) => {
    const { host, pathname, search } = new URL(url as string);
    calls.push(host + pathname.replace('/open-apis', '') + search);
    if (pathname.endsWith('/tenant_access_token/internal')) return Response.json(token);
    const body = typeof answer === 'function' ? answer() : answer;
    if (body instanceof Response) return body;
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  };
  const api = createLocalFeishuAPI({ appId: 'cli_a', secret: '12345678' }, fetcher, provider, clock.now);
  return { api, calls, clock, get: () => api.request('/x') as Promise<unknown> };
}

test('a token is used until shortly before its end, and only at its own brand', async () => {
  const { get, calls, clock } = client({ code: 0 }, { provider: 'lark' });
  await get();
  await clock.advance(39_999);
  await get();
  // One token and two calls. At 39,999 ms the token still serves; the next millisecond reaches
  // 40,000, which adds a token request and a call, five in all.
  expect(calls).toHaveLength(3);
  await clock.advance(1);
  await get();
  expect(calls).toHaveLength(5);
  expect(calls.every((call) => call.startsWith('open.larksuite.com/'))).toBe(true);
});

test.each([
  [200, { code: 99991663 }],
  [400, { code: 99991663 }],
  [401, {}],
])('a kept token that is refused with %i %j is replaced, and the call made once more', async (status, refusal) => {
  // Counts down with each call: the first get finds 0 and succeeds, and the tests below set how
  // many of the next calls are refused.
  let refusals = 0;
  const answer = () => (refusals-- > 0 ? Response.json(refusal, { status }) : { code: 0, data: 'read' });
  const { get, calls } = client(answer);
  await get();
  refusals = 1;
  expect(await get()).toBe('read');
  // In order: token, call, refused call, new token, repeated call.
  expect(calls.map((call) => call.endsWith('/x'))).toEqual([false, true, true, false, true]);
  // Now the repeated call is refused too, and the error comes through instead of a third try. The
  // refusal also drops the new token, so the get after it starts with a fresh one and succeeds.
  refusals = 2;
  await expect(get()).rejects.toThrow('feishu_');
  expect(await get()).toBe('read');
});

// The code "0" is text, not the number, and so no success. The last answer is one byte over 4 MiB,
// well under the transport's 12 MiB, so it is the check on the text's length that refuses it.
test.each<[code: string, answer: object | string, status?: number]>([
  ['feishu_http_400', { code: 7 }, 400],
  ['feishu_api_7', { code: 7 }],
  ['feishu_api_invalid', { code: '0' }],
  ['feishu_api_invalid', 'null'],
  ['feishu_invalid_response', '<html>'],
  ['feishu_response_too_large', ' '.repeat(4 * 1024 * 1024 + 1)],
])('fails with %s', async (code, answer, status) => {
  await expect(client(answer, { status }).get()).rejects.toThrow(code);
});

// The id lies above 2^53, where a JavaScript number would round it, so it comes back as text.
test('ids that are too long for a number stay exact', async () => {
  expect(await client('{"code":0,"data":{"id":7000000000000000001}}').get()).toEqual({ id: '7000000000000000001' });
});

// Each row misses a limit by one character: an id needs something after "cli_", a secret needs
// eight characters. It throws on creation, before there is a promise.
test.each([
  ['cli_', '12345678'],
  ['cli_a', '1234567'],
])('nothing is sent for the app %s with the secret %s', (appId, secret) => {
  expect(() => createLocalFeishuAPI({ appId, secret })).toThrow('invalid_feishu_app');
});

test('the company has to be known', async () => {
  await expect(client({ code: 99991679 }).api.tenant()).rejects.toThrow('feishu_tenant_permission_required');
  const odd = { code: 0, data: { tenant: { tenant_key: 'a.b' } } };
  await expect(client(odd).api.tenant()).rejects.toThrow('feishu_tenant_unverified');
});

test('a wiki shows a document, whose kind its brand has to have', async () => {
  // The same node serves both brands: slides resolve on Feishu, with the query and the last slash
  // cut from the address, and are refused on Lark.
  const node = { code: 0, data: { node: { obj_type: 'slides', obj_token: 'doc' } } };
  expect(await resolveFeishuArtifact(client(node).api, 'https://acme.feishu.cn/wiki/page/?from=x')).toEqual({
    provider: 'feishu',
    kind: 'slides',
    externalId: 'feishu:slides:doc',
    url: 'https://acme.feishu.cn/wiki/page',
  });
  const { api } = client(node, { provider: 'lark' });
  await expect(resolveFeishuArtifact(api, 'https://acme.larksuite.com/wiki/page')).rejects.toThrow(
    'unsupported_document_type',
  );
});

test('the platform says where a commented document lies', async () => {
  const metas = (url?: string) => ({ code: 0, data: { metas: [{ doc_token: 'doc', doc_type: 'docx', url }] } });
  const find = (url?: string) => eventArtifact(client(metas(url)).api, 'docx', 'doc');
  expect(await find('https://acme.feishu.cn/docx/doc?x=1#y')).toMatchObject({ url: 'https://acme.feishu.cn/docx/doc' });
  await expect(find('https://acme.larksuite.com/docx/doc')).rejects.toThrow('unsupported_document_url');
  await expect(find()).rejects.toThrow('feishu_object_metadata_unavailable');
  // No call is noted, not even one for a token, because a whiteboard is returned before anything
  // is asked.
  const { api, calls } = client({});
  expect(await eventArtifact(api, 'whiteboard', 'board')).toMatchObject({ url: '' });
  expect(calls).toEqual([]);
});
