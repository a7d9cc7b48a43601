/*
 * Builds the runtime programs once and copies them into as many application folders as tests ask
 * for. The first placement starts the build in a temporary folder, whose files are read into
 * memory before the folder is removed; later placements write from that memory.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import esbuild from 'esbuild';
import { buildRuntimePrograms } from '../../scripts/runtime-programs.mjs';

/**
 * Holds the promise, not its result, so that overlapping calls share one build. A failed build
 * stays here too, and later calls reject with the same error.
 */
let built: Promise<[name: string, content: Buffer][]> | undefined;

async function buildOnce() {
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

/** Puts the programs for other agents, made from the sources of this moment, where an application looks for them. */
export async function placeRuntimePrograms(applicationFolder: string): Promise<void> {
  for (const [name, content] of await (built ??= buildOnce())) {
    const file = join(applicationFolder, 'dist', name);
    // Names come from a recursive listing and may contain subfolders, which must exist before the
    // write.
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}
