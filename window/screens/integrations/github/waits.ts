import type { GithubFlow } from '../../../foundation/state.js';

/** What the user may be doing on GitHub right now. */
export interface Waits extends GithubFlow {
  authorizing: boolean;
}

/** What one look has found out so far. */
export interface Look {
  /** The user came back to the window; otherwise time went by. */
  returned: boolean;
  /** Whether the authorization has ended, as far as GitHub itself knows. */
  gone?: boolean;
  /** As the service tells it now. */
  account?: { authorized: boolean; user: unknown; revoked: boolean };
}

export type Ask = 'probe' | 'read' | 'synchronize' | 'disconnect';

interface Step {
  ask?: Ask;
  waits?: Partial<Waits>;
}

/** What to ask next, and which waits have ended. A look is over once there is nothing to ask. */
export function nextStep(waits: Waits, { returned, gone, account }: Look): Step {
  if (!account) {
    if (gone !== undefined) return { ask: 'read' };
    if (waits.cancellation) return { ask: 'probe' };
    return returned && waits.scope ? { ask: 'synchronize', waits: { scope: false } } : { ask: 'read' };
  }
  const settled: Partial<Waits> = account.authorized ? { authorizing: false } : {};
  if (gone === undefined || !waits.cancellation) return { waits: settled };
  if (waits.userId && account.user !== waits.userId) return { waits: { cancellation: false } };
  if (gone && !account.authorized && (waits.wasAuthorized || account.revoked)) return { ask: 'disconnect' };
  if (!returned) return { waits: settled };
  return { waits: { ...settled, scope: false, ...(!gone && { cancellation: false }) } };
}
