import { Failure } from '../../app/lib/contracts/failure.js';
import { readHidden } from '../../app/lib/host/events/history-view.js';
import { historyName } from '../../app/lib/host/events/journal-files.js';
import type { Assignment } from '../configuration.js';
import type { Say } from '../desktop/status-lines.js';
import type { Ledger } from '../store/ledger.js';
import type { Batch, Task } from '../store/records.js';
import { announcesPermissions } from './activity.js';
import { readReceipt } from './replies.js';

/** The user says what became of a task that nobody else could tell. It settles all that went with it. */
export function resolveTask(ledger: Ledger, task: string, action: string): void {
  const batch = ledger.uncertainBatchOf(task);
  if (!batch || (action !== 'ack' && action !== 'fail')) {
    throw new Failure('no_uncertain_task_or_invalid_resolution');
  }
  ledger.close(batch, { action, error: action === 'ack' ? '' : 'delivery_confirmed_not_delivered' });
}

/** Nothing that still waits for its turn goes to a deleted binding. What an agent already has is left to it. */
export function callOffBinding(ledger: Ledger, binding: string): void {
  for (const { id, state, binding_id } of ledger.openBatches()) {
    if (state === 'queued' && binding_id === binding) {
      ledger.close(id, { action: 'fail', error: 'relationship_deleted' });
    }
  }
}

/** Frees artifacts: when the agent has closed its receipt after all, or when the user can no longer see the tasks. */
export async function reconsider(ledger: Ledger, { statePath, partition }: Assignment): Promise<void> {
  const uncertain = ledger.openBatches().filter(({ state }) => state === 'uncertain');
  if (uncertain.length === 0) return;
  const hidden = await readHidden(statePath).catch(() => new Set());
  const isHidden = ({ id, payload }: Task) => payload.hidden === true || hidden.has(`${partition}/${historyName(id)}`);
  for (const { id } of uncertain) {
    if (readReceipt(statePath, id)?.complete) ledger.close(id, { action: 'ack', error: '' });
    else if (ledger.unsettled(id).every(isHidden)) ledger.forget(id);
  }
}

const isAboutPermission = ({ result }: Task) =>
  result?.permission_tools !== undefined || result?.error === 'runtime_waiting_user';

/**
 * Has the desktop tell the user, once, that outcomes wait for them. What broke off together is found one by one, so a
 * look that finds more leaves it to the next.
 */
export function createDoubts({ ledger, say }: { ledger: Ledger; say: Say }): () => void {
  /** The desktop has told the user already, when the agent asked for a permission. */
  const isTold = ({ id, target }: Batch) =>
    Boolean(target && announcesPermissions(target)) && ledger.unsettled(id).some(isAboutPermission);

  let found = 0;
  return () => {
    const untold = ledger.openBatches().filter(({ state, wait_reason }) => state === 'uncertain' && !wait_reason);
    const hasMore = untold.length > found;
    found = untold.length;
    if (hasMore || found === 0) return;
    const isNews = !untold.every(isTold);
    ledger.told(untold.map(({ id }) => id));
    found = 0;
    if (isNews) say({ module: 'delivery', status: 'unconfirmed' });
  };
}
