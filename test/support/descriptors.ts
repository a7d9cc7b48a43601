import { execFileSync } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';

const prlimit = (...args: string[]) =>
  execFileSync('prlimit', ['--pid', String(process.pid), ...args], { encoding: 'utf8' });

/** Runs it while this process can open nothing more. Only on Linux. */
export function withoutDescriptors<Result>(run: () => Result): Result {
  const usual = prlimit('--nofile', '--output=SOFT', '--noheadings').trim();
  const held: number[] = [];
  prlimit('--nofile=500:');
  try {
    for (;;) held.push(openSync('/dev/null', 'r'));
  } catch {
    return run();
  } finally {
    held.forEach(closeSync);
    prlimit(`--nofile=${usual}:`);
  }
}
