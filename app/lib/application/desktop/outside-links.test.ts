import { expect, test } from 'vitest';
import type { ProfileView } from '../../contracts/profile.js';
import { product } from '../../domain/product.js';
import { createOutsideLinks } from './outside-links.js';

function setUp({ packaged = false } = {}) {
  const opened: string[] = [];
  const { openURL } = createOutsideLinks({
    shell: { app: { packaged }, openAddress: async (address) => void opened.push(address) },
    account: { profile: { baseURL: 'https://service.example' } as ProfileView },
    underEnabledGitlab: (address) => address.startsWith('http://git.example/'),
    developmentService: 'http://127.0.0.1:7000',
    developmentHelpOrigin: 'http://localhost:4000',
    displayLocale: () => 'zh-CN',
  });
  return { opened, openURL };
}

test.each([
  ['https://anywhere.example/a?b=1#c', 'https://anywhere.example/a?b=1#c'],
  ['http://127.0.0.1:7000/connect?a=1', 'http://127.0.0.1:7000/connect?a=1'],
  ['http://git.example/team/project', 'http://git.example/team/project'],
  ['http://localhost:4000/docs/quickstart', 'http://localhost:4000/docs/quickstart'],
  [product.supportURL, product.supportURL],
  [`${product.officialURL}/pricing`, `${product.officialURL}/zh/pricing`],
  [
    'https://service.example/api/v1/connections/github/begin?a=1',
    'https://service.example/api/v1/connections/github/begin?a=1&lang=zh-CN',
  ],
  [
    'https://service.example/api/v1/connections/linear/begin',
    'https://service.example/api/v1/connections/linear/begin',
  ],
  ['https://other.example/api/v1/connections/github/begin', 'https://other.example/api/v1/connections/github/begin'],
])('%j opens as %j', async (address, expected) => {
  const { opened, openURL } = setUp();
  await openURL(address);
  expect(opened).toEqual([expected]);
});

test('everything else stays closed', async () => {
  const { opened, openURL } = setUp();
  for (const address of [
    'https://me@anywhere.example/',
    'http://me:secret@git.example/team',
    'http://anywhere.example/',
    'http://localhost:4000/docs',
    'mailto:someone@else.example',
    'file:///etc/passwd',
    'javascript:alert(1)',
    'no address',
    undefined,
  ]) {
    await expect(openURL(address), address).rejects.toThrow('invalid_external_url');
  }
  await expect(setUp({ packaged: true }).openURL('http://localhost:4000/docs/quickstart')).rejects.toThrow(
    'invalid_external_url',
  );
  expect(opened).toEqual([]);
});
