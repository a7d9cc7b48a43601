/*
 * Kills child processes in the middle of storage work and checks what the next process finds. A
 * trial run counts the calls the work makes; from that come the moments at which further children
 * die, each on its own copy of a prepared store. The test then carries the work on in this process
 * and compares the result. The last test differs: it kills a writer after a random delay and
 * compares the stored events with those it reported.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect } from 'vitest';
import { chanceTest, type Chance } from '../../../../test/support/chance.js';
import { githubComment, hex } from '../../../../test/support/signals.js';
import { spoilJSON } from '../../../../test/support/store/damage.js';
import { contentOf, fillStore, writeFirstVersion } from '../../../../test/support/store/history.js';
import type { Task } from '../../../../test/support/store/process.js';
import { device, eventId } from '../../../../test/support/store/records.js';
import { bundle, ended, start } from '../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { captureGithubSignals, readSignalEvent, signalDatabaseFile } from '../reception/signal-inbox.js';
import { readJob } from './coordination.js';
import {
  domainDB,
  domainFile,
  eventIsHidden,
  finishClearings,
  meta,
  migrateDomains,
  openDomainFile,
  rows,
} from './index.js';
import { mendNeighbours } from './upgrade/neighbours.js';

let folder: string;
let script: string;
// The child's script is bundled once and shared by all the tests.
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavirn-script-'));
  script = await bundle('process.ts', folder);
});
afterAll(() => rmSync(folder, { recursive: true }));

const names = ['one', 'two', 'three'];
const newStore = () => join(temporaryFolder(), 'bridge.json.state');

function copyOf(statePath: string): string {
  const copy = newStore();
  // The whole folder is copied, because the databases lie in `data` beside the state path.
  cpSync(dirname(statePath), dirname(copy), { recursive: true });
  return copy;
}

type Moment = Pick<Task, 'dieAtCall' | 'dieAtPhase'>;

/** The named phases, moments spread over the whole work, and some at random. */
async function momentsOf(task: Task, phases: string[], chance: Chance): Promise<Moment[]> {
  // This run has no moment to die at, so it does the work to its end on the store it is given.
  const { output } = await ended(start(script, task));
  const calls = Number(/calls (\d+)/.exec(output)![1]);
  // Nine points, a tenth of the work apart: 95 calls give 10, 19, 29 and so on up to 86.
  const spread = Array.from({ length: 9 }, (_, index) => Math.ceil(((index + 1) * calls) / 10));
  const random = Array.from({ length: 5 }, () => Math.ceil(chance() * calls));
  return [
    ...phases.map((dieAtPhase) => ({ dieAtPhase })),
    ...[...spread, ...random].map((dieAtCall) => ({ dieAtCall })),
  ];
}

/**
 * Four loops share one list. Nothing is awaited between the test and the `pop`, so no moment is
 * taken twice.
 */
async function killAtEach(moments: Moment[], check: (moment: Moment) => Promise<void>): Promise<void> {
  const left = [...moments];
  const worker = async () => {
    for (let moment; (moment = left.pop());) {
      await check(moment).catch((error: unknown) => {
        // Some moments are random, so the message must name the one that failed; the error itself
        // stays as the cause.
        throw new Error(`Killed at ${JSON.stringify(moment)}`, { cause: error });
      });
    }
  };
  await Promise.all([worker(), worker(), worker(), worker()]);
}

chanceTest('a migration killed at any moment is finished from the same backups', async (chance) => {
  const original = newStore();
  writeFirstVersion(original, names);
  // The trial run migrates this copy without being killed, so its content serves as the expected
  // result below.
  const whole = copyOf(original);
  const phases = [
    'domain_committed agents',
    'domain_committed events',
    'domain_committed relations',
    'event_history_committed',
    'event_page_index_committed',
    'workspace_contract_committed events',
    'workspace_contract_committed relations',
    'native_runtime_contract_committed agents',
    'native_runtime_contract_committed events',
  ];
  const moments = await momentsOf({ statePath: whole, work: 'enter' }, phases, chance);
  const expected = contentOf(whole);
  // Guards the comparison: two stores that had both lost their events would be equal as well.
  expect(expected['events events']).toContain(eventId('three'));

  await killAtEach(moments, async (moment) => {
    const statePath = copyOf(original);
    expect((await ended(start(script, { statePath, work: 'enter', ...moment }))).killed).toBe(true);
    // Read before the migration goes on. What the killed process had recorded must still be there
    // afterwards, though more may have been added. A kill before any job was stored gives an empty
    // list and nothing to compare.
    const planned = backups(statePath);
    migrateDomains(statePath);
    expect(contentOf(statePath)).toEqual(expected);
    if (planned.length) expect(backups(statePath)).toEqual(expect.arrayContaining(planned));
  });
});

function backups(statePath: string): unknown[] {
  const control = openDomainFile(domainFile(statePath, 'coordination'));
  try {
    // The child may have died before the tables existed, and reading a job would then throw.
    const has = control.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'operations'`).get();
    const jobs = has ? ['migrate-v2', 'migrate-events-v3'].map((id) => readJob<any>(control, id)) : [];
    // A job stands for one entry: its manifest, or its digest when it has none.
    return jobs.flatMap((job) => (job ? [job.backup_manifest ?? job.digest] : []));
  } finally {
    control.close();
  }
}

chanceTest('a clearing killed at any moment happened wholly or not at all', async (chance) => {
  const original = newStore();
  fillStore(original, names);
  const phases = ['planned', 'events_cleared'];
  // The trial run clears a copy, as `original` must stay filled for the later ones.
  const moments = await momentsOf({ statePath: copyOf(original), work: 'clear' }, phases, chance);

  await killAtEach(moments, async (moment) => {
    const statePath = copyOf(original);
    const { killed } = await ended(start(script, { statePath, work: 'clear', ...moment }));
    // A faster run makes fewer calls, and may end before the last ones.
    if (moment.dieAtPhase) expect(killed).toBe(true);
    // Whoever comes meanwhile finds sound stores.
    migrateDomains(statePath);
    // Ends a clearing that had begun. If the child died before that, the history has to be still
    // complete.
    await finishClearings(statePath);
    const events = domainDB(statePath, 'events', (db) => rows(db, 'events', device));
    const entries = domainDB(statePath, 'relations', (db) => rows(db, 'timeline_entries', device));
    if (moment.dieAtPhase) expect(events).toEqual([]);
    // Nothing between 0 and 3 may be left.
    expect([0, names.length]).toContain(events.length);
    // One entry outlasts the clearing: there are 4 with the three events and 1 without them.
    expect(entries).toHaveLength(1 + events.length);
    // An event must be hidden exactly when it is gone.
    expect(eventIsHidden(statePath, device, eventId('one'))).toBe(events.length === 0);
    migrateDomains(statePath);
  });
});

chanceTest('whoever is killed while it mends a damaged inbox loses nothing of it', async (chance) => {
  const original = newStore();
  const inbox = (statePath: string) => signalDatabaseFile(dirname(statePath), 'a');
  mkdirSync(dirname(inbox(original)));
  captureGithubSignals(
    inbox(original),
    [1, 2, 3].map((id) => githubComment(id)),
  );
  // Only the second of the three signals is damaged, so the first and the third have to survive
  // the mending.
  spoilJSON(inbox(original), `{"id":"${hex(2)}"`);
  const moments = await momentsOf({ statePath: copyOf(original), work: 'mend' }, [], chance);

  await killAtEach(moments, async (moment) => {
    const statePath = copyOf(original);
    await ended(start(script, { statePath, work: 'mend', ...moment }));
    // Mends again in this process, from whatever state the child left behind.
    mendNeighbours(statePath);
    expect([1, 2, 3].filter((id) => readSignalEvent(inbox(statePath), hex(id)))).toEqual([1, 3]);
    const folder = dirname(inbox(statePath));
    const kept = readdirSync(folder).filter((name) => name.includes('.damaged-'));
    // One of the files set aside must equal the damaged inbox byte for byte, so the unreadable
    // record is still kept somewhere.
    expect(kept.some((name) => readFileSync(join(folder, name)).equals(readFileSync(inbox(original))))).toBe(true);
  });
});

chanceTest('a killed writer loses nothing that it reported as saved', async (chance) => {
  const statePath = newStore();
  migrateDomains(statePath);
  let saved = 0;
  for (let round = 0; round < 6; round++) {
    const child = start(script, { statePath, work: 'write' });
    // The countdown starts with the first output, so the kill meets a writer at work and not one
    // that is still loading.
    child.stdout.once('data', () => setTimeout(() => child.kill('SIGKILL'), chance() * 40));
    const { output } = await ended(child);
    // Splitting gives one piece more than there are matches: two reports make three pieces, and so
    // 2.
    saved += output.split('saved').length - 1;
    const [events, revision] = domainDB(statePath, 'events', (db) => [
      rows(db, 'events', device).length,
      meta(db, device).revision,
    ]);
    // An event and its revision must be committed together; a kill between two commits would make
    // these numbers differ.
    expect(revision).toBe(events);
    // There may be more events than reports, since a child can die after the commit and before its
    // output.
    expect(events).toBeGreaterThanOrEqual(saved);
    // Events that were stored but not reported count from here on, so the next round may not lose
    // them either.
    saved = events;
  }
  migrateDomains(statePath);
});
