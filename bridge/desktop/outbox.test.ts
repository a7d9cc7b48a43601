import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { onTestFinished, expect, test } from 'vitest';
import { noticesFolder } from '../../app/lib/host/events/journal-files.js';
import { eventsRepository } from '../../app/lib/repositories/events/events-sqlite.js';
import { deliveringAccount } from '../../test/support/bridge/delivering-account.js';
import { watchFlushes } from '../../test/support/flushes.js';
import { startIngestion } from '../../test/support/store/ingestion.js';
import { readAssignment } from '../configuration.js';
import { createIntake } from '../delivery/intake.js';
import { dueNotices } from '../reminders/due.js';
import { openWorkplace } from '../workplace.js';

/** The Bridge's books beside the desktop's ingestion of what they publish. */
function books() {
  const account = deliveringAccount();
  const { statePath, partition, configuration, file } = account;
  const { db, ledger, outbox } = openWorkplace(readAssignment(file), () => {});
  onTestFinished(() => void db.close());
  const ingest = startIngestion();
  const device = configuration.device_id;
  return {
    account,
    ledger,
    outbox,
    intake: createIntake({ statePath, ledger }),
    async capture() {
      await outbox.idle();
      await ingest({ statePath, device, partition });
      return eventsRepository.observations(statePath, device).map(({ event }) => event.targets[0]!.status);
    },
  };
}

test.each([true, false])('each state of a task is seen once, with looks in between: %s', async (between) => {
  const { account, ledger, intake, capture } = books();
  const { object, origin, session_id, agent_id } = account.bind(7);
  await capture();
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', comment_id: 1, body: 'Why?' });
  intake.take([{ id: 'a', payload: { object, message, binding_id: origin.id, binding_version: 1 } }]);
  const { id } = ledger.openBatches()[0]!;
  const steps = [
    () => ledger.begin(id, { session_id, agent_id }, () => undefined),
    () => ledger.observe(id),
    () => ledger.observe(id, 'runtime_waiting_user'),
    () => ledger.close(id, { action: 'uncertain', error: 'reply_outcome_unknown' }),
    () => ledger.close(id, { action: 'ack', error: '' }),
  ];
  for (const step of steps) {
    if (between) await capture();
    step();
  }
  expect(await capture()).toEqual(['pending', 'running', 'running', 'uncertain', 'done']);
});

test('what was cleared from the history before it came here arrives, and stays cleared', async () => {
  const { account, ledger, intake, capture } = books();
  const { object, origin } = account.bind(7);
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?' });
  const payload = { object, message, binding_id: origin.id, binding_version: 1, hidden: true };
  intake.take([{ id: 'a', payload }]);
  ledger.close(ledger.openBatches()[0]!.id, { action: 'ack', error: '' });
  expect(await capture()).toEqual([]);
});

test('the next start tells the desktop again what can be settled by hand', async () => {
  const { account, ledger, intake, outbox } = books();
  const { object, origin } = account.bind(7);
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?' });
  intake.take([{ id: 'a', payload: { object, message, binding_id: origin.id, binding_version: 1 } }]);
  ledger.close(ledger.openBatches()[0]!.id, { action: 'uncertain', error: 'reply_outcome_unknown' });
  await outbox.idle();
  writeFileSync(account.statePath, '');
  const next = openWorkplace(readAssignment(account.file), () => {});
  onTestFinished(() => void next.db.close());
  next.outbox.ask();
  await next.outbox.idle();
  expect(JSON.parse(readFileSync(account.statePath, 'utf8'))).toMatchObject({
    results: { a: { action: 'uncertain' } },
  });
});

test('one task that makes no sense holds back no other', async () => {
  const { account, intake, capture } = books();
  const { object, origin } = account.bind(7);
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?' });
  const ids = [{}, origin.id] as string[];
  intake.take(ids.map((binding_id, id) => ({ id: String(id), payload: { object, message, binding_id } })));
  expect(await capture()).toEqual(['pending', 'pending']);
});

test('a power cut takes nothing of what is struck from the books', async () => {
  const { account, ledger, outbox, intake } = books();
  const { object, origin } = account.bind(7);
  const notices = noticesFolder(account.statePath, account.partition);
  mkdirSync(notices, { recursive: true });
  const policy = { version: 1, enabled: true, scope: 'all', targets: [{ id: 'a'.repeat(64), enabled: true }] };
  writeFileSync(`${notices}/policy.json`, JSON.stringify(policy), { mode: 0o600 });
  const taken = await watchFlushes(account.folder);
  const message = JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: 'Why?' });
  intake.take([{ id: 'a', payload: { object, message, binding_id: origin.id, binding_version: 1 } }]);
  ledger.close(ledger.openBatches()[0]!.id, { action: 'ack', error: '' });
  await outbox.idle();
  expect(await dueNotices(notices)).toHaveLength(1);
  expect(taken()).toEqual([]);
});
