/*
 * Builds a history of made-up issue comments on disk and returns the state path inside its folder.
 * The bindings are saved first; then the events are written as commits and journals, block by
 * block, with an ingestion pass after each block. A marker file written at the very end lets a
 * later call with the same two counts return at once.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { saveBindings, testBinding } from '../../test/support/store/bindings.js';
import { startIngestion } from '../../test/support/store/ingestion.js';
import { historyFile, partition, receivedTask, writeCommit, writeJournal } from '../../test/support/store/journal.js';
import { device } from '../../test/support/store/records.js';

const text = 'The plan reads well, but its third step depends on the second one. '.repeat(7);

/** What the Bridge saves of one comment. There is a conversation for every ten of them. */
export function comment(number: number, conversations: number) {
  // With 500 conversations, comments 3 and 503 share binding 3.
  return receivedTask(`task-${number}`, {
    binding: testBinding(number % conversations),
    payload: {
      created_at: 1_700_000_000 + number,
      message: JSON.stringify({ type: 'github_pr_event', event_type: 'issue_comment', body: `${number} ${text}` }),
    },
  });
}

/** A history of that many events as it comes to be: through the journals. It is kept for the next run. */
export async function buildHistory(events: number, conversations = Math.ceil(events / 10)): Promise<string> {
  const folder = join('.bench', `store-${events}-${conversations}`);
  const statePath = join(folder, 'bridge.json.state');
  const complete = join(folder, 'complete');
  // A folder without the marker holds a build that never reached its end, so it is deleted and
  // begun again.
  if (existsSync(complete)) return statePath;

  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  saveBindings(
    statePath,
    Array.from({ length: conversations }, (_, number) => testBinding(number)),
  );
  const ingest = startIngestion();
  const pass = () => ingest({ statePath, device, partition });
  await pass();
  for (let number = 0; number < events;) {
    // Both loops advance the same counter: 12,000 events are ingested in blocks that end at 5000,
    // 10,000 and 12,000.
    for (const end = Math.min(events, number + 5000); number < end; number++) {
      const task = comment(number, conversations);
      writeCommit(statePath, number, task);
      writeJournal(historyFile(statePath, task.id), task);
    }
    await pass();
    process.stderr.write(`\rBuilding the history: ${number} of ${events} events`);
  }
  process.stderr.write('\n');
  writeFileSync(complete, '');
  return statePath;
}
