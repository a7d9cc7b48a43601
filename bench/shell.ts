/*
 * Compares how long the application and a bare window take to paint a page, how much memory they
 * hold and how long a bridge request takes. Both run on a virtual display whose screen is a file,
 * and that file tells when a page has appeared. In a round each program starts twice, one start
 * after the other: plainly for time and memory, then under a web driver for the requests. The
 * medians over the rounds are judged at the end.
 */
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { end } from '../service/agents/processes.js';
import { driveWindow } from '../test/support/web-driver.js';
import { judgeFigure, median } from './measure.js';
import { memoryOf } from './processes.js';

/**
 * The keys join a figure to its ratio, unit and name. The judgement walks the keys of names, so a
 * figure missing there is not printed.
 */
interface Start {
  paint: number;
  memory: number;
  request: number;
}

/** How many times as much as a bare window with such a bridge the application may take. The rest is only printed. */
const ratios: Partial<Start> = { paint: 1.4 };
const units = { paint: 'ms', memory: 'MB', request: 'ms' };
const names = { paint: 'Start to painted page', memory: 'Memory of all processes', request: 'One bridge request' };

/** `npm run bench -- shell [runs] [program]`: the application beside a bare window, turn by turn. */
export async function run([runs = '5', program = 'dist/main.js']: string[]): Promise<boolean> {
  const folder = await mkdtemp(join(tmpdir(), 'tavirn-bench-'));
  // Xvfb picks a free display number and writes it to descriptor 3, the fourth entry of stdio.
  // With -fbdir it keeps the screen in a file in this folder.
  const screen = spawn(
    'Xvfb',
    ['-screen', '0', '1400x900x24', '-nolisten', 'tcp', '-displayfd', '3', '-fbdir', folder],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  );
  try {
    const lines = createInterface({ input: screen.stdio[3] as Readable });
    const display = await new Promise<string>((found) => lines.once('line', found));
    const picture = join(folder, 'Xvfb_screen0');
    const measured = { bare: [] as Start[], application: [] as Start[] };
    for (let round = 0; round < Number(runs); round++) {
      for (const [kind, file] of [
        ['bare', 'bench/shell/bare.mjs'],
        ['application', program],
      ] as const) {
        // Both starts of a round share one data folder, such as application-0; the next round gets
        // another.
        const environment = {
          ...process.env,
          DISPLAY: `:${display}`,
          GDK_BACKEND: 'x11',
          TAVIRN_DESKTOP_TEST_DATA: join(folder, `${kind}-${round}`),
        };
        measured[kind].push({
          ...(await measureStart(file, environment, picture)),
          request: await measureRequest(file, environment),
        });
      }
    }
    return judge(measured.bare, measured.application);
  } finally {
    await end(screen);
    await rm(folder, { recursive: true, force: true });
  }
}

async function measureStart(file: string, env: NodeJS.ProcessEnv, picture: string) {
  // The page of the program before may still be on the screen. Without this wait the next start
  // would count as painted at once.
  while (painted(picture)) await pause(20);
  const started = performance.now();
  const child = spawn(process.execPath, [file], { env, stdio: 'ignore' });
  try {
    while (!painted(picture)) {
      if (child.exitCode !== null || performance.now() - started > 60_000) throw new Error(`${file} showed no page.`);
      await pause(5);
    }
    const paint = performance.now() - started;
    // What the start itself needed goes back to the system.
    await pause(2000);
    return { paint, memory: memoryOf(child.pid!) };
  } finally {
    await end(child, () => child.kill('SIGKILL'));
  }
}

/** Text has many shades; an empty window and the bare screen have a few. The file is what the display shows. */
function painted(picture: string): boolean {
  const bytes = readFileSync(picture);
  const header = (field: number) => bytes.readUInt32BE(field * 4);
  const shades = new Set<number>();
  // The file is an X window dump: field 0 is the header's length, field 19 the number of colour
  // entries, 12 bytes each. With 160 and 256 the pixels begin at 160 + 3072 = 3232. One pixel in
  // three is read, until the twelfth shade.
  for (let at = header(0) + header(19) * 12; at + 4 <= bytes.length && shades.size < 12; at += 4 * 3) {
    shades.add(bytes.readUInt32LE(at));
  }
  return shades.size >= 12;
}

async function measureRequest(file: string, environment: NodeJS.ProcessEnv): Promise<number> {
  const window = await driveWindow([process.execPath, file], environment);
  try {
    // Each of the 40 times is the average of 25 requests sent one after another, and index 20 of
    // the sorted times is their median.
    return (await window.run(`
      while ((await tavirn.startupStatus()).trim() !== 'ready') await new Promise((next) => setTimeout(next, 50));
      // The bridge alone: drawing an animation takes time of its own.
      document.body.style.display = 'none';
      const times = [];
      for (let round = 0; round < 40; round++) {
        const start = performance.now();
        for (let request = 0; request < 25; request++) await tavirn.startupStatus();
        times.push((performance.now() - start) / 25);
      }
      return times.sort((a, b) => a - b)[20];`)) as number;
  } finally {
    await window.stop();
  }
}

function judge(bare: Start[], application: Start[]): boolean {
  const results = (Object.keys(names) as (keyof Start)[]).map((figure) => {
    // With a bare median of 500 ms, painting may take 500 * 1.4 = 700 ms. Memory and request have
    // no ratio, so they hold whatever they are.
    const [floor, value] = [bare, application].map((starts) => median(starts.map((each) => each[figure])));
    return judgeFigure({ name: names[figure], value: value!, floor, ratio: ratios[figure], unit: units[figure] });
  });
  return results.every(Boolean);
}
