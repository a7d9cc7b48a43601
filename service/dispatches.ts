/*
 * Queues feedback for agent conversations in `account.tasks` and moves it to its end. `offerTask`
 * adds a task as "offered", fetching leaves it so, and "received" takes it off the offers. A
 * receipt of "ack" or "fail" removes it, "uncertain" keeps it, and the user can resolve it at any
 * point. The delivery mode is separate state with its own version, which each change raises by
 * one.
 */
import type { Dispatch } from '../app/lib/contracts/bridge.js';
import type { Binding } from './artifact-bindings.js';
import { check, type Call, type Routes } from './http.js';
import type { Push } from './push.js';
import type { Account, Task } from './store.js';

/**
 * There is no cursor: of 21 offered tasks the first 20 are sent with `hasMore`, and the last one
 * moves up once others are received.
 */
const pageLength = 20;
export const deliveryOf = (account: Account) => account.delivery ?? { mode: 'local', version: 1 };

const tasksOf = ({ account, device }: Call) => (account.tasks ?? []).filter((task) => task.device === device);

/**
 * Compares the objects themselves, so `ended` must hold tasks taken from this account's list, not
 * copies.
 */
function forget(account: Account, ended: readonly Task[]) {
  account.tasks = account.tasks?.filter((task) => !ended.includes(task));
}

/** What a task has before anybody knows its conversation. */
export type TaskContent = Pick<Dispatch, 'id' | 'object' | 'message'>;

/** Feedback for the conversation that made what it is about. */
export function offerTask(account: Account, push: Push, { id, device, runtime }: Binding, item: TaskContent) {
  const task = { ...item, binding_id: id, binding_version: 1 as const };
  (account.tasks ??= []).push({ device, runtime, status: 'offered', item: task });
  // Sent after the task is stored, so a computer that fetches at once finds it. Only the binding's
  // device gets the hint.
  push.send(account, { type: 'dispatches_changed' }, device);
}

/** Feedback for agent conversations. Each task belongs to one computer, and leaves with its outcome. */
export function dispatchRoutes(): Routes {
  return {
    'GET /api/v1/dispatches'(call) {
      // Without `runtimes` the list is empty and nothing is offered.
      const runtimes = call.query.get('runtimes')?.split(',') ?? [];
      const offered = tasksOf(call).filter(({ status, runtime }) => status === 'offered' && runtimes.includes(runtime));
      return { items: offered.slice(0, pageLength).map(({ item }) => item), hasMore: offered.length > pageLength };
    },

    /** Answers those that the computer now has; the others were resolved meanwhile. */
    'POST /api/v1/dispatches/received'(call) {
      const { ids } = call.data;
      check(Array.isArray(ids), 'invalid_task_ids');
      const taken = tasksOf(call).filter(({ item }) => ids.includes(item.id));
      // Only "offered" moves on, so a repeated call gets the same ids and can't turn "uncertain"
      // back into "received".
      for (const task of taken) if (task.status === 'offered') task.status = 'received';
      return { ids: taken.map(({ item }) => item.id) };
    },

    'POST /api/v1/dispatches/receipts'(call) {
      const { items } = call.data;
      const isReceipt = (item: any) => typeof item?.id === 'string' && /^(ack|fail|uncertain)$/.test(item.action);
      check(Array.isArray(items) && items.every(isReceipt), 'invalid_receipts');
      // If an id occurs twice in one call, its last action counts.
      const outcomes = new Map((items as { id: string; action: string }[]).map(({ id, action }) => [id, action]));
      // Ids without a task are passed over, so a receipt can be sent again after its task has
      // gone.
      const reported = tasksOf(call).filter(({ item }) => outcomes.has(item.id));
      const uncertain = reported.filter(({ item }) => outcomes.get(item.id) === 'uncertain');
      for (const task of uncertain) task.status = 'uncertain';
      forget(
        call.account,
        reported.filter((task) => !uncertain.includes(task)),
      );
      return {};
    },

    /** The user says what became of a task. */
    'POST /api/v1/dispatches/:id/resolve'({ account, id, data: { action } }) {
      check(action === 'ack' || action === 'fail', 'invalid_resolution');
      // Searches the tasks of all the account's devices, so the user can resolve from any
      // computer.
      const task = account.tasks?.find(({ item }) => item.id === id);
      check(task, 'task_not_found', 404);
      forget(account, [task]);
      return {};
    },

    'GET /api/v1/delivery-mode': ({ account }) => ({ ...deliveryOf(account), inFlight: [] }),

    'POST /api/v1/delivery-mode'({ account, data: { action, version } }) {
      const { mode, version: current } = deliveryOf(account);
      if (action === 'upgrade') {
        // An account that is already "local" keeps its version, so repeating the upgrade changes
        // nothing.
        if (mode !== 'local') account.delivery = { mode: 'local', version: current + 1 };
      } else {
        check(action === 'prepare' || action === 'commit', 'invalid_delivery_mode');
        // Each step needs the mode before it and the current version: "cloud" at 4 is prepared
        // with 4 and becomes "migrating" at 5, then is committed with 5 and becomes "local" at 6.
        // A stale version gets 409.
        const due = mode === (action === 'prepare' ? 'cloud' : 'migrating') && version === current;
        check(due, 'delivery_mode_changed', 409);
        account.delivery = { mode: action === 'prepare' ? 'migrating' : 'local', version: current + 1 };
      }
      return { ...deliveryOf(account), inFlight: [] };
    },
  };
}
