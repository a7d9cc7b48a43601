import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { createCodex } from '../../service/agents/codex/index.js';
import { temporaryFolder } from './temporary.js';

let program: Promise<Uint8Array> | undefined;

/** Built once, from the sources of this moment. */
async function buildProgram(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../service/agents/codex/main.ts')],
    banner: { js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);" },
    ...{ bundle: true, platform: 'node', format: 'esm', write: false },
  });
  return outputFiles[0]!.contents;
}

/** A Codex whose processes end with the test. */
export async function installCodex({ home = temporaryFolder(), service = 'http://127.0.0.1:9' } = {}) {
  const file = join(temporaryFolder(), 'codex.mjs');
  writeFileSync(file, await (program ??= buildProgram()));
  const codex = await createCodex({ home, program: file, service });
  onTestFinished(() => codex.stopAppServer());
  return {
    ...codex,
    async open() {
      const conversation = await codex.open();
      onTestFinished(conversation.close);
      return conversation;
    },
  };
}
