/*
 * Joins a served account and an open review round on one device, so that remarks made in the round
 * can reach the conversation bound to pull request 7. A test speaks with `say`, lets the agent
 * report with `answer`, and reads how things stand through `progress` and `outcomes`. Both the
 * Bridge's configuration and the review store rest on the same `statePath` and owner.
 */
import { createFeedbackReads } from '../../../app/lib/application/sources/reviews/feedback-reads.js';
import type { BridgeConfiguration } from '../../../app/lib/contracts/bridge.js';
import * as reviews from '../../../app/lib/repositories/sources/reviews/index.js';
import type { LocalService } from '../../../service/server.js';
import { knownDevice } from '../device.js';
import { openRound } from '../round.js';
import { servedAccount } from './delivering-account.js';

/** An account whose conversation "session-7" has made a pull request, and has a website up for review. */
export async function reviewedAccount(service: LocalService, changes: Partial<BridgeConfiguration> = {}) {
  const device = await knownDevice(service);
  const account = await servedAccount(service, { local_review: true, ...changes }, device);
  const { statePath, configuration } = account;
  const { url: baseURL, space_id: spaceId, device_id: deviceId } = configuration;
  // The check for being current does nothing here, so it never stops a review operation.
  const context: reviews.ReviewContext = { owner: { baseURL, spaceId, deviceId }, statePath, assertCurrent() {} };
  const { url: pull } = await account.bindAt(7);

  const round = await openRound(service, device);
  // Must name the conversation that `bindAt(7)` made, or remarks would be meant for one the agent
  // doesn't list.
  const target = { session: 'session-7', agent: 'main' };
  const place = { url: 'https://garden.example/', prefix: '/', title: 'Garden' };
  // Saved first, as activation refers to the round by its id alone.
  reviews.saveRound(context, { id: round.id, requestId: round.id, target, ...place });
  reviews.activateRound(context, round.id);

  return {
    ...account,
    context,
    round,
    pull,
    say: (text: string, more?: object) => round.remark(round.invitation, text, more),
    /** What the desktop does when the agent calls its tool. */
    answer: (ref: string, summary = 'Done') =>
      reviews.reportFromSession(context, target, {
        ...{ action: 'review_result', batch_id: ref, status: 'completed', summary },
        verified_url: 'https://garden.example/roses',
      }),
    /** By text: how far it has come, as the window shows it. */
    async progress(): Promise<Record<string, string>> {
      const { items } = await round.call('feedback');
      const states = (items as Record<string, any>[]).map(({ description, reply, ...item }) => {
        // Delivery outranks receipt: with both times set this gives `deliveredAt`, with neither
        // `waiting`. A reply's text, then the item's status, take precedence over it below.
        const state = ['deliveredAt', 'receivedAt'].find((name) => item[name]) ?? 'waiting';
        return [description, reply?.text ?? item.status ?? state];
      });
      // Keyed by the remark's text, so of two equal remarks the later one in the list stays.
      return Object.fromEntries(states) as Record<string, string>;
    },
    /** What the event list says of each. */
    async outcomes(): Promise<unknown[]> {
      // `review` is given the path without its common front: `/api/collaboration/v1/feedback`
      // becomes `feedback`.
      const send = (path: string, data: unknown) => device.review(path.replace('/api/collaboration/v1/', ''), data);
      const owner = { ...context.owner, accountId: '' };
      const asking = { ...context, owner, scope: '', epoch: 0, revision: 0, send };
      const { items } = await createFeedbackReads()(asking, 'events', {});
      return items.map(({ outcome }) => outcome);
    },
  };
}
