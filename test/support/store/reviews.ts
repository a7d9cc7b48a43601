/*
 * Gives processes that share a state path the same round, target and owner.
 */
import type { ReviewContext } from '../../../app/lib/repositories/sources/reviews/index.js';

export const round = '1'.repeat(48);
export const target = { session: 'session', agent: 'main' };

export const reviewStore = (statePath: string): ReviewContext => ({
  owner: { baseURL: 'https://service.test', spaceId: 'space', deviceId: 'd'.repeat(32) },
  statePath,
  // Never throws, so it stops no work.
  assertCurrent() {},
});
