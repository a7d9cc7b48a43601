/*
 * Takes a closed round back into use with a fresh proof from this device. The receiver is checked
 * completely before the stored state is touched, so a failure there leaves the round as it was.
 * After that the epoch from beginReopen ties the confirmation or the rollback to this attempt.
 */
import { Failure } from '../../../contracts/failure.js';
import type { Round } from '../../../contracts/sources/reviews.js';
import {
  beginReopen,
  confirmOpenRound,
  rejectReopen,
  roundStates,
  type StoredRound,
} from '../../../repositories/sources/reviews/index.js';
import { pathOf, type ReviewOperationContext } from './review-context.js';
import { assertVerified, type ReviewReceiver } from './review-receiver.js';

interface Dependencies {
  receiver: ReviewReceiver;
  wake(): void;
  changed(): void;
}

/** With these the service says that it left the round as it was. */
const refusals = ['receiver_not_verified', 'collaboration_not_reopenable', 'multiple_active_collaborations'];
const isRefused = (error: unknown) =>
  error instanceof Failure && error.status === 409 && refusals.includes(error.message);

/** Opens a closed round again. Without a clear answer it stays "reopening", until the Bridge has asked. */
export function createRoundReopening({ receiver, wake, changed }: Dependencies) {
  return async function reopenRound(context: ReviewOperationContext, round: StoredRound): Promise<Round> {
    const { id, target, active: before } = round;
    try {
      const identity = await receiver.identify(context, target);
      receiver.assertReception(target);
      await receiver.assertReady(context, target);
      const proof = identity.prove(id);
      // Marked before the request goes out, so that a lost answer still leaves a trace of the
      // attempt.
      const epoch = beginReopen(context, id);
      try {
        const answer = (await context.send(`${pathOf(id)}/reopen`, { proof })) as Round;
        assertVerified(answer);
        context.assertCurrent();
        confirmOpenRound(context, id, epoch);
        changed();
        return answer;
      } catch (error) {
        // Only a clear refusal restores the earlier state. A round that was already reopening
        // keeps that state, since the outcome of the earlier attempt is still open.
        if (before !== roundStates.reopening && isRefused(error)) rejectReopen(context, id, epoch, before);
        throw error;
      }
    } finally {
      // Runs after success and failure alike, even if the receiver check failed.
      wake();
    }
  };
}
