/*
 * Reads a fixed page of feedback through a store in which three runs broke off, and compares the
 * outcomes with what the service told. A second reading follows after the store's file has changed
 * its permissions.
 */
import { chmodSync } from 'node:fs';
import { expect, test } from 'vitest';
import { reviewStore, round, target } from '../../../../../test/support/store/reviews.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import * as store from '../../../repositories/sources/reviews/index.js';
import { createFeedbackReads } from './feedback-reads.js';

test('feedback whose run broke off is in doubt, unless there is a newer text or nothing is known of it here', async () => {
  const context = reviewStore(`${temporaryFolder()}/bridge.json.state`);
  store.saveRound(context, { id: round, requestId: '', target, url: 'https://shop.test/', prefix: '/', title: '' });
  const remark = (feedback: string, revision = 1) => ({ round, feedback, revision });
  store.saveRemarks(
    context,
    ['broken', 'rewritten', 'received'].map((feedback) => remark(feedback)),
  );
  for (const { ref } of store.openJobs(context)) {
    store.beginJob(context, ref);
    store.endRun(context, ref, store.brokeOff);
  }
  store.saveRemarks(context, [remark('received', 2)]);

  // Only `broken` should change. `rewritten` broke off here too, but its newer text is still
  // pending at the service; `received` has revision 2 stored since its run, and `elsewhere` was
  // never stored.
  const told = { broken: 'sent', rewritten: 'pending', received: 'running', elsewhere: 'sent' };
  const items = Object.entries(told).map(([id, outcome]) => ({ id, roundId: round, outcome }));
  const owner = { ...context.owner, accountId: '' };
  const asking = { ...context, owner, scope: '', epoch: 0, revision: 0, send: async () => ({ items, total: 4 }) };
  const outcomes = async () => {
    const page = await createFeedbackReads()(asking, 'recent', {});
    return Object.fromEntries(page.items.map(({ id, outcome }) => [id, outcome]));
  };
  expect(await outcomes()).toEqual({ ...told, broken: 'uncertain' });
  // With this mode the store no longer contributes its doubts, so `broken` is back to `sent` and
  // the page still arrives.
  chmodSync(store.reviewFile(context), 0o644);
  expect(await outcomes()).toEqual(told);
});
