import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

/** The window's bridge script as the application's build makes it. */
export async function buildBridgeScript(): Promise<string> {
  const result = await build({
    entryPoints: [fileURLToPath(new URL('../../../app/shell/page-side/entry.ts', import.meta.url))],
    bundle: true,
    format: 'iife',
    write: false,
  });
  return result.outputFiles[0]!.text;
}
