import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isAlive } from './processes.js';

/*
 * A program that outlives whoever starts it. Its folder, named after the one thing that it does, keeps its outcome for
 * the next one who asks.
 */

/** The outcome is there as soon as `code` is. Whoever writes `pid` first is the one that calls. */
const script = `d=$1; shift; set -C; echo $$ 2>/dev/null >"$d/pid" || exit 0; set +C
"$@" <"$d/message" >"$d/out" 2>"$d/err"; echo $? >"$d/code.new"; mv "$d/code.new" "$d/code"`;

interface Run {
  command: readonly string[];
  /** Its standard input. */
  message?: string;
  cwd?: string;
  env: NodeJS.ProcessEnv;
}

/** Resolves when it surely runs, or when five seconds have shown nothing of it. */
export async function startRun(
  folder: string,
  { command, message = '', cwd, env }: Run,
  wait: (milliseconds: number) => Promise<void>,
): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, 'message'), message, { mode: 0o600 });
  const child = spawn('/bin/sh', ['-c', script, 'tavirn-run', folder, ...command], {
    cwd,
    detached: true,
    stdio: 'ignore',
    env,
  });
  // Without a shell no `pid` appears.
  child.on('error', () => {}).unref();
  for (let looks = 0; looks < 100 && !existsSync(join(folder, 'pid')); looks++) await wait(50);
}

export const hasEnded = (folder: string): boolean => existsSync(join(folder, 'code'));

/**
 * `code` and `output` once it has ended. Undefined while nothing is seen of it. To ask
 * whether it lives takes some systems a process: `hasEnded` is cheaper.
 */
export function lookAtRun(folder: string) {
  const read = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '');
  // Read first: it may say its last word between two looks.
  const pid = read('pid').trim();
  const alive = pid !== '' && isAlive(pid, basename(folder));
  const code = read('code').trim();
  if (code) return { alive: false, code, output: read('out') };
  return pid ? { alive } : undefined;
}

/** Its files hold what people wrote. */
export const forgetRun = (folder: string): Promise<void> => rm(folder, { recursive: true, force: true });

/** The shell found no program that it could run. */
export const neverRan = (code: string): boolean => code === '126' || code === '127';
