import { readFileSync } from 'node:fs';

export interface Goal {
  name: string;
  /** Milliseconds, one for each round. */
  own: number[];
  /** What the same work can't do without, measured in the same run. */
  floor: number[];
  /** How many times the floor is allowed. */
  ratio: number;
}

const sorted = (values: readonly number[]) => [...values].sort((a, b) => a - b);
export const median = (values: readonly number[]) => sorted(values)[Math.floor(values.length / 2)]!;
const high = (values: readonly number[]) => sorted(values)[Math.ceil(values.length * 0.95) - 1]!;
const short = (value: number) => value.toFixed(value < 10 ? 2 : 1);
const ms = (value: number) => `${value.toFixed(value < 100 ? 2 : 0)} ms`;

export function judge({ name, own, floor, ratio }: Goal): boolean {
  const reached = median(own) / median(floor);
  const figures = [
    name.padEnd(30),
    ms(median(own)).padStart(10),
    `p95 ${ms(high(own))}`.padEnd(16),
    `floor ${ms(median(floor))}`.padEnd(18),
    `ratio ${reached.toFixed(2)}`.padEnd(13),
    `goal ${ratio.toFixed(1)}`.padEnd(10),
    reached <= ratio ? 'holds' : 'MISSED',
  ];
  console.log(figures.join(' '));
  return reached <= ratio;
}

/** A single figure. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
  /** What a bare window takes at the same time, and how many times that is allowed. */
  floor?: number;
  ratio?: number;
  /** The most that is allowed, where that doesn't depend on the computer. Without a limit the figure is only printed. */
  goal?: number;
}

export function judgeFigure({ name, value, unit, floor, ratio, goal }: Figure): boolean {
  const most = floor && ratio ? floor * ratio : goal;
  const holds = most === undefined || value <= most;
  const figures = [
    name.padEnd(30),
    `${short(value)} ${unit}`.padEnd(20),
    ...(floor ? [`floor ${short(floor)}`.padEnd(14), `ratio ${(value / floor).toFixed(2)}`.padEnd(13)] : []),
    ...(most === undefined ? [] : [`goal ${ratio?.toFixed(2) ?? goal}`.padEnd(10), holds ? 'holds' : 'MISSED']),
  ];
  console.log(figures.join(' ').trimEnd());
  return holds;
}

/** Runs the work that many times, each time beside its floor, so that both see the same machine. */
export async function measure(
  rounds: number,
  own: (round: number) => unknown,
  floor: (round: number) => unknown,
): Promise<Pick<Goal, 'own' | 'floor'>> {
  const times = { own: [] as number[], floor: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    times.floor.push(await timed(() => floor(round)));
    times.own.push(await timed(() => own(round)));
  }
  return times;
}

export async function timed(work: () => unknown): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/** The longest time for which the work let nothing else happen, without what other processes took of it. */
export async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let running = true;
  let last = performance.now();
  let waited = waitedForProcessor();
  const look = () => {
    const [now, waiting] = [performance.now(), waitedForProcessor()];
    longest = Math.max(longest, now - last - (waiting - waited));
    [last, waited] = [now, waiting];
    if (running) setImmediate(look);
  };
  look();
  await work();
  // The last slice shows only to a look after it.
  for (let turn = 0; turn < 2; turn++) await new Promise((next) => setImmediate(next));
  running = false;
  look();
  return longest;
}

/** Milliseconds that this thread was ready and had to wait. Only Linux tells. */
function waitedForProcessor(): number {
  if (process.platform !== 'linux') return 0;
  return Number(readFileSync(`/proc/self/task/${process.pid}/schedstat`, 'utf8').split(' ')[1]) / 1e6;
}
