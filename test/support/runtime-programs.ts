import { cpSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import esbuild from 'esbuild';
import { buildRuntimePrograms } from '../../scripts/runtime-programs.mjs';

let built: Promise<string> | undefined;

async function buildOnce(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tavirn-programs-'));
  await buildRuntimePrograms(esbuild, folder);
  return folder;
}

/** Puts the programs for other agents, made from the sources of this moment, where an application looks for them. */
export async function placeRuntimePrograms(applicationFolder: string): Promise<void> {
  cpSync(await (built ??= buildOnce()), join(applicationFolder, 'dist'), { recursive: true });
}
