/*
 * Bundles the Bridge with esbuild and writes it into an application folder, along with a shell
 * script that starts it under the running Node. `dist` must exist there already; `bin` is made if
 * needed.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';

/**
 * Holds the promise and not the bytes, so calls that overlap share one build.
 */
let program: Promise<Uint8Array> | undefined;

async function buildProgram(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../bridge/main.ts')],
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['better-sqlite3'],
    banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
    write: false,
  });
  return outputFiles[0]!.contents;
}

/** Puts the real Bridge, made from the sources of this moment, where an application looks for it. */
export async function placeBridge(applicationFolder: string): Promise<void> {
  const file = join(applicationFolder, 'dist/receiver.js');
  writeFileSync(file, await (program ??= buildProgram()));
  mkdirSync(join(applicationFolder, 'bin'), { recursive: true });
  // `exec` puts Node in the shell's place, so signals reach the Bridge itself.
  const command = `exec "${process.execPath}" --no-warnings --inspect-port=0 "${file}" "$@"`;
  writeFileSync(join(applicationFolder, 'bin/bridge'), `#!/bin/sh\n${command}\n`, { mode: 0o755 });
}
