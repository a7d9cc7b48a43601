import type { Dispatch } from '../../app/lib/contracts/bridge.js';
import { isRefusal } from '../../app/lib/contracts/failure.js';
import type { Timers } from '../../app/lib/contracts/time.js';
import type { Assignment } from '../configuration.js';
import type { Incoming } from '../delivery/intake.js';
import { createErrand } from '../errand.js';
import type { Dispatches } from '../store/dispatches.js';
import type { ServiceCalls } from './service-calls.js';

interface Dependencies {
  assignment: Pick<Assignment, 'configuration'>;
  calls: Pick<ServiceCalls, 'call'>;
  dispatches: Dispatches;
  take(arrivals: readonly Incoming[]): void;
  timers: Timers;
}

const page = 20;

/** What the service dispatches to this device. Every step can be repeated, so that a lost answer costs nothing. */
export function createDispatchRoad({ assignment, calls, dispatches, take, timers }: Dependencies) {
  const { runtime_ids, poll_seconds } = assignment.configuration;

  /** The service says which of the offered tasks are now this device's; the others were settled by hand. */
  async function claim(isStopped: () => boolean): Promise<boolean> {
    const offers = dispatches.offers();
    if (isStopped() || offers.length === 0) return false;
    const ids = offers.map(({ id }) => id);
    const answer = await calls.call('start', '/api/v1/dispatches/received', { ids }, 'ids');
    const ours = new Set(answer.ids as string[]);
    take(offers.filter(({ id }) => ours.has(id)).map((payload) => ({ id: payload.id, payload, dispatched: true })));
    dispatches.withdraw(ids);
    return ours.size > 0;
  }

  async function receive(isStopped: () => boolean): Promise<void> {
    await claim(isStopped);
    const query = new URLSearchParams({ runtimes: runtime_ids.join(',') });
    for (let more = true; more && !isStopped();) {
      const { items, hasMore } = await calls.call('receive', `/api/v1/dispatches?${query}`, undefined, 'items');
      dispatches.offer((items as (Dispatch | null)[]).filter(isDispatch));
      more = (await claim(isStopped)) && hasMore === true;
    }
  }

  async function report(): Promise<void> {
    for (let size = page; ;) {
      const items = dispatches.dueReceipts(size);
      if (items.length === 0) return;
      try {
        await calls.call('receipt', '/api/v1/dispatches/receipts', { items });
      } catch (error) {
        if (!isRefusal(error)) throw error;
        // One refused receipt mustn't hold back the others. The service offers its task again if it still wants one.
        if (items.length > 1) {
          size = 1;
          continue;
        }
        process.stderr.write('dispatch_receipt_refused\n');
      }
      dispatches.reported(items);
    }
  }

  const reports = createErrand({ name: 'receipts', run: report, timers });
  const pulls = createErrand({ name: 'dispatches', run: receive, timers, longestPause: poll_seconds * 1000 });
  return { reports, pulls };
}

/** One that isn't mustn't hold back the others. */
const isDispatch = (item: Dispatch | null): item is Dispatch => /^[\w-]{1,128}$/.test(item?.id ?? '');
