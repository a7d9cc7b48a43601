import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import esbuild from 'esbuild';
import { buildRuntimePrograms } from '../../scripts/runtime-programs.mjs';
import { executable } from './executables.js';
import { temporaryFolder } from './temporary.js';

const repository = join(import.meta.dirname, '../..');
const built = new Map<string, Promise<Uint8Array>>();
let runtimePrograms: Promise<[name: string, content: Buffer][]> | undefined;

/** One of the repository's programs in one file, built once, from the sources of this moment. */
export function builtProgram(source: string): Promise<Uint8Array> {
  const known = built.get(source) ?? build(source);
  built.set(source, known);
  return known;
}

async function build(source: string): Promise<Uint8Array> {
  const { outputFiles } = await esbuild.build({
    entryPoints: [join(repository, source)],
    ...{ bundle: true, platform: 'node', format: 'esm', external: ['better-sqlite3'], write: false },
    banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
  });
  return outputFiles[0]!.contents;
}

/** Gives the file, which goes with the test. Some look for an agent by the name of its program. */
export async function placeProgram(source: string, name: string): Promise<string> {
  const file = join(temporaryFolder(), `${name}.mjs`);
  writeFileSync(file, await builtProgram(source));
  return file;
}

/** Puts the Bridge where an application looks for it. */
export async function placeBridge(applicationFolder: string): Promise<void> {
  const file = join(applicationFolder, 'dist/receiver.js');
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, await builtProgram('bridge/main.ts'));
  const command = `exec '${process.execPath}' --no-warnings --inspect-port=0 '${file}' "$@"`;
  executable(join(applicationFolder, 'bin/bridge'), command);
}

/** The same with the programs for other agents. */
export async function placeRuntimePrograms(applicationFolder: string): Promise<void> {
  for (const [name, content] of await (runtimePrograms ??= buildForRuntimes())) {
    const file = join(applicationFolder, 'dist', name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}

async function buildForRuntimes() {
  const folder = await mkdtemp(join(tmpdir(), 'tavirn-programs-'));
  try {
    await buildRuntimePrograms(esbuild, folder);
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => statSync(join(folder, name)).isFile())
      .map((name): [string, Buffer] => [name, readFileSync(join(folder, name))]);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
