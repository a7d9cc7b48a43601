import { Failure } from '../lib/contracts/failure.js';

/** What a request answers whose service isn't written yet: a code of its own, never a made-up result. */
export async function notYet(..._args: unknown[]): Promise<never> {
  throw new Failure('not_available_yet');
}

/** For hooks that have nothing to do as long as their service isn't there. */
export const nothing = (..._args: unknown[]): void => {};
export const nothingAsync = async (..._args: unknown[]): Promise<void> => {};
