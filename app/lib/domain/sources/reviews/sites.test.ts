/*
 * Checks how typed sites are parsed, how lists of them are split and cleaned, and which pages a
 * site covers. The tables set input beside the expected result, mostly for the edges: default
 * ports, trailing dots, local addresses and subdomains.
 */
import { expect, test } from 'vitest';
import { matchesSite, parseSite, siteList } from './sites.js';

test.each<[string, string, string, string]>([
  ['shop.test/sale?a=1', 'https://shop.test/sale?a=1', '', ''],
  ['HTTPS://Shop.Test.:0443/', 'https://shop.test/', 'https', '443'],
  ['localhost:3000', 'http://localhost:3000/', '', '3000'],
  ['10.0.0.5', 'http://10.0.0.5/', '', ''],
  ['[::1]:8080/a', 'http://[::1]:8080/a', '', '8080'],
])('"%s" is a site', (input, url, scheme, port) => {
  // The added spaces must be gone from input. The port is kept as typed, less its leading zero,
  // even where the address drops it as the default: 0443 gives '443'.
  expect(parseSite(` ${input} `)).toMatchObject({ input, url, scheme, port });
});

test.each(['', ' ', 'a b', '*.shop.test', 'me@shop.test', '/sale', 'shop-.test', 'shop.test:99999', 'ftp://x', 5])(
  '"%s" is none',
  (input) => expect(() => parseSite(input)).toThrow('invalid_collaboration_site'),
);

test('a list is typed with commas and lines, and keeps each site once', () => {
  // Covers the full-width comma, empty entries, and "a.test/", which repeats "a.test" because both
  // complete to the same address.
  expect(siteList('a.test，b.test,\n a.test/ ,, c.test').map(({ host }) => host)).toEqual([
    'a.test',
    'b.test',
    'c.test',
  ]);
  // 33 equal entries are one too many: the limit applies before repeats are removed.
  for (const wrong of ['', ' , ', Array(33).fill('a.test'), undefined]) {
    expect(() => siteList(wrong)).toThrow('invalid_collaboration_sites');
  }
  // Its comma belongs to the page.
  expect(siteList(['https://shop.test/compare?items=3,5'])).toHaveLength(1);
});

test.each<[string, string, boolean]>([
  ['shop.test/sale', 'http://www.shop.test:8080/other', true],
  ['shop.test', 'https://myshop.test/', false],
  ['https://shop.test', 'http://shop.test/', false],
  ['shop.test:443', 'https://shop.test/', true],
  ['shop.test:443', 'http://shop.test/', false],
  ['10.0.0.5', 'http://9.10.0.0.5/', false],
  ['localhost:3000', 'https://localhost:3000/a', true],
  ['shop.test', 'https://me@shop.test/', false],
  ['shop.test', 'javascript:alert(1)', false],
])('the site "%s" and the page "%s": %s', (site, page, expected) => {
  expect(matchesSite(page, parseSite(site))).toBe(expected);
});
