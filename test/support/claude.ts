import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { createClaude } from '../../service/agents/claude/index.js';
import { temporaryFolder } from './temporary.js';

let program: Promise<Uint8Array> | undefined;

/** Built once, from the sources of this moment. */
async function buildProgram(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../service/agents/claude/main.ts')],
    ...{ bundle: true, platform: 'node', format: 'esm', write: false },
  });
  return outputFiles[0]!.contents;
}

/** A Claude Code whose conversations end with the test. */
export async function installClaude({ home = temporaryFolder(), service = 'http://127.0.0.1:9' } = {}) {
  const file = join(temporaryFolder(), 'claude.mjs');
  writeFileSync(file, await (program ??= buildProgram()));
  const claude = await createClaude({ home, program: file, service });
  return {
    ...claude,
    async open(options?: { desktop?: boolean }) {
      const conversation = await claude.open(options);
      onTestFinished(conversation.close);
      return conversation;
    },
  };
}
