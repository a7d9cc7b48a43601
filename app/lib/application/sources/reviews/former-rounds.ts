import { isRefusal } from '../../../contracts/failure.js';
import { closeFormerRound, formerRounds, type ReviewContext } from '../../../repositories/sources/reviews/index.js';
import { pathOf } from './review-context.js';

interface Request extends ReviewContext {
  send: (endpoint: string, data: unknown) => Promise<unknown>;
  /** The id that the service knows this computer by. */
  device: () => Promise<string>;
}

/** Ends the invitations from before this computer got its present id: feedback would reach nobody. */
export function createFormerRoundClosing() {
  /** Those that couldn't be ended, in the order of their latest failures. */
  let failed: string[] = [];

  return async function closeFormerRounds({ send, device, ...context }: Request): Promise<void> {
    // The service may be down: a failure ends the pass. It may also be about that round alone: the next pass begins
    // with the others.
    const rounds = formerRounds(context).toSorted((one, other) => failed.indexOf(one.id) - failed.indexOf(other.id));
    // Right after a sign-in the id may be a new one for a moment, until the old one is found again.
    if (rounds.length === 0 || (await device()) !== context.owner.deviceId) return;
    for (const round of rounds) {
      context.assertCurrent();
      try {
        await send(`${pathOf(round.id)}/close`, {});
      } catch (error) {
        if (!isRefusal(error)) {
          failed = [...failed.filter((id) => id !== round.id), round.id];
          throw error;
        }
      }
      closeFormerRound(round);
    }
  };
}
