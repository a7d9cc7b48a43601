import { expect, onTestFinished, test } from 'vitest';
import type { WorkContext } from '../../app/lib/data-contracts/index.js';
import { deliveringAccount } from '../../test/support/bridge/delivering-account.js';
import { readAssignment } from '../configuration.js';
import type { StatusLine } from '../desktop/status-lines.js';
import type { TaskResult } from '../store/records.js';
import { openWorkplace } from '../workplace.js';
import { createIntake } from './intake.js';
import { createDoubts, resolveTask } from './settlements.js';

type End = Omit<TaskResult, 'updated'>;

/** The Bridge's books, with a number of artifacts. */
function books() {
  const { file, statePath, bind } = deliveringAccount();
  const { db, ledger, outbox } = openWorkplace(readAssignment(file), () => {});
  onTestFinished(async () => {
    await outbox.idle();
    db.close();
  });
  const { take } = createIntake({ statePath, ledger });
  const lines: StatusLine[] = [];
  return {
    ledger,
    /** Each start of the Bridge looks anew. */
    start: () => createDoubts({ ledger, say: (line) => void lines.push(line) }),
    /** A comment on an artifact of its own, and how its delivery ended. */
    deliver(number: number, end: End, runtime = 'codex') {
      const { object, origin } = bind(number);
      const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?' });
      take([{ id: String(number), payload: { object, message, binding_id: origin.id, binding_version: 1 } }]);
      const { id } = ledger.openBatches().find(({ binding_id }) => binding_id === origin.id)!;
      ledger.begin(id, { session_id: '', agent_id: '', work_context: { runtime } as WorkContext }, () => undefined);
      ledger.close(id, end);
    },
    /** How often the user was told since the last time. */
    told: () => lines.splice(0).length,
  };
}

const broken: End = { action: 'uncertain', error: 'execution_outcome_unknown' };

test('the user hears once of all outcomes that were lost together', () => {
  const { ledger, start, deliver, told } = books();
  deliver(1, broken);
  start()();
  // That Bridge ended before it could say so.
  const look = start();
  look();
  deliver(2, broken);
  look();
  expect(told()).toBe(0);
  look();
  expect(told()).toBe(1);
  for (const next of [look, start()]) for (let looks = 0; looks < 3; looks++) next();
  expect(told()).toBe(0);

  deliver(3, broken);
  look();
  resolveTask(ledger, '3', 'ack');
  look();
  look();
  expect(told()).toBe(0);
  deliver(4, broken);
  look();
  look();
  expect(told()).toBe(1);
});

const waiting: End = { action: 'uncertain', error: 'runtime_waiting_user' };

test.each<[string, string, End, number]>([
  ['claude-code', 'was refused a permission', { ...broken, permission_tools: ['Bash'] }, 0],
  ['codex', 'waited for its user, who was told then', waiting, 0],
  ['hermes', 'waited for its user, whom nobody told', waiting, 1],
  ['codex', 'is done', { action: 'ack', error: '' }, 0],
])('%s %s: that needs so many notices', (runtime, _, end, notices) => {
  const { start, deliver, told } = books();
  deliver(1, end, runtime);
  const look = start();
  for (let looks = 0; looks < 3; looks++) look();
  expect(told()).toBe(notices);
});
