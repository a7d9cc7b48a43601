/*
 * Lays out a temporary application folder with the bundled Bridge in `dist` and a shell script
 * that starts it, and gives the script's path.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { executable } from './executables.js';
import { temporaryFolder } from './temporary.js';

const root = join(import.meta.dirname, '../..');
let program: Promise<Uint8Array> | undefined;

async function buildProgram(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'hurried-bridge-entry.ts')],
    ...{ bundle: true, platform: 'node', format: 'esm', external: ['better-sqlite3'], write: false },
    banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
  });
  return outputFiles[0]!.contents;
}

/** The Bridge with a clock that runs ten times as fast. DIE_AT_WRITE ends it just before that one of its writes. */
export async function hurriedBridge(): Promise<string> {
  const folder = temporaryFolder();
  // The bundle leaves out better-sqlite3, so Node.js has to find it in a `node_modules` above
  // `dist`.
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
  symlinkSync(join(root, 'package.json'), join(folder, 'package.json'));
  const file = join(folder, 'dist/receiver.js');
  mkdirSync(dirname(file));
  writeFileSync(file, await (program ??= buildProgram()));
  // `exec` puts Node.js in the shell's place under the same process number, so a signal to the
  // started process reaches the Bridge itself.
  return executable(join(folder, 'bridge'), `exec '${process.execPath}' --inspect-port=0 '${file}' "$@"`);
}
