/*
 * Tests the lock with real processes, since the system ties it to a process and frees it when that
 * dies. Each process runs the same small program, which prints what happens to it as lines of JSON
 * and takes orders on its standard input. `start` launches one and `line` reads its next report,
 * so the tests can kill, halt or end a holder at a known moment.
 */
import { spawn } from 'node:child_process';
import { copyFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';

/**
 * Input containing "ending" only makes the holder answer later starts that it is ending; the next
 * input releases the lock and exits. A start that didn't get the place exits by itself.
 */
const program = `
  import { createInstanceLock } from './instance-lock.ts';
  const [, , folder, ...args] = process.argv;
  const say = (...words) => console.log(JSON.stringify(words));
  let ending = false;
  const secondInstance = (given) => (say('second', given), ending);
  // On a busy machine thirty starts take their time.
  const patience = args.includes('impatient') ? 5000 : 240_000;
  const lock = createInstanceLock({ dataFolder: () => folder, args, secondInstance, patience });
  const place = await lock.take();
  say(place);
  process.stdin.on('data', (text) => {
    if (!ending && String(text).includes('ending')) return void (ending = true);
    lock.release();
    process.exit();
  });
  if (place !== 'taken') process.exit();
`;

// Bundled once: thirty processes that each compile it would keep a small machine busy.
const built = mkdtempSync(join(tmpdir(), 'tavirn-'));
buildSync({
  stdin: { contents: program, resolveDir: import.meta.dirname },
  outfile: join(built, 'main.mjs'),
  bundle: true,
  platform: 'node',
  format: 'esm',
});
// `handOver` looks for this script beside the running module, so it must lie next to the bundle.
copyFileSync(join(import.meta.dirname, 'instance-message.mjs'), join(built, 'instance-message.mjs'));
afterAll(() => rmSync(built, { recursive: true }));

/** A real process that tries to be the one; it tells what happens to it line by line. */
function start(folder: string, ...args: string[]) {
  const child = spawn(process.execPath, [join(built, 'main.mjs'), folder, ...args], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // SIGKILL also ends a process that SIGSTOP has halted, as the last test leaves one.
  onTestFinished(() => void child.kill('SIGKILL'));
  const lines: string[] = [];
  let wake = () => {};
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    lines.push(...text.trim().split('\n'));
    wake();
  });
  const ended = new Promise((done) => child.on('close', done));
  return {
    child,
    ended,
    async line(): Promise<unknown> {
      // There is one `wake`, so only one caller may wait for a line at a time.
      while (!lines.length) await new Promise<void>((done) => (wake = done));
      return JSON.parse(lines.shift()!);
    },
  };
}

// The repeated name alone has 12 × 12 = 144 characters against the 107 bytes of an address, so the
// socket works only through the open folder.
test('of thirty starts at once over a stale socket exactly one wins and hears of the others', async () => {
  // Longer than an address of a socket may be.
  const folder = join(temporaryFolder(), 'a long name '.repeat(12), 'data');
  const killed = start(folder);
  expect(await killed.line()).toEqual(['taken']);
  killed.child.kill('SIGKILL');
  await killed.ended;
  // The killed holder couldn't remove its socket, but its lock is gone. The next winner deletes
  // the file before it listens.
  expect(readdirSync(folder)).toEqual(['instance.sock']);

  const starts = Array.from({ length: 30 }, (_, index) => start(folder, `tavirn://${index}`, 'with space'));
  const outcomes = await Promise.all(starts.map((one) => one.line()));
  const winners = starts.filter((_, index) => (outcomes[index] as string[])[0] === 'taken');
  expect(winners).toHaveLength(1);
  const [winner] = winners;
  const heard = new Set<string>();
  // A set, because a start that got no answer hands its arguments over again. Thirty starts less
  // the winner make 29.
  while (heard.size < 29) heard.add(((await winner!.line()) as [string, string[]])[1].join(' '));
  expect(heard).toEqual(
    new Set(starts.flatMap((one, index) => (one === winner ? [] : [`tavirn://${index} with space`]))),
  );

  // A proper release closes the server, which removes the socket and leaves the folder empty.
  winner!.child.stdin.write('end\n');
  await winner!.ended;
  expect(readdirSync(folder)).toEqual([]);
});

test('a start that meets a quitting instance takes its place', async () => {
  const folder = temporaryFolder();
  const first = start(folder);
  expect(await first.line()).toEqual(['taken']);
  // Nothing answers at the socket any more, yet the lock is still held.
  rmSync(join(folder, 'instance.sock'));
  // Takes the connection and closes it without an answer, so the messenger exits with 1, neither
  // taken nor ending. The holder is killed at the same moment, and the start finds the lock free
  // when it tries again.
  const deaf = createServer((socket) => {
    socket.end();
    first.child.kill('SIGKILL');
  });
  await new Promise<void>((done) => deaf.listen(join(folder, 'instance.sock'), done));
  onTestFinished(() => void deaf.close());
  expect(await start(folder).line()).toEqual(['taken']);
});

test('a later start waits for one that is ending, and one that never answers is told', async () => {
  const folder = temporaryFolder();
  const first = start(folder);
  expect(await first.line()).toEqual(['taken']);
  // From now on the holder answers 2, and the later start tries again every 300 ms until the lock
  // is free.
  first.child.stdin.write('ending');
  const second = start(folder, 'later');
  expect(await first.line()).toEqual(['second', ['later']]);
  first.child.stdin.write('end');
  expect(await second.line()).toEqual(['taken']);

  // A halted process keeps its lock and its socket but never answers, so the start gives up once
  // its 5000 ms of patience have passed.
  second.child.kill('SIGSTOP');
  expect(await start(folder, 'impatient').line()).toEqual(['unanswered']);
});
