import { Failure } from '../../../contracts/failure.js';
import type { Round } from '../../../contracts/sources/reviews.js';
import {
  confirmOpenRound,
  markRoundMissing,
  reviseRound,
  roundEpoch,
  roundState,
  roundStates,
} from '../../../repositories/sources/reviews/index.js';
import { pathOf, type ReviewOperationContext } from './review-context.js';

export type ServiceRound = Round & { test?: unknown };

interface Dependencies {
  /** The Bridge has something to do for the rounds. */
  wake(): void;
  /** The rounds are other than before. */
  changed(): void;
}

const serviceStates = ['draft', 'active', 'paused', 'closed'];
const { reopening, unconfirmed } = roundStates;

/** Reads a round from the service, and brings what is stored here in line with it. */
export function createRoundReading({ wake, changed }: Dependencies) {
  return async function readRound(context: ReviewOperationContext, id: string): Promise<ServiceRound> {
    // Whoever reopens the round meanwhile knows better.
    const epoch = roundEpoch(context, id);
    const isUntouched = () => roundEpoch(context, id) === epoch;
    let round: ServiceRound;
    try {
      round = (await context.send(pathOf(id))) as ServiceRound;
    } catch (error) {
      const forgotten = error instanceof Failure && error.status === 404 && error.message === 'collaboration_not_found';
      if (!forgotten) throw error;
      if (isUntouched() && markRoundMissing(context, id)) changed();
      return { id, state: 'missing' };
    }

    context.assertCurrent();
    if (round.id !== id || !serviceStates.includes(round.state)) throw new Failure('invalid_service_response');
    const stored = roundState(context, id)?.active;
    const isOpen = round.state === 'active' && !round.test;
    const settled =
      round.state === 'closed' && stored !== reopening
        ? isUntouched() && reviseRound(context, id, { closed: true })
        : isOpen && (stored === unconfirmed || stored === reopening) && confirmOpenRound(context, id, epoch);
    if (settled) {
      changed();
      wake();
    }
    return round;
  };
}

export type ReadRound = ReturnType<typeof createRoundReading>;
