import { codeOf, isCode } from '../../app/lib/contracts/failure.js';
import type { Now, TimerHandle, Timers } from '../../app/lib/contracts/time.js';
import { timeLimit } from '../agents/agent.js';
import type { Say } from '../desktop/status-lines.js';
import type { Ledger } from '../store/ledger.js';
import type { Batch } from '../store/records.js';
import { finalCodes } from './bindings.js';
import { moduleOf, type Activity, type Delivery } from './delivery.js';

interface Dependencies {
  ledger: Ledger;
  delivery: Delivery;
  say: Say;
  timers: Timers;
  now: Now;
  wait(milliseconds: number): Promise<void>;
}

/** A review of twelve remarks is one run, not twelve. */
const quiet = 3000;
const longestGathering = 15_000;
const atOnce = 4;
const firstPause = 5000;
const longestPause = 300_000;
const afterFault = 60_000;
/** What a native runtime got may only be queued, for a long time. */
const nativePatience = 120_000;

export type Deliveries = ReturnType<typeof createDeliveries>;

/** Decides which batch may go to its conversation, and when. */
export function createDeliveries({ ledger, delivery, say, timers, now, wait }: Dependencies) {
  const active = new Map<string, Activity>();
  const retries = new Map<string, { at: number; pause: number }>();
  let timer: TimerHandle | undefined;
  let draining = false;

  /** Looks at everything that isn't over. Whoever changes something calls it. */
  function look(): void {
    if (timer) timers.clearTimeout(timer);
    timer = undefined;
    if (draining) return;
    let next: number;
    try {
      next = startWhatIsDue();
    } catch {
      next = now() + afterFault;
    }
    if (next < Infinity) timer = timers.setTimeout(look, Math.max(0, next - now()));
  }

  /** Gives the time at which something more may be due. */
  function startWhatIsDue(): number {
    const open = ledger.openBatches();
    let next = Infinity;
    for (const batch of open) {
      if (active.has(batch.id) || batch.state === 'uncertain') continue;
      const queued = batch.state === 'queued';
      const obstacle = queued && obstacleFor(batch, open);
      const due = Math.max(queued ? gatheredAt(batch) : 0, retryAt(batch));
      if (obstacle) setReason(batch, obstacle);
      else if (due > now()) next = Math.min(next, due);
      else start(batch, queued ? delivery.begin : delivery.resume);
    }
    return next;
  }

  /** A clock that was set back makes nobody wait. */
  const gatheredAt = ({ first_at, last_at }: Batch) =>
    first_at > now() ? 0 : Math.min(last_at + quiet, first_at + longestGathering);

  /** The same here. */
  function retryAt({ id }: Batch): number {
    const { at = 0, pause = 0 } = retries.get(id) ?? {};
    return at - now() > pause ? 0 : at;
  }

  /** One run at a time for an artifact and for a conversation. */
  function obstacleFor({ artifact, conversation }: Batch, open: readonly Batch[]): string {
    const uncertain = open.find((other) => other.state === 'uncertain' && other.artifact === artifact);
    if (uncertain) {
      const [task] = ledger.unsettled(uncertain.id);
      return task?.result?.error === 'reply_outcome_unknown' ? 'reply_outcome_unknown' : 'previous_batch_needs_review';
    }
    const inHand = open.filter(({ id, state }) => active.has(id) || state === 'starting' || state === 'running');
    const busy = inHand.some((other) => other.artifact === artifact || other.conversation === conversation);
    return busy || inHand.length >= atOnce ? 'previous_batch_in_progress' : '';
  }

  function setReason(batch: Batch, reason: string): void {
    if (batch.wait_reason === reason) return;
    ledger.wait(batch.id, reason);
    say({ module: 'delivery', status: 'waiting', task_id: ledger.tasksOf(batch.id)[0]?.id, error: reason });
  }

  function start(batch: Batch, step: (activity: Activity) => Promise<void>): void {
    const module = batch.target ? moduleOf(batch.target) : 'openclaw';
    const activity: Activity = { batch, module, handedOver: false, waitsForUser: false, calledOff: false };
    active.set(batch.id, activity);
    void step(activity)
      .then(
        () => void retries.delete(batch.id),
        (error: unknown) => putOff(batch, codeOf(error)),
      )
      .finally(() => {
        active.delete(batch.id);
        tellWhoIsBusy();
        look();
      });
  }

  /** A closed agent must not cost feedback: only what can never work ends a batch. */
  function putOff(batch: Batch, error: string): void {
    const pause = isCode(error)
      ? Math.min(longestPause, (retries.get(batch.id)?.pause ?? 0) * 2 || firstPause)
      : afterFault;
    retries.set(batch.id, { at: now() + pause, pause });
    try {
      if (!finalCodes.has(error)) return setReason(batch, isCode(error) ? error : 'invalid_local_batch_state');
      ledger.close(batch.id, { action: 'fail', error });
      say({ module: 'delivery', status: 'fail', task_id: ledger.tasksOf(batch.id)[0]?.id, error });
    } catch {
      // The disk may be full, and then nothing can be written down; the batch is as it was.
    }
  }

  /** The end of one run clears the desktop's only sign that an agent works. */
  function tellWhoIsBusy(): void {
    for (const { module, handedOver } of active.values()) {
      if (handedOver && module === 'openclaw') say({ module, status: 'executing' });
    }
  }

  return {
    look,

    /** After a long sleep nothing that was waited for has to be waited for any more. */
    wake(): void {
      retries.clear();
      look();
    },

    /** Starts nothing more, and resolves when nobody needs this process for what runs. */
    async drain(): Promise<void> {
      draining = true;
      if (timer) timers.clearTimeout(timer);
      for (const activity of active.values()) activity.calledOff = true;
      const isLate = timeLimit(nativePatience);
      const isNeeded = ({ handedOver, module, waitsForUser }: Activity) =>
        handedOver && (module === 'openclaw' || (!waitsForUser && !isLate()));
      while ([...active.values()].some(isNeeded)) await wait(100);
    },
  };
}
