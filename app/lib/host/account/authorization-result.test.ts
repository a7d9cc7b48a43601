/*
 * Tests the pages that the browser shows at the end of an authorization: their content security
 * policy, whether they close themselves, and the language picked for a locale.
 */
import { expect, test } from 'vitest';
import { authorizationLocale, authorizationResultPage, authorizationSuccessPage } from './authorization-result.js';

test('only the page’s own style and script may run', () => {
  const [first, second] = [authorizationSuccessPage(), authorizationSuccessPage()];
  const nonces = [...first.body.matchAll(/nonce="([^"]+)"/g)].map(([, nonce]) => nonce);
  const policy = first.headers['content-security-policy'];
  // Exactly two nonce attributes with one value, the same that the policy names for script and
  // style.
  expect(nonces).toEqual([nonces[0], nonces[0]]);
  expect(policy).toContain(`script-src 'nonce-${nonces[0]}'; style-src 'nonce-${nonces[0]}'`);
  // A nonce used for two pages would make their policies equal.
  expect(second.headers['content-security-policy']).not.toBe(policy);
});

test('a page closes itself unless it offers the way back', () => {
  expect(authorizationSuccessPage('en', false).body).toContain('window.close()');
  const withLink = authorizationSuccessPage('en', true).body;
  expect(withLink).not.toContain('window.close()');
  expect(withLink).toContain('href="tavirn://authorization/return"');
  expect(authorizationResultPage({ cleanURL: false }).body).not.toContain('<script');
});

// The language part has to match as a whole and in either case: zha begins with zh but is read in
// English.
test.each([
  ['zh', 'zh-CN'],
  ['ZH-Hant-TW', 'zh-CN'],
  ['zha', 'en'],
  ['fr', 'en'],
  [undefined, 'en'],
])('%s is read in %s', (locale, language) => {
  expect(authorizationLocale(locale)).toBe(language);
});
