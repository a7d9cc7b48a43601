import { expect, test } from 'vitest';
import { draftIn } from './drafts.js';

test("at one's own service a draft waits for the next login of its account, and is shown to no other", () => {
  const draft = (account: string, login: number) =>
    draftIn('here', { status: { accountScope: '', changeScope: JSON.stringify([account.repeat(64), login, 1]) } });
  draft('a', 1).keep({ text: 'Mine' });
  expect(draft('b', 2).read()).toBeUndefined();
  expect(draft('a', 3).read()).toEqual({ text: 'Mine' });
});
