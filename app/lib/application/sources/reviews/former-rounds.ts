import { isRefusal } from '../../../contracts/failure.js';
import { closeFormerRound, formerRounds, type ReviewContext } from '../../../repositories/sources/reviews/index.js';
import { pathOf } from './review-context.js';

interface Request extends ReviewContext {
  send: (endpoint: string, data: unknown) => Promise<unknown>;
  /** The id that the service knows this computer by. */
  device: () => Promise<string>;
}

/** Ends the invitations from before this computer got its present id: feedback would reach nobody. */
export async function closeFormerRounds({ send, device, ...context }: Request): Promise<void> {
  const rounds = formerRounds(context);
  // Right after a sign-in the id may be a new one for a moment, until the old one is found again.
  if (rounds.length === 0 || (await device()) !== context.owner.deviceId) return;
  for (const round of rounds) {
    context.assertCurrent();
    await send(`${pathOf(round.id)}/close`, {}).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
    });
    closeFormerRound(round);
  }
}
