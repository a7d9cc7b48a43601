import type { AccountContext } from '../../contracts/account.js';
import type { Now, TimerHandle, Timers } from '../../contracts/time.js';

/** Checks and test messages live this long, and no more of each are kept. */
export const connectionCheckLifetime = 10 * 60_000;
export const connectionCheckLimit = 32;

/** The account for which something was begun. */
export type Owner = Pick<AccountContext<unknown>, 'scope' | 'epoch' | 'revision'>;

export const ownerOf = ({ scope, epoch, revision }: Owner): Owner => ({ scope, epoch, revision });

export const belongsTo = (record: Owner, context: Owner): boolean =>
  record.scope === context.scope && record.epoch === context.epoch && record.revision === context.revision;

interface Dependencies {
  records: Map<string, { expiresAt: number }>;
  now: Now;
  timers: Timers;
}

/** Removes records when their time is over. */
export function createCheckExpiry({ records, now, timers }: Dependencies) {
  let timer: TimerHandle | undefined;

  function stop() {
    if (timer) timers.clearTimeout(timer);
    timer = undefined;
  }

  function schedule() {
    stop();
    for (const [id, { expiresAt }] of records) if (expiresAt <= now()) records.delete(id);
    if (records.size === 0) return;
    const next = Math.min(...[...records.values()].map(({ expiresAt }) => expiresAt));
    timer = timers.setTimeout(schedule, next - now());
    timer.unref?.();
  }

  return {
    schedule,
    clear() {
      stop();
      records.clear();
    },
  };
}
