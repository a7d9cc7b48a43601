import { expect, test } from 'vitest';
import { createPlatformAddresses } from './platform-addresses.js';

const played = 'http://127.0.0.1:5000/platforms';

test.each([
  ['https://open.feishu.cn/open-apis/bot/v3/info?a=1', `${played}/open.feishu.cn/open-apis/bot/v3/info?a=1`],
  ['https://github.com/ann/garden/pull/7#top', `${played}/github.com/ann/garden/pull/7#top`],
  ['https://notgithub.com/', 'https://notgithub.com/'],
  ['https://github.com:8443/', 'https://github.com:8443/'],
  ['http://github.com/', 'http://github.com/'],
  ['mailto:ann@github.com', 'mailto:ann@github.com'],
])('%s lies at %s', (address, expected) => {
  expect(createPlatformAddresses(played, fetch).platformAddress(address)).toBe(expected);
  expect(createPlatformAddresses('', fetch).platformAddress(address)).toBe(address);
});
