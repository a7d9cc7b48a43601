import { Failure } from '../../../contracts/failure.js';
import type { Round } from '../../../contracts/sources/reviews.js';
import {
  activateRound,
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
const { closed, draft, open, reopening } = roundStates;

/** Reads a round from the service, and brings what is stored here in line with it. */
export function createRoundReading({ wake, changed }: Dependencies) {
  return async function readRound(context: ReviewOperationContext, id: string): Promise<ServiceRound> {
    // Whoever reopens the round meanwhile knows better.
    const epoch = roundEpoch(context, id);
    let round: ServiceRound;
    try {
      round = (await context.send(pathOf(id))) as ServiceRound;
    } catch (error) {
      const forgotten = error instanceof Failure && error.status === 404 && error.message === 'collaboration_not_found';
      if (!forgotten) throw error;
      if (roundEpoch(context, id) === epoch && markRoundMissing(context, id)) changed();
      return { id, state: 'missing' };
    }

    context.assertCurrent();
    if (round.id !== id || !serviceStates.includes(round.state)) throw new Failure('invalid_service_response');
    if (settle(context, round, epoch)) {
      changed();
      wake();
    }
    return round;
  };
}

/** The number of rounds that it changed. */
function settle(context: ReviewOperationContext, { id, state, test }: ServiceRound, epoch: string): number {
  const stored = roundState(context, id)?.active;
  // Mostly nothing has to be written.
  if (stored === (state === 'closed' ? closed : open)) return 0;
  if (state === 'closed' && stored !== reopening && roundEpoch(context, id) === epoch) {
    return reviseRound(context, id, { closed: true });
  }
  if (state !== 'active' || test) return 0;
  // The answer to its activation got lost.
  return stored === draft ? activateRound(context, id) : confirmOpenRound(context, id, epoch);
}

export type ReadRound = ReturnType<typeof createRoundReading>;
