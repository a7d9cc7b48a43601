/*
 * Pins which user ids are accepted as account ids and that numbers become text.
 */
import { expect, test } from 'vitest';
import { accountIdentity } from './account-identity.js';

test.each([
  ['user-1', 'user-1'],
  [' padded ', ' padded '],
  [1001, '1001'],
])('%j is an account id', (id, text) => {
  expect(accountIdentity({ user: { id } })).toBe(text);
});

// 2 ** 60 is whole but beyond the safe integers; 129 characters is one too many.
test.each([' ', 1.5, 2 ** 60, 'a\nb', 'x'.repeat(129), null, ['a']])('%j is none', (id) => {
  expect(() => accountIdentity({ user: { id } })).toThrow('account_identity_unavailable');
});
