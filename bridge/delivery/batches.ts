/*
 * Turns the open batches of the ledger into work, built anew at each call. What happens to that
 * work comes back through its callbacks, which write to the ledger and tell the desktop.
 */
import type { Say } from '../desktop/status-lines.js';
import type { Ledger } from '../store/ledger.js';
import type { Batch } from '../store/records.js';
import { moduleOf } from './activity.js';
import { finalCodes } from './bindings.js';
import type { Work } from './deliveries.js';
import type { Delivery } from './delivery.js';

interface Dependencies {
  ledger: Ledger;
  delivery: Delivery;
  say: Say;
  now(): number;
}

/** A review of twelve remarks is one run, not twelve. */
const quiet = 3000;
/**
 * Caps the wait when remarks keep coming. With the first at 0 and the last at 5 s, a batch is due
 * at 8 s; with the last at 14 s it is due at 15 s, not 17.
 */
const longestGathering = 15_000;

/** Comments on artifacts, as work for their conversations. */
export function createBatches({ ledger, delivery, say, now }: Dependencies) {
  /** A clock that was set back makes nobody wait. */
  const gatheredAt = ({ first_at, last_at }: Batch) =>
    first_at > now() ? 0 : Math.min(last_at + quiet, first_at + longestGathering);

  // An empty string means that nothing stands in the way. One uncertain batch holds back the
  // queued ones on the same artifact, but not those already begun.
  function uncertaintyOf({ artifact }: Batch, open: readonly Batch[]): string {
    const uncertain = open.find((other) => other.state === 'uncertain' && other.artifact === artifact);
    if (!uncertain) return '';
    const [task] = ledger.unsettled(uncertain.id);
    return task?.result?.error === 'reply_outcome_unknown' ? 'reply_outcome_unknown' : 'previous_batch_needs_review';
  }

  const tell = ({ id }: Batch, status: string, error: string) =>
    say({ module: 'delivery', status, task_id: ledger.tasksOf(id)[0]?.id, error });

  function workOf(batch: Batch, open: readonly Batch[]): Work {
    const begun = batch.state !== 'queued';
    return {
      id: batch.id,
      module: batch.target ? moduleOf(batch.target) : 'openclaw',
      begun,
      places: [batch.artifact, batch.conversation],
      due: gatheredAt(batch),
      obstacle: begun ? '' : uncertaintyOf(batch, open),
      run: (activity) => (begun ? delivery.resume(batch, activity) : delivery.begin(batch, activity)),
      waits(reason) {
        // A reason that the batch already had when it was read isn't written or told again.
        if (batch.wait_reason === reason) return;
        ledger.wait(batch.id, reason);
        tell(batch, 'waiting', reason);
      },
      fails(error) {
        // False leaves the ledger as it was; true says that the batch is closed.
        if (!finalCodes.has(error)) return false;
        ledger.close(batch.id, { action: 'fail', error });
        tell(batch, 'fail', error);
        return true;
      },
    };
  }

  return (): Work[] => {
    const open = ledger.openBatches();
    // Uncertain batches aren't offered as work, yet `workOf` gets the full list, since it must
    // find them as obstacles.
    return open.filter(({ state }) => state !== 'uncertain').map((batch) => workOf(batch, open));
  };
}
