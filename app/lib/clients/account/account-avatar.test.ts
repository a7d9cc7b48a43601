/*
 * Tests which picture addresses are accepted, and how a picture is fetched, kept and replaced.
 * `setUp` sends the client's requests to a local server that records the paths and answers with
 * the path as the body, so `data(path)` is the expected result. Paths that begin with `/slow` are
 * held back until the test calls `answer`.
 */
import { expect, test } from 'vitest';
import { loopback } from '../../../../test/support/loopback.js';
import { avatarURL, createAccountAvatar } from './account-avatar.js';

// Subdomains are allowed for `googleusercontent.com` but not for `avatars.githubusercontent.com`,
// and the dot before the former keeps out names that merely end alike. The long address fails by
// its length, as the limit of 2048 counts the whole address.
test.each([
  ['https://avatars.githubusercontent.com/u/1?v=4', true],
  ['https://lh3.googleusercontent.com/a/b', true],
  ['https://googleusercontent.com/a', true],
  ['http://avatars.githubusercontent.com/u/1', false],
  ['https://avatars.githubusercontent.com:8443/u/1', false],
  ['https://me@avatars.githubusercontent.com/u/1', false],
  ['https://evilgoogleusercontent.com/a', false],
  ['https://www.avatars.githubusercontent.com/u/1', false],
  [`https://googleusercontent.com/${'a'.repeat(2048)}`, false],
  ['avatar', false],
  [null, false],
])('%s: %s', (address, allowed) => {
  expect(avatarURL(address)).toBe(allowed ? address : '');
});

/** The trusted hosts, played by a server on this computer. */
async function setUp() {
  const asked: string[] = [];
  const waiting: (() => void)[] = [];
  const origin = await loopback((request, response) => {
    const { url = '' } = request;
    asked.push(url);
    const type = url === '/page' ? 'text/html' : 'image/PNG; charset=x';
    // The big body is one byte over the limit of 512 * 1024 = 524,288.
    const answer = () =>
      response.writeHead(200, { 'content-type': type }).end(url === '/big' ? 'x'.repeat(524_289) : url);
    if (url.startsWith('/slow')) waiting.push(answer);
    else answer();
  });
  const avatar = createAccountAvatar({
    // Only the path is kept from the address. The options are passed on, so aborting a picture
    // also reaches the real request.
    fetcher: (url, options) => fetch(origin + new URL(url as string).pathname, options),
  });
  // `splice(0)` empties the list, so a held answer runs once.
  return { avatar, asked, answer: () => waiting.splice(0).forEach((run) => run()) };
}

const picture = (path: string) => `https://googleusercontent.com${path}`;
const data = (text: string) => `data:image/png;base64,${Buffer.from(text).toString('base64')}`;

test('a picture is fetched once, and shown only for whom it was set', async () => {
  const { avatar, asked } = await setUp();
  avatar.set(picture('/me'), 1);
  expect(await avatar.get(2)).toBe('');
  expect(asked).toEqual([]);
  // Calls made at the same time share the promise in `loading`.
  expect(await Promise.all([avatar.get(1), avatar.get(1)])).toEqual([data('/me'), data('/me')]);
  // The same address and identity leave the current picture alone, with the data it has.
  avatar.set(picture('/me'), 1);
  expect(await avatar.get(1)).toBe(data('/me'));
  expect(asked).toEqual(['/me']);
});

test('a replaced picture is never shown', async () => {
  const { avatar, answer } = await setUp();
  avatar.set(picture('/slow'), 1);
  const old = avatar.get(1);
  // This aborts the first request. `load` also gives '' for a picture that is no longer the
  // current one, so a late answer can't show.
  avatar.set(picture('/new'), 1);
  answer();
  expect(await old).toBe('');
  expect(await avatar.get(1)).toBe(data('/new'));
});

test.each(['/big', '/page'])('%s is no picture, and is tried again', async (path) => {
  const { avatar, asked } = await setUp();
  avatar.set(picture(path), 1);
  expect(await avatar.get(1)).toBe('');
  expect(await avatar.get(1)).toBe('');
  // A failure isn't kept: `loading` is cleared and `data` stays empty, so the second `get` asks
  // again.
  expect(asked).toEqual([path, path]);
});
