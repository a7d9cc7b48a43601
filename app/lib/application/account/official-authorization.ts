/*
 * Leads one browser sign-in from the opened page to the connected account. begin() starts a
 * listener on this computer, asks the service for an address that leads back to it and opens that
 * address; answer() later takes the browser's callback and lets complete() exchange the code for a
 * token and connect. Both work on an attempt that can be cancelled, replaced or timed out during
 * any wait, so they check after their waits whether it is still current. The outcome reaches the
 * user through error and changed, and the browser through the returned status.
 */
import type { AuthorizeBody, OfficialAuthorizationClient } from '../../clients/account/official.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { systemTimers, type Timers } from '../../contracts/time.js';
import type {
  AuthorizationListener,
  AuthorizationProof,
  CallbackRequest,
  CallbackResult,
} from '../../host/account/authorization-listener.js';
import { createAuthorizationAttempts, type AuthorizationAttempt } from './authorization-attempts.js';

interface Dependencies {
  client: OfficialAuthorizationClient;
  host: {
    locale: () => string;
    proof: () => AuthorizationProof;
    listener: () => AuthorizationListener;
    /** Names this computer on the service's page. */
    label: () => string;
    open: (address: string) => Promise<unknown>;
    /** Proofs of the routes that this computer already has at the official service. */
    deviceProofs: (challenge: string) => Promise<AuthorizeBody['deviceProofs']>;
  };
  connect: (token: string) => Promise<unknown>;
  stopReceiver: () => Promise<unknown>;
  assertAvailable: () => void;
  changed: () => void;
  log: Log;
  timers?: Timers;
}

/** Signing in once more wouldn't help with these, so the user learns what does. */
const lasting = new Set([
  'browser_unavailable',
  'device_limit_exceeded',
  'linux_secret_store_unavailable',
  'service_proxy_failed',
  'system_keychain_unavailable',
]);
/**
 * The stored error is one of the lasting codes or the general one. For example,
 * device_limit_exceeded stays as it is, while a code such as service_maintenance becomes
 * official_authorization_failed.
 */
const shownError = (failure: unknown) =>
  lasting.has(codeOf(failure)) ? codeOf(failure) : 'official_authorization_failed';

/** Signs in to the official service through the browser. */
export function createOfficialAuthorization(deps: Dependencies) {
  const { client, host, assertAvailable, changed } = deps;
  let error = '';
  // Counts cancellations so that begin() notices one that falls into its first wait, when there is
  // no new attempt yet that could be cancelled.
  let cancellations = 0;
  // Set while begin() runs, and the reason why a second start is refused.
  let start: Promise<unknown> | undefined;
  // Set from an accepted callback until the account is connected or the sign-in has failed;
  // drain() waits for it.
  let completion: Promise<unknown> | undefined;
  const attempts = createAuthorizationAttempts({
    timers: deps.timers ?? systemTimers,
    onTimeout() {
      error = 'authorization_expired';
      changed();
    },
  });

  // To be called after each wait, before the next step has an effect. Without it a cancelled
  // sign-in could still open a page or connect an account.
  function assertCurrent(attempt: AuthorizationAttempt) {
    if (!attempts.isCurrent(attempt)) throw new Failure('authorization_cancelled');
  }

  // Everything before the try block can fail without touching error. From the moment the attempt
  // exists, a failure also has to finish it, or its listener would go on waiting.
  async function begin() {
    const before = cancellations;
    await deps.stopReceiver();
    if (cancellations !== before) throw new Failure('authorization_cancelled');
    assertAvailable();

    error = '';
    const locale = host.locale();
    const proof = host.proof();
    const attempt = attempts.begin(host.listener());
    try {
      // The listener has to run before the service is asked, because the redirect address contains
      // its port. The proof stays in this closure, so a callback is only compared with the state
      // of its own attempt.
      const port = await attempt.listener.listen((request) => answer(attempt, proof, locale, request));
      assertCurrent(attempt);
      const deviceProofs = await host.deviceProofs(proof.challenge);
      assertCurrent(attempt);
      const address = await client.authorize(
        {
          challenge: proof.challenge,
          deviceProofs,
          state: proof.state,
          redirectUri: `http://127.0.0.1:${port}/tavirn/callback`,
          label: host.label(),
        },
        attempt.signal,
      );
      assertCurrent(attempt);
      await host.open(address);
    } catch (failure) {
      // A cancelled or replaced attempt fails as well, but its error would wrongly appear beside
      // the sign-in that took its place.
      if (attempts.isCurrent(attempt)) error = shownError(failure);
      attempts.finish(attempt);
      throw failure;
    }
  }

  // Decides about a request without waiting. Whatever doesn't fit gets the same expired answer and
  // leaves the attempt untouched, so the right callback can still come.
  function answer(
    attempt: AuthorizationAttempt,
    proof: AuthorizationProof,
    locale: string,
    { method, path, state, code, error: denial }: CallbackRequest,
  ): Promise<CallbackResult> | CallbackResult {
    const valid = method === 'GET' && path === '/tavirn/callback' && state === proof.state;
    if (!valid || !attempts.isCurrent(attempt) || attempt.processing) return { status: 'expired' };
    // Set before the first wait, so that of two equal callbacks the second already finds it and is
    // refused.
    attempt.processing = true;
    // Only clears the field if it still holds this very work, so an older completion can't wipe
    // out a newer one.
    const work = complete(attempt, proof.verifier, code, denial).finally(() => {
      if (completion === work) completion = undefined;
    });
    completion = work;
    return work.then((status) => ({ status, locale }));
  }

  async function complete(
    attempt: AuthorizationAttempt,
    verifier: string,
    code: string | null,
    denial: string | null,
  ): Promise<CallbackResult['status']> {
    try {
      // A denial by the user is an ordinary end and isn't logged. Any other denial, or a missing
      // code, goes the way of a failure.
      if (denial === 'access_denied') {
        error = 'official_authorization_failed';
        return 'canceled';
      }
      if (denial || !code) throw new Failure('official_authorization_failed');
      const { token } = await client.exchange({ code, verifier }, attempt.signal);
      // The exchange may have outlasted the attempt. This is the last check before the token is
      // used.
      assertCurrent(attempt);
      attempt.completing = true;
      await deps.connect(token);
      return 'logged-in';
    } catch (failure) {
      if (attempts.isCurrent(attempt)) {
        error = shownError(failure);
        // The browser and the window only learn that it failed.
        void deps.log('authorization', error, { error: codeOf(failure) });
      }
      return 'failed';
    } finally {
      // The attempt is finished before the change is reported, so whoever reads the state then
      // finds no current sign-in and the final error.
      attempts.finish(attempt);
      changed();
    }
  }

  // The count is raised even if no attempt exists, since a start may still be waiting for the
  // receiver to stop.
  function cancel(): void {
    cancellations++;
    attempts.cancel();
  }

  return {
    /** Resolves once the browser has the page, or at once while an earlier page still waits. */
    async execute(input: { action?: 'restart' } = {}): Promise<{ pending: true }> {
      assertAvailable();
      // The input is read as unknown, since its type doesn't hold for what arrives at run time.
      // null, a string or another action ends in the same failure.
      const action: unknown = (input as { action?: unknown } | null)?.action;
      if (!input || typeof input !== 'object' || (action !== undefined && action !== 'restart')) {
        throw new Failure('invalid_authorization_action');
      }
      if (start) throw new Failure('authorization_already_pending');
      const { current } = attempts;
      // A callback that was accepted can't be overtaken, not even by a restart.
      if (current?.processing || current?.completing) throw new Failure('authorization_finishing');
      if (!current || action === 'restart') {
        // Nothing is awaited between the check of start and this line, so two calls can't both
        // begin. The field is cleared on success and on failure alike.
        start = begin().finally(() => (start = undefined));
        await start;
      }
      return { pending: true };
    },

    /** Before the application ends: an accepted sign-in finishes, a waiting one is given up. */
    async drain(): Promise<void> {
      if (completion) await completion;
      else cancel();
      // A start that was cancelled rejects, and that already reaches the caller of execute(). Here
      // it only matters that it has ended.
      await start?.catch(() => {});
    },

    cancel,
    clearError(): void {
      error = '';
    },
    get starting(): boolean {
      return start !== undefined;
    },
    get error(): string {
      return error;
    },
    get current(): AuthorizationAttempt | undefined {
      return attempts.current;
    },
  };
}

export type OfficialAuthorization = ReturnType<typeof createOfficialAuthorization>;
