import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Manifest } from '../../../contracts/profile.js';
import { isAlive } from '../../processes.js';

/** The outcome is there as soon as `code` is. Whoever writes `pid` first is the one that calls. */
const script = `d=$1; shift; set -C; echo $$ 2>/dev/null >"$d/pid" || exit 0; set +C
"$@" <"$d/message" >"$d/out" 2>"$d/err"; echo $? >"$d/code.new"; mv "$d/code.new" "$d/code"`;

interface Run {
  command: readonly string[];
  /** Its standard input. */
  message: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
}

const folderOf = ({ root = '' }: Manifest, reference: string) => join(root, 'executions', reference);

/** Starts an agent that outlives us. Resolves when it surely runs. */
export async function startRun(
  manifest: Manifest,
  reference: string,
  { command, message, cwd, env }: Run,
  wait: (milliseconds: number) => Promise<void>,
): Promise<void> {
  const folder = folderOf(manifest, reference);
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

/** `code` and `output` once it has ended. Undefined while nothing is seen of it. */
export function lookAtRun(manifest: Manifest, reference: string) {
  const folder = folderOf(manifest, reference);
  const read = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '');
  // Read first: it may say its last word between two looks.
  const pid = read('pid').trim();
  const alive = pid !== '' && isAlive(pid, reference);
  const code = read('code').trim();
  if (code) return { alive: false, code, output: read('out') };
  return pid ? { alive } : undefined;
}

/** Its files hold what people wrote. */
export const forgetRun = (manifest: Manifest, reference: string): Promise<void> =>
  rm(folderOf(manifest, reference), { recursive: true, force: true });

/** The shell found no program that it could run. */
export const neverRan = (code: string): boolean => code === '126' || code === '127';
