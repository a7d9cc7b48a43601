import { build } from 'esbuild';

/** The window's bridge script as the application's build makes it. */
export async function buildBridgeScript(): Promise<string> {
  const result = await build({
    entryPoints: [new URL('../../app/shell/bridge-side/entry.ts', import.meta.url).pathname],
    bundle: true,
    format: 'iife',
    write: false,
  });
  return result.outputFiles[0]!.text;
}
