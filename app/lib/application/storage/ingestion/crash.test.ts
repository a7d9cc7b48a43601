/*
 * Compares two state folders with the same journals: one is ingested in a single pass, the other
 * by child processes that are killed 14 times and then by a last pass that runs to its end. Both
 * must hold the same content afterwards. The commit files still in the folder tell how far a child
 * has come, because a commit is removed once it is stored.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, vi } from 'vitest';
import { chanceTest } from '../../../../../test/support/chance.js';
import { saveBindings, testBinding } from '../../../../../test/support/store/bindings.js';
import { contentOf } from '../../../../../test/support/store/ingested.js';
import { startIngestion } from '../../../../../test/support/store/ingestion.js';
import {
  historyFile,
  partition,
  receivedTask,
  sha256,
  writeCommit,
  writeEvidence,
  writeJournal,
  writeNotice,
  writeQueue,
} from '../../../../../test/support/store/journal.js';
import { device } from '../../../../../test/support/store/records.js';
import { bundle } from '../../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';

/**
 * In May 2033, so after the first pass by the real clock: tasks received later than that have
 * their commits removed, which the test counts on.
 */
const start = 2_000_000_000_000;

function fillJournals(statePath: string): void {
  const binding = testBinding(0);
  const batch = sha256('batch');
  // Fixed while the bindings are saved, so that both folders get the same times.
  vi.setSystemTime(start);
  saveBindings(statePath, [binding, testBinding(1, { status: 'disabled' })]);
  vi.useRealTimers();
  writeQueue(statePath, { [batch]: 'agent_busy' });
  writeEvidence(statePath, 'manifests', batch, { version: 1 });
  writeEvidence(statePath, 'receipts', batch, { version: 1 });
  // 120 commits for 70 tasks: commit 70 is task-0 again, with a later observed_at, so tasks 0 to
  // 49 come twice.
  for (let number = 0; number < 120; number++) {
    const id = `task-${number % 70}`;
    const task = receivedTask(id, { binding, ...(number % 9 === 0 && { batch_id: batch }), received_at: start / 1000 });
    writeCommit(
      statePath,
      number,
      { ...task, result: { action: 'observing', updated: number } },
      { observed_at: start + number },
    );
    writeJournal(historyFile(statePath, id), task, start + number);
    if (number % 10 === 0) writeNotice(statePath, `source-${id}`, 'sent');
  }
}

chanceTest('a process that is killed at any moment of a pass loses nothing and does nothing twice', async (chance) => {
  const folder = temporaryFolder();
  const script = await bundle('./ingest-process.ts', folder);
  const [calm, disturbed] = ['calm', 'disturbed'].map((name) => join(folder, name, 'bridge.json.state')) as [
    string,
    string,
  ];
  const run = (statePath: string) => startIngestion()({ statePath, device, partition });
  for (const statePath of [calm, disturbed]) {
    await run(statePath);
    fillJournals(statePath);
  }
  await run(calm);

  const commits = `${disturbed}.domain-feed/${partition}`;
  for (let goal = readdirSync(commits).length, round = 0; round < 14; round++) {
    const child = spawn(process.execPath, [script, disturbed], { stdio: ['ignore', 'ignore', 'inherit'] });
    onTestFinished(() => void child.kill('SIGKILL'));
    const closed = once(child, 'close');
    // Somewhere among the commits, and once they are done somewhere in the rest of the pass.
    goal = Math.max(0, goal - Math.ceil(chance() * 25));
    // The goal falls by up to 25 a round: from 120, a chance of 0.5 takes off 13 and leaves 107.
    while (readdirSync(commits).length > goal) await pause(1);
    // Once no commit is left the folder tells nothing more, so a longer random wait spreads the
    // kills over the rest of the pass.
    await pause(chance() * (goal > 0 ? 5 : 150));
    child.kill('SIGKILL');
    // A child that had ended by itself would give an exit code here, and the round would have
    // interrupted nothing.
    expect(await closed).toEqual([null, 'SIGKILL']);
  }
  await run(disturbed);
  expect(readdirSync(commits)).toEqual([]);
  expect(contentOf(disturbed)).toEqual(contentOf(calm));
});
