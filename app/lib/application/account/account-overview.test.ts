/*
 * Tests the account summary with stubs whose epoch, observed revision and currency the test can
 * change while a call is running. Reading must keep the window's language apart from the
 * account's. Refreshing must hand on values taken before the request, and must stop when the
 * account changes along the way.
 */
import { expect, test, vi } from 'vitest';
import type { ProfileView } from '../../contracts/profile.js';
import { createAccountOverview } from './account-overview.js';

function setUp(summary: unknown) {
  const state = { epoch: 1, observed: 7, current: true };
  const profile = { accountId: '1' } as ProfileView;
  const deps = {
    account: {
      profile,
      // A getter, so that raising state.epoch during a request is seen by the code under test.
      get epoch() {
        return state.epoch;
      },
      update: vi.fn(async () => {}),
    },
    loginSession: { isCurrent: () => state.current, state: { connected: true, rejected: false, revision: 3 } },
    api: vi.fn(async (_path: string): Promise<any> => summary),
    preferences: {
      displayLocale: () => 'zh-CN' as const,
      localeObservationRevision: () => state.observed,
      observeLocale: vi.fn(),
    },
    avatar: { set: vi.fn() },
  };
  return { ...deps, state, profile, overview: createAccountOverview(deps) };
}

test('the window reads its own language beside the account’s', async () => {
  const named = setUp({ locale: 'en', plan: 'pro' });
  expect(await named.overview.read()).toEqual({ locale: 'zh-CN', accountLocale: 'en', plan: 'pro' });
  expect(await setUp({}).overview.read()).toEqual({ locale: 'zh-CN', accountLocale: null });
});

test('a refresh passes on the language as it was observed before the question', async () => {
  const { overview, api, state, preferences, profile, avatar } = setUp(undefined);
  api.mockImplementation(async () => {
    // Goes from 7 to 8 while the request runs, yet observeLocale must still be given 7.
    state.observed++;
    return { locale: 'en', user: { avatarUrl: 'address' } };
  });
  await overview.refresh();
  expect(preferences.observeLocale).toHaveBeenCalledWith('en', profile, 1, 7);
  expect(avatar.set).toHaveBeenCalledWith('address', 3);
});

test('an answer for an account that is gone changes nothing', async () => {
  const { overview, api, state, preferences, avatar } = setUp({});
  // The epoch moves from 1 to 2 while the answer is made, so the query must refuse it.
  api.mockImplementation(async () => ({ epoch: state.epoch++ }));
  await expect(overview.refresh()).rejects.toThrow('account_identity_changed');
  // This time the account goes after the answer was accepted, so the check behind observeLocale
  // has to stop the avatar.
  preferences.observeLocale.mockImplementation(() => (state.current = false));
  api.mockImplementation(async () => ({}));
  await overview.refresh();
  expect(avatar.set).not.toHaveBeenCalled();
});
