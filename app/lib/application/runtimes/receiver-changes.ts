/*
 * Coordinates changes of agents with a receiver that may be running. `runChange` takes a lease,
 * drains the receiver, runs the task and then resumes receiving; `reserveIntegration` holds a turn
 * for longer plugin work and interrupts others only once `pause` is called. Both note whether a
 * Bridge was running before they drain it, and start it again only for the same account. Since
 * account, pause and quitting can change during a wait, they are checked again after it.
 */
import type { AccountContext, AccountService } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { OperationCoordinator, OperationLease, OperationLifecycle } from '../../contracts/operations.js';
import type { ProfileView } from '../../contracts/profile.js';
import type { Timers } from '../../contracts/time.js';
import type { ReceivingAgents } from '../../domain/runtimes/receiving-agents.js';

/** What changes of agents need of the receiver. */
export interface ReceiverControl {
  /** The running Bridge. */
  readonly bridge: unknown;
  readonly bridgeBusy: boolean;
  /** The agents that it knows. */
  readonly routes: ReceivingAgents | null;
  readonly starting: unknown;
  readonly stopping: boolean;
  /** A start that is to be tried again. */
  readonly startupRecovery: unknown;
  readonly receivingFailure: { readonly error?: unknown } | null | undefined;
  /**
   * Read for the log after `reportError` has been called.
   */
  readonly runtimeError: string;
  readonly deviceCapabilities: Readonly<Record<string, unknown>> | null;
  reportError(code: string): void;
  start(manual: boolean): Promise<unknown>;
  stop(remember: boolean): Promise<unknown>;
}

export interface ReceiverChangesDependencies {
  account: Pick<AccountService, 'profile' | 'epoch'> & { session: Pick<AccountService['session'], 'isCurrent'> };
  operations: OperationCoordinator;
  lifecycle: Pick<OperationLifecycle, 'drainReceiver'>;
  receiver: ReceiverControl;
  /** Waits for the serial writers of account configuration and rules. */
  writers(): Promise<unknown>;
  quitting(): boolean;
  receiverChanged(): void;
  log: Log;
  timers: Timers;
}

export type ChangeContext = Pick<AccountContext<unknown>, 'epoch' | 'assertCurrent'>;
type ChangeAction =
  | 'add'
  | 'install'
  | 'install-connection'
  | 'remove-connection'
  | 'rename'
  | 'repair-connection'
  | 'toggle'
  | 'toggle-connection'
  | 'update'
  | 'verify-connection';

/** Plugin work that has its turn. Everybody else goes on until `pause`. */
export interface IntegrationReservation {
  /** Stops receiving and waits until nothing else runs. */
  pause(): Promise<void>;
  /** Lets everything go on, receiving included. */
  release(): void;
}

/**
 * Milliseconds between two attempts to get a turn.
 */
const pollInterval = 150;

/**
 * Changes of agents around a running receiver: it stops, finishing what agents are doing, and starts again with what it
 * should know.
 */
export function createReceiverChanges(
  deps: ReceiverChangesDependencies,
  receiving: (capabilities: ReceiverControl['deviceCapabilities']) => Promise<unknown>,
) {
  const { account, operations, lifecycle, receiver, quitting, log } = deps;

  /** Plugin work that lets agents call in doesn't count as a registration. */
  const registering = () => operations.activeRegistrations > 0 || operations.busy('openclaw-integration');
  // Covers a receiver in the middle of starting or stopping too, as its state couldn't be relied
  // on for a restart afterwards.
  const blocked = () =>
    operations.connectionBusy || registering() || Boolean(receiver.starting) || Boolean(receiver.stopping);

  // Waits by asking again, so there is no queue and waiters may get their turn in another order
  // than they came. Quitting or a changed account ends the wait with an error.
  async function whenFree<Reserved>(assertCurrent: () => void, reserve: () => Reserved): Promise<Reserved> {
    for (;;) {
      if (quitting()) throw new Failure('application_is_quitting');
      assertCurrent();
      // Reserves in the same synchronous step as the test; an await between them would let
      // somebody else take the turn.
      if (!blocked()) return reserve();
      await new Promise<void>((resolve) => deps.timers.setTimeout(resolve, pollInterval));
    }
  }

  /** After a change, whose outcome a receiver that doesn't start again leaves as it is. */
  async function resume(owner: ProfileView | null, epoch: number, byUser = true) {
    const sameAccount = () => account.epoch === epoch && account.session.isCurrent(owner);
    // A function and not a value, because the user may pause, quit or change the account during
    // the awaits below.
    const wanted = () => !quitting() && !account.profile?.paused && sameAccount();
    if (!wanted()) return;
    try {
      try {
        // A start of its own waits for an agent.
        if (byUser) await receiving(receiver.deviceCapabilities);
      } catch (error) {
        // These two codes lead to a quiet stop. Other errors go to the outer catch and are
        // reported.
        if (!['available_agent_required', 'runtime_service_upgrade_required'].includes(codeOf(error))) throw error;
        if (wanted()) await receiver.stop(true);
        return;
      }
      if (wanted()) await receiver.start(false);
    } catch {
      // A failure that belongs to an account no longer in use is dropped, so the present one
      // doesn't show it.
      if (!sameAccount()) return;
      // The receiver's own reason is preferred; the general code stands in when there is none.
      const reason = receiver.receivingFailure?.error;
      receiver.reportError(typeof reason === 'string' && reason ? reason : 'receiver_start_failed');
      void log('runtime', '接入设置切换后未能恢复接收', { error: receiver.runtimeError });
      deps.receiverChanged();
    }
  }

  async function runChange<Result>(
    context: ChangeContext,
    action: ChangeAction,
    task: () => Promise<Result> | Result,
  ): Promise<Result> {
    const assertAvailable = () => {
      if (blocked()) throw new Failure('connection_operation_in_progress');
    };
    const reserve = () => operations.acquire('configuration', { assertAvailable });
    // An update waits for its turn, while other actions fail at once with
    // `connection_operation_in_progress`.
    const lease = action === 'update' ? await whenFree(context.assertCurrent, reserve) : reserve();
    // The Bridge knows no names.
    const matters = action !== 'rename';
    // Owner and Bridge are noted before draining: afterwards the Bridge may be gone, and `resume`
    // needs the earlier owner for its comparison.
    const owner = account.profile;
    const restart = matters && Boolean(receiver.bridge);
    try {
      // Stands inside the try, so a failed drain still returns the lease and brings the receiver
      // back.
      if (matters) await lifecycle.drainReceiver(lease);
      context.assertCurrent();
      // The await matters: without it the lease would be returned while the task is still running.
      return await task();
    } finally {
      // The lease goes back before the receiver starts again, and both happen after a failed task
      // too. Following `verify-connection`, `resume` skips the `receiving` step and goes straight
      // to the start.
      lease();
      if (restart) await resume(owner, context.epoch, action !== 'verify-connection');
    }
  }

  /** Agents may bind and answer until `end` has resolved. */
  function admitAgents(lease: OperationLease) {
    let close!: () => void;
    // The executor runs at once, so `close` is set before anybody can call `end`.
    const closed = new Promise<void>((resolve) => (close = resolve));
    const admission = operations.allowTrustedCallbacks(() => closed, { exclude: lease });
    return {
      end() {
        // Resolving twice has no effect, so `pause` and `release` can both end the admission.
        close();
        return admission;
      },
    };
  }

  async function reserveIntegration(context: ChangeContext): Promise<IntegrationReservation> {
    const lease = await whenFree(context.assertCurrent, () => operations.acquire('openclaw-integration'));
    const agents = admitAgents(lease);
    let reopen: (() => void) | undefined;
    // Undefined until `pause` has got as far as looking at the Bridge, which tells `release`
    // whether there is anything to restore.
    let wasRunning: boolean | undefined;

    return {
      async pause() {
        context.assertCurrent();
        // New work is shut out first; otherwise the drains below might wait without end.
        reopen = operations.closeAdmission('openclaw-integration', { owner: lease });
        wasRunning = Boolean(receiver.bridge);
        await lifecycle.drainReceiver(lease);
        // Agents are still admitted while the receiver drains, because work being finished may
        // need their answers. Their admission ends afterwards, as the next drain would otherwise
        // wait for it.
        await agents.end();
        // Leaves out the lease held here, or it would wait for itself.
        await operations.drain({ exclude: lease });
        await deps.writers();
        // The waits above can take long, so quitting and the account are checked again before the
        // lease becomes exclusive. If this throws, the caller still has to call `release`.
        if (quitting()) throw new Failure('application_is_quitting');
        context.assertCurrent();
        lease.exclusive();
      },
      release() {
        void agents.end();
        lease();
        // Undefined when `pause` wasn't reached, as admission was then not closed.
        reopen?.();
        // Without a pause the receiver wasn't touched, so it isn't started either.
        if (wasRunning === undefined) return;
        const sameConnection = isCurrent(context);
        const paused = account.profile?.paused === true;
        void log('plugin', '插件切换后检查接收意愿', {
          was_running: wasRunning,
          same_connection: sameConnection,
          paused,
          quitting: quitting(),
        });
        if (!wasRunning || !sameConnection || paused || quitting()) return;
        // Not awaited, since `release` is synchronous. A failed start ends in the log and doesn't
        // reach the caller.
        receiver
          .start(false)
          .catch(() => void log('runtime', '插件切换后接收恢复未完成', { error: 'receiver_start_failed' }));
      },
    };
  }

  return { blocked, resume, runChange, reserveIntegration };
}

/**
 * Turns the throwing check into a yes or no, for places such as `release` that must not fail.
 * Whatever it throws counts as no.
 */
export function isCurrent(context: Pick<ChangeContext, 'assertCurrent'>): boolean {
  try {
    context.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
