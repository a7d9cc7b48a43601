/*
 * Bundles the OpenClaw program once for this module, writes it to a temporary file, then creates
 * an OpenClaw from it and starts it. The caller gets it only after the start has resolved.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { createOpenClaw, type Release } from '../../service/agents/openclaw/index.js';
import { temporaryFolder } from './temporary.js';

let program: Promise<Uint8Array> | undefined;

/** Built once, from the sources of this moment. */
async function buildProgram(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../service/agents/openclaw/main.ts')],
    bundle: true,
    platform: 'node',
    format: 'esm',
    write: false,
  });
  return outputFiles[0]!.contents;
}

interface Options {
  home?: string;
  service?: string;
  release?: Release;
}

/** An OpenClaw whose gateway runs as long as the test. */
export async function startOpenClaw({
  home = temporaryFolder(),
  service = 'http://127.0.0.1:9',
  release,
}: Options = {}) {
  const file = join(temporaryFolder(), 'openclaw.mjs');
  writeFileSync(file, await (program ??= buildProgram()));
  const openclaw = await createOpenClaw({ home, program: file, service, release });
  // Registered before the start, so that a gateway which fails halfway is stopped as well.
  onTestFinished(openclaw.stop);
  await openclaw.start();
  return openclaw;
}
