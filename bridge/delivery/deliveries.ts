import { codeOf, isCode } from '../../app/lib/contracts/failure.js';
import type { Now, TimerHandle, Timers } from '../../app/lib/contracts/time.js';
import { timeLimit } from '../agents/agent.js';
import { tellFault } from '../desktop/faults.js';
import type { Activity } from './activity.js';

/** One run of an agent that isn't over. */
export interface Work {
  id: string;
  /** The agent's name in status lines. */
  module: string;
  /** An agent may have heard of it. Then it only goes on. */
  begun: boolean;
  /** A conversation, an artifact: no two runs meet at one of them. */
  places: readonly string[];
  /** Milliseconds: it doesn't begin earlier. */
  due: number;
  /** Why it can't begin, whatever else goes on. */
  obstacle?: string;
  run(activity: Activity): Promise<void>;
  waits(reason: string): void;
  /** True when that error ends it. */
  fails(error: string): boolean;
}

interface Dependencies {
  /** Each gives what it has, in the order of arrival. */
  sources: readonly (() => Work[])[];
  /** Hears at every look what isn't over, by id. */
  keep(open: readonly string[]): void;
  timers: Timers;
  now: Now;
  wait(milliseconds: number): Promise<void>;
}

const atOnce = 4;
const firstPause = 5000;
const longestPause = 300_000;
const afterFault = 60_000;
/** What a native runtime got may only be queued, for a long time. */
const nativePatience = 120_000;

export type Deliveries = ReturnType<typeof createDeliveries>;

/** Decides what may go to its conversation, and when. */
export function createDeliveries({ sources, keep, timers, now, wait }: Dependencies) {
  const active = new Map<string, { work: Work; activity: Activity }>();
  /** `next` is the pause after another failure with a code. */
  const retries = new Map<string, { at: number; pause: number; next: number }>();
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
    } catch (error) {
      tellFault('delivery', error);
      next = now() + afterFault;
    }
    if (next < Infinity) timer = timers.setTimeout(look, Math.max(0, next - now()));
  }

  /** Gives the time at which something more may be due. */
  function startWhatIsDue(): number {
    const open = sources.flatMap((source) => source());
    keep(open.map(({ id }) => id));
    let next = Infinity;
    for (const work of open) {
      if (active.has(work.id)) continue;
      const obstacle = work.begun ? '' : work.obstacle || (isBusy(work, open) ? 'previous_batch_in_progress' : '');
      const due = Math.max(work.begun ? 0 : work.due, retryAt(work));
      if (obstacle) work.waits(obstacle);
      else if (due > now()) next = Math.min(next, due);
      else start(work);
    }
    return next;
  }

  /** A clock that was set back makes nobody wait. */
  function retryAt({ id }: Work): number {
    const { at = 0, pause = 0 } = retries.get(id) ?? {};
    return at - now() > pause ? 0 : at;
  }

  /** A run may go on after its source takes it for over. */
  function isBusy({ places }: Work, open: readonly Work[]): boolean {
    const resting = open.filter(({ id, begun }) => begun && !active.has(id));
    const inHand = [...[...active.values()].map(({ work }) => work), ...resting];
    return inHand.length >= atOnce || inHand.some((other) => other.places.some((place) => places.includes(place)));
  }

  function start(work: Work): void {
    const activity: Activity = { module: work.module, handedOver: false, waitsForUser: false, calledOff: false };
    active.set(work.id, { work, activity });
    void work
      .run(activity)
      .then(
        () => void retries.delete(work.id),
        (error: unknown) => putOff(work, error),
      )
      .finally(() => {
        active.delete(work.id);
        look();
      });
  }

  /** A closed agent must not cost feedback: only what can never work ends it. */
  function putOff(work: Work, failure: unknown): void {
    const { id } = work;
    const error = codeOf(failure);
    const { next = firstPause } = retries.get(id) ?? {};
    const pause = isCode(error) ? next : afterFault;
    retries.set(id, { at: now() + pause, pause, next: isCode(error) ? Math.min(longestPause, next * 2) : next });
    tellFault('delivery', failure);
    try {
      if (!work.fails(error)) work.waits(isCode(error) ? error : 'invalid_local_batch_state');
    } catch (fault) {
      // The disk may be full, and then nothing can be written down; the work is as it was.
      tellFault('delivery', fault);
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
      for (const { activity } of active.values()) activity.calledOff = true;
      const isLate = timeLimit(nativePatience);
      const isNeeded = ({ handedOver, module, waitsForUser }: Activity) =>
        handedOver && (module === 'openclaw' || (!waitsForUser && !isLate()));
      while ([...active.values()].some(({ activity }) => isNeeded(activity))) await wait(100);
    },
  };
}
