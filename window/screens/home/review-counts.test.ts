import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { defineComponent } from 'vue';
import { mounted } from '../../../test/support/window/mounted.js';
import { useReviewCounts } from './review-counts.js';

test('the service is asked again after a new login, not after any other news', async () => {
  const Counts = defineComponent(() => {
    const { counts } = useReviewCounts();
    return () => `${counts.value?.active} open`;
  });
  let asked = 0;
  const { wrapper, store, scripted } = await mounted(Counts, {
    prepare(window) {
      window.store.state.capabilities.browserReviewVersion = 1;
      window.scripted.answer('browserReviews', () => ({ enabled: true, active: ++asked, total: 9 }));
    },
  });
  const timesAsked = async (news: object) => {
    const before = asked;
    scripted.update(news);
    await store.pollStatus();
    await flushPromises();
    return asked - before;
  };
  expect(wrapper.text()).toBe('2 open');
  expect(await timesAsked({ paused: true })).toBe(0);
  expect(await timesAsked({ authorizationRevision: 9 })).toBeGreaterThan(0);
});
