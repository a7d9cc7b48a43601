import { join } from 'node:path';
import { build } from 'esbuild';
import { onTestFinished } from 'vitest';
import { startScriptedDesktop } from '../desktop.js';
import { temporaryFolder } from '../temporary.js';
import { driveWindow, type DrivenWindow } from '../web-driver.js';

/** The built page in the application's real window, in the state that the query names. Its main process is scripted. */
export async function openRealWindow(query: string): Promise<DrivenWindow> {
  const { environment, stop } = await startScriptedDesktop();
  onTestFinished(stop);
  const folder = temporaryFolder();
  await build({
    entryPoints: ['test/support/window/scripted/page.ts'],
    bundle: true,
    format: 'iife',
    outfile: join(folder, 'script.js'),
    // There the page's address is always the same.
    define: { 'location.search': JSON.stringify(query) },
  });
  const host = join(import.meta.dirname, 'real-window-host.ts');
  const window = await driveWindow([process.execPath, '--import', 'tsx', host, folder], environment);
  onTestFinished(window.stop);
  return window;
}
