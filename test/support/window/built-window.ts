import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build as bundle } from 'esbuild';
import { chromium, type BrowserContextOptions } from 'playwright-core';
import { build, preview } from 'vite';

export type BuiltWindow = Awaited<ReturnType<typeof openBuiltWindow>>;

/** The page as it ships, content policy included, in a browser. Only its main process is scripted. */
export async function openBuiltWindow() {
  const folder = await mkdtemp(join(tmpdir(), 'tavirn-window-'));
  const config = { configFile: 'vite.config.ts', logLevel: 'warn', build: { outDir: folder } } as const;
  await build(config);
  // Browsers ask for one, and would report its absence.
  writeFileSync(join(folder, 'favicon.ico'), '');
  const server = await preview({ ...config, preview: { host: '127.0.0.1', port: 0 } });
  const script = await bundle({
    entryPoints: ['test/support/window/scripted/page.ts'],
    bundle: true,
    format: 'iife',
    write: false,
  });
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium-headless-shell',
    args: ['--no-sandbox'],
  });
  const address = server.resolvedUrls!.local[0]!;

  return {
    browser,
    /** What the page needs to start; screens come when they are opened. */
    scriptBytes: [...readFileSync(join(folder, 'index.html'), 'utf8').matchAll(/assets\/[^"]+\.js/g)]
      .map(([name]) => statSync(join(folder, name)).size)
      .reduce((sum, size) => sum + size, 0),
    /** A new page in the state that the query names, such as "state=home&theme=dark". `prepare` runs in it first. */
    async open(query: string, options: BrowserContextOptions = {}, prepare = () => {}) {
      const page = await browser.newPage({ viewport: { width: 1140, height: 780 }, ...options });
      await page.addInitScript(prepare);
      await page.addInitScript(script.outputFiles[0]!.text);
      const problems: string[] = [];
      page.on('pageerror', (error) => problems.push(error.message));
      page.on('console', (message) => {
        if (message.type() === 'error') problems.push(message.text());
      });
      await page.goto(`${address}?${query}`);
      return { page, problems };
    },
    async stop() {
      await browser.close();
      await server.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
