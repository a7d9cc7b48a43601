/*
 * Pins the folder names that `partition` derives from an account.
 */
import { expect, test } from 'vitest';
import { partition } from './account-scope.js';

test('an account folder keeps its name', () => {
  const account = { baseURL: 'https://tavirn.example', spaceId: 'space-1' };
  // Folders on users' disks carry these names.
  expect(partition(account)).toBe('8c97c25a1bddb4cf0df8faa8152f19e84b59ff05dd2ea76568d28b4f04712ba4');
  expect(partition({ ...account, accountId: 'user-1' })).toBe(
    '5c5e1960603719f4d4c5265a14b005444af9cb6ef87db08701995e852b1af163',
  );
  // An empty account id is left out of the hashed parts, just like a missing one.
  expect(partition({ ...account, accountId: '' })).toBe(partition(account));
});
