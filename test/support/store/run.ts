import { spawn, type ChildProcess, type ChildProcessByStdio } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from '../temporary.js';

/** Bundles a script as a release would: minified, in one file. */
export async function bundle(script: string, folder: string): Promise<string> {
  const outfile = join(folder, 'script.mjs');
  symlinkSync(fileURLToPath(new URL('../../../node_modules', import.meta.url)), join(folder, 'node_modules'));
  await build({
    entryPoints: [fileURLToPath(new URL(script, import.meta.url))],
    outfile,
    bundle: true,
    minify: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3'],
  });
  return outfile;
}

export type StoreProcess = ChildProcessByStdio<null, Readable, null>;

export const start = (script: string, task: object): StoreProcess => startWith(script, JSON.stringify(task));

export function startWith(script: string, ...args: string[]): StoreProcess {
  const child = spawn(process.execPath, [script, ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => killed(child));
  return child;
}

/** Until then it may write into a folder that is being removed. */
async function killed(child: ChildProcess | undefined): Promise<void> {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}

/** Its last words, and whether it was killed. */
export async function ended(child: StoreProcess): Promise<{ killed: boolean; output: string }> {
  let output = '';
  child.stdout.on('data', (text) => (output += text));
  const killed = await new Promise<boolean>((done) =>
    child.once('close', (_code, signal) => done(signal === 'SIGKILL')),
  );
  return { killed, output };
}

/** Ends once a process has waited at the store's closed gate for as long as any may: whoever is quicker didn't wait. */
export async function waitAtGate(statePath: string): Promise<'waited at the gate'> {
  const building = bundle('process.ts', temporaryFolder());
  let child: ChildProcess | undefined;
  let finished = false;
  // The test may have got its answer from elsewhere long before.
  onTestFinished(async () => {
    finished = true;
    await building;
    await killed(child);
  });
  const script = await building;
  if (!finished) {
    child = spawn(process.execPath, [script, JSON.stringify({ statePath, work: 'enter' })], { stdio: 'ignore' });
    await once(child, 'close');
  }
  return 'waited at the gate';
}
