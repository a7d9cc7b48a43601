import { readFileSync, statSync } from 'node:fs';
import { build as bundle } from 'esbuild';
import { chromium, type BrowserContextOptions } from 'playwright-core';
import { preview, type Plugin } from 'vite';

export type BuiltWindow = Awaited<ReturnType<typeof openBuiltWindow>>;

/** Browsers ask for one, and would report its absence. */
const withoutIcon: Plugin = {
  name: 'without-icon',
  configurePreviewServer(server) {
    server.middlewares.use('/favicon.ico', (_request, response) => void response.writeHead(204).end());
  },
};

/** The page as it ships, content policy included, in a browser. Only its main process is scripted. */
export async function openBuiltWindow() {
  const server = await preview({
    configFile: 'vite.config.ts',
    plugins: [withoutIcon],
    logLevel: 'warn',
    preview: { host: '127.0.0.1', port: 0 },
  });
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
    scriptBytes: [...readFileSync('dist/window/index.html', 'utf8').matchAll(/assets\/[^"]+\.js/g)]
      .map(([name]) => statSync(`dist/window/${name}`).size)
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
      const show = (query: string) => page.goto(`${address}?${query}`);
      await show(query);
      return { page, problems, show };
    },
    async stop() {
      await browser.close();
      await server.close();
    },
  };
}
