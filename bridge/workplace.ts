import { systemTimers } from '../app/lib/contracts/time.js';
import { signalDatabaseFile } from '../app/lib/repositories/reception/signal-inbox.js';
import type { Assignment } from './configuration.js';
import { createOutbox } from './desktop/outbox.js';
import type { Say } from './desktop/status-lines.js';
import { settleSignals } from './roads/inbox.js';
import { createLedger } from './store/ledger.js';
import { openSoundStore } from './store/store.js';

export const inboxFile = ({ folder, partition }: Assignment) => signalDatabaseFile(folder, partition);

/** The books of one account on this device, and what keeps the files in step with them. */
export function openWorkplace(assignment: Assignment, say: Say, changed = () => {}) {
  const db = openSoundStore(assignment);
  const outbox = createOutbox({
    db,
    assignment,
    say,
    timers: systemTimers,
    now: Date.now,
    settleSignals: (outcomes) => settleSignals(inboxFile(assignment), outcomes),
  });
  const ledger = createLedger({
    db,
    now: Date.now,
    changed() {
      outbox.ask();
      changed();
    },
  });
  return { db, ledger, outbox };
}
