/*
 * Bundles the follower program, places it in a temporary folder and creates a Hermes that uses it.
 * The bundle is shared by all calls in this module, while the file and, by default, the home are
 * new for each call.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { createHermes } from '../../service/agents/hermes/index.js';
import { temporaryFolder } from './temporary.js';

const agents = join(import.meta.dirname, '../../service/agents');
/**
 * Holds the promise, not the bytes, so calls that overlap wait for one build.
 */
let program: Promise<Uint8Array> | undefined;

/** Built once, from the sources of this moment. */
async function buildFollower(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(agents, 'follower.ts')],
    ...{ bundle: true, platform: 'node', format: 'esm', write: false },
  });
  return outputFiles[0]!.contents;
}

/** A Hermes whose processes end with the test. */
export async function installHermes({ home = temporaryFolder(), service = 'http://127.0.0.1:9' } = {}) {
  const follower = join(temporaryFolder(), 'follower.mjs');
  writeFileSync(follower, await (program ??= buildFollower()));
  const hermes = await createHermes({ home, program: join(agents, 'hermes'), follower, service });
  onTestFinished(hermes.stopGateway);
  return {
    ...hermes,
    // Replaces the `open` that was spread above, so that each conversation opened through it is
    // closed with the test.
    async open() {
      const conversation = await hermes.open();
      onTestFinished(conversation.close);
      return conversation;
    },
  };
}
