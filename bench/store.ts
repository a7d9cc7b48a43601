/*
 * Measures what a long history of events costs in pages, saves, ingestion, lists, export and
 * start-up, and compares the work with a floor of bare SQLite and file access. The parts run one
 * after another on prepared histories and return goals, each with its own times, floor times and
 * allowed ratio. Many of them also add to one shared list of blocks, the longest stretches in
 * which nothing else could run. The bench succeeds only if the goals, the longest block and, for a
 * larger history, the memory all hold.
 */
import { execFileSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { directoryBytes } from '../app/lib/host/files.js';
import { eventsRepository } from '../app/lib/repositories/events/events-sqlite.js';
import { migrateDomains } from '../app/lib/repositories/storage/index.js';
import { startIngestion } from '../test/support/store/ingestion.js';
import { partition, sha256, writeCommit } from '../test/support/store/journal.js';
import { device, eventRecord } from '../test/support/store/records.js';
import { measureTaking } from './store/bridge.js';
import { gateEntry, lookAtJournals, rawWrites, readEverything, withStore } from './store/floors.js';
import { buildHistory, comment } from './store/history.js';
import { measureInbox } from './store/inbox.js';
import { settled } from './store/settle.js';
import { measureExport, measureList, measureProjection, measureTimeline } from './store/timelines.js';
import { measureBatches, measureClearing, measureLongComment, measureOpening, withFolder } from './store/upkeep.js';
import { judge, longestBlock, measure, timed, type Goal } from './measure.js';

const allowedBlock = 100;

/** `npm run bench -- store [--events 100000]`: what a long history costs, each time beside the bare work for it. */
export async function run(args: string[]): Promise<boolean> {
  // Without the option indexOf gives -1, so the first argument is read: none at all leads to
  // 10,000, and a plain 5000 is taken as the number. Zero and text that isn't a number also end at
  // 10,000.
  const events = Number(args[args.indexOf('--events') + 1] ?? 0) || 10_000;
  const statePath = await buildHistory(events);
  // Nobody comments more often on the work of one conversation.
  const long = await buildHistory(10_000, 1);
  const rounds = events > 20_000 ? 5 : 11;
  const blocks: number[] = [];
  const goals = [
    ...(await measurePages(statePath, events, rounds, blocks)),
    ...(await withFolder(statePath, (copy) => measureComments(copy, events, blocks))),
    ...(await measureTick(statePath, rounds, blocks)),
    await measureInbox(statePath, rounds),
    await measureOpening(statePath),
    await measureBatches(),
    await measureTaking(),
    await measureList(statePath, rounds, blocks),
    await measureProjection(long, rounds),
    ...(await measureTimeline(long, rounds, blocks)),
    await measureExport(long, blocks),
  ];
  await measureLongComment(blocks);
  // What the settings show of it.
  blocks.push(await longestBlock(() => directoryBytes(dirname(statePath))));
  goals.push(await measureClearing(statePath, blocks));
  // Last: the application leaves this to a process of its own.
  const check = await measure(
    events > 20_000 ? 1 : 3,
    () => migrateDomains(statePath),
    () => readEverything(statePath),
  );
  goals.push({ name: 'Start-up check', ...check, ratio: 2 });

  console.log(`A history of ${events} events`);
  // Judging also prints, so all goals are judged here before every looks for a missed one.
  const held = goals.map(judge);
  const longest = Math.max(...blocks);
  const free = longest <= allowedBlock;
  console.log(
    `Longest block of a pass ${longest.toFixed(0)} ms, goal ${allowedBlock} ms, ${free ? 'holds' : 'MISSED'}`,
  );
  // The memory is compared with that of 10,000 events, so a history no larger than that has
  // nothing to compare.
  const small = events <= 10_000 || (await memoryHolds(statePath));
  return free && small && held.every(Boolean);
}

/**
 * Times saves, a backlog of commits and single new comments. It writes into the store it is given,
 * which is why the caller hands it a copy.
 */
async function measureComments(statePath: string, events: number, blocks: number[]): Promise<Goal[]> {
  const run = String(Date.now());
  const raw = rawWrites(statePath);
  const save = await measure(
    60,
    (round) => eventsRepository.save(statePath, device, eventRecord(`${run} ${round}`)),
    () => raw.write(),
  );

  // Another journal of the same device: its few files leave only what the history itself costs.
  const ingest = startIngestion();
  const journal = sha256(run);
  const pass = () => ingest({ statePath, device, partition: journal });
  // The first passes settle what is already there, so that the times below contain only the new
  // commits.
  blocks.push(await longestBlock(() => settled(pass)));
  let number = events;
  const receive = () => writeCommit(statePath, ++number, comment(number, events / 10), { run }, undefined, journal);
  /** On average: every now and then a write has to clean up after the others. */
  const bareWrite = async (count: number) => {
    // One write is too uneven to serve as a floor, so the time of several is divided by their
    // number.
    const time = await timed(() => {
      for (let write = 0; write < count; write++) raw.write();
    });
    return time / count;
  };

  const backlog: Goal = { name: 'Backlog, each commit', own: [], floor: [], ratio: 4 };
  for (let round = 0; round < 5; round++) {
    const count = 200;
    for (let commit = 0; commit < count; commit++) receive();
    // The 200 commits are written before the clock starts. A pass of 400 ms over them counts as 2
    // ms for each commit, beside the average of 200 bare writes.
    blocks.push(await longestBlock(async () => backlog.own.push((await timed(pass)) / count)));
    backlog.floor.push(await bareWrite(count));
  }
  const one: Goal = { name: 'One new comment', own: [], floor: [], ratio: 30 };
  for (let round = 0; round < 25; round++) {
    const idle = await timed(pass);
    receive();
    // A pass costs something even when nothing is new. If it takes 9 ms idle and 12 ms with the
    // comment, the comment itself counts as 3 ms.
    one.own.push((await timed(pass)) - idle);
    one.floor.push(await bareWrite(5));
  }
  raw.close();
  return [{ name: 'One save', ...save, ratio: 8 }, backlog, one];
}

async function measureTick(statePath: string, rounds: number, blocks: number[]): Promise<Goal[]> {
  const ingest = startIngestion();
  const tick = () => ingest({ statePath, device, partition });
  blocks.push(await longestBlock(() => settled(tick)));
  const look = lookAtJournals(statePath);
  const bareTick = () => {
    look();
    gateEntry(statePath);
  };
  const idle = await measure(rounds, tick, bareTick);
  blocks.push(await longestBlock(tick));
  // The idle tick keeps one ingestion through all rounds; here each round creates a new one, so
  // nothing that an earlier one held in memory can help it.
  const start = await measure(rounds, () => startIngestion()({ statePath, device, partition }), bareTick);
  return [
    { name: 'Idle tick', ...idle, ratio: 4 },
    { name: 'Start with nothing new', ...start, ratio: 2 },
  ];
}

/** What a long history takes of the main process, beside a short one. */
async function memoryHolds(statePath: string): Promise<boolean> {
  const megabytes = (path: string) => {
    const script = join(import.meta.dirname, 'store/settle.ts');
    return Number(execFileSync(process.execPath, ['--import', 'tsx', script, path], { encoding: 'utf8' }));
  };
  // Each history is loaded in a Node process of its own, which prints its megabytes; the memory of
  // this bench stays out of both. 120 MB beside 90 MB is 1.33 and holds.
  const [own, short] = [megabytes(statePath), megabytes(await buildHistory(10_000))];
  const holds = own / short <= 1.5;
  console.log(`Memory ${own.toFixed()} MB, with 10000 events ${short.toFixed()} MB, ${holds ? 'holds' : 'MISSED'}`);
  return holds;
}

async function measurePages(statePath: string, events: number, rounds: number, blocks: number[]): Promise<Goal[]> {
  const page = (query = {}) => eventsRepository.page(statePath, device, { limit: 20, ...query });
  // The order value is compared with the negated time in milliseconds, so ascending order puts the
  // newest first. The 21 rows are one more than a page of 20, enough to tell whether another page
  // follows.
  const rows = `SELECT payload FROM events WHERE device = ? AND page_order_ms > ? ORDER BY page_order_ms, id LIMIT 21`;
  const count = 'SELECT count(*) FROM events WHERE device = ?';
  // A time of 1e10 seconds lies far in the future, so its negated value starts the read at the
  // newest event; that makes it the floor of the first page.
  const bare = (time: number) => {
    gateEntry(statePath);
    withStore(statePath, 'events', (db) => {
      const found = db.prepare<unknown[], { payload: string }>(rows).all(device, -time * 1000);
      found.forEach(({ payload }) => void JSON.parse(payload));
      db.prepare(count).get(device);
    });
  };
  const scan = `SELECT count(*) FROM events WHERE device = ? AND EXISTS (
    SELECT 1 FROM json_each(payload, '$.targets') WHERE json_extract(value, '$.status') = ?)`;
  // A search without a match can't stop at a full page, which makes it a hard case for blocking.
  blocks.push(await longestBlock(() => page({ q: 'nobody wrote this' })));
  // The cursor counts in seconds: 100,000 events give 1,700,010,000. The bare read gets the same
  // time, so both begin at the same depth.
  const deep = { time: 1_700_000_000 + events / 10, id: `event:v1:${'0'.repeat(64)}` };
  return [
    {
      name: 'First page',
      ratio: 1.5,
      ...(await measure(
        40,
        () => page(),
        () => bare(1e10),
      )),
    },
    {
      name: 'Deep page',
      ratio: 1.5,
      ...(await measure(
        40,
        () => page({ cursor: deep }),
        () => bare(deep.time),
      )),
    },
    {
      ...{ name: 'Filtered page', ratio: 1.5 },
      ...(await measure(
        rounds,
        // Another one each time: the total of the last search is remembered.
        (round) => page({ status: round % 2 ? 'pending' : 'running' }),
        () => withStore(statePath, 'events', (db) => db.prepare(scan).get(device, 'pending')),
      )),
    },
  ];
}
