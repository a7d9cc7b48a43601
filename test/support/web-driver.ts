import { spawn } from 'node:child_process';
import { createServer, type AddressInfo } from 'node:net';
import { descendants, endNow } from './processes.js';

/** An application that ends too early leaves the driver waiting for ever. */
const patience = 60_000;

export const keys = {
  tab: '\uE004',
  enter: '\uE007',
  shift: '\uE008',
  escape: '\uE00C',
  up: '\uE013',
  down: '\uE015',
};

export interface DrivenWindow {
  /** Runs a function body in the page; a promise that it returns is awaited. */
  run(body: string, ...args: unknown[]): Promise<any>;
  /** With the mouse, on the first element that the selector finds. */
  click(selector: string): Promise<void>;
  /** A key by its WebDriver code, such as `keys.down`, or several at once. */
  press(...keys: string[]): Promise<void>;
  /** The page as a PNG file. */
  picture(): Promise<Buffer>;
  /** The application's living processes, the main one first. */
  processes(): ReturnType<typeof descendants>;
  stop(): Promise<void>;
}

/** Starts an application through WebKitWebDriver and drives the page of its real window. */
export async function driveWindow(
  command: string[],
  environment: NodeJS.ProcessEnv,
  /** An open file for what the application prints. */
  output: number | 'ignore' = 'ignore',
): Promise<DrivenWindow> {
  const port = await freePort();
  const driver = spawn('WebKitWebDriver', [`--port=${port}`, '--host=127.0.0.1'], {
    env: environment,
    stdio: ['ignore', output, output],
  });
  const ended = new Promise((done) => driver.on('exit', done));
  const address = `http://127.0.0.1:${port}`;

  async function ask(method: string, path: string, body?: object): Promise<any> {
    const signal = AbortSignal.timeout(patience);
    const answer = await fetch(address + path, { method, body: body && JSON.stringify(body), signal });
    const { value } = (await answer.json()) as { value: { error?: string; message?: string } };
    if (!answer.ok) throw new Error(`${value.error}: ${value.message}`);
    return value;
  }

  async function stop(): Promise<void> {
    if (driver.exitCode !== null || driver.signalCode !== null) return;
    const started = descendants(driver.pid!);
    driver.kill();
    await ended;
    // The application may have held its window open.
    await endNow(started);
  }

  try {
    while (!(await ask('GET', '/status').catch(() => null))) await new Promise((next) => setTimeout(next, 20));
    const [binary, ...args] = command;
    const { sessionId } = await ask('POST', '/session', {
      capabilities: { alwaysMatch: { 'webkitgtk:browserOptions': { binary, args } } },
    });
    const session = `/session/${sessionId}`;
    await ask('POST', `${session}/timeouts`, { script: patience });
    const run: DrivenWindow['run'] = (body, ...values) =>
      ask('POST', `${session}/execute/sync`, { script: body, args: values });
    return {
      run,
      async click(selector) {
        const found = (await ask('POST', `${session}/element`, { using: 'css selector', value: selector })) as object;
        const until = performance.now() + patience;
        for (;;) {
          try {
            return void (await ask('POST', `${session}/element/${Object.values(found)[0]}/click`, {}));
          } catch (error) {
            // It is still on its way into the page.
            if (!String(error).includes('element not interactable') || performance.now() > until) throw error;
            await new Promise((next) => setTimeout(next, 20));
          }
        }
      },
      async press(...values) {
        const actions = [
          ...values.map((value) => ({ type: 'keyDown', value })),
          ...values.toReversed().map((value) => ({ type: 'keyUp', value })),
        ];
        await ask('POST', `${session}/actions`, { actions: [{ type: 'key', id: 'keyboard', actions }] });
      },
      async picture() {
        // It is taken with the next frame, which a page at rest doesn't draw.
        await run('document.body.animate([{ opacity: 0.999 }, { opacity: 1 }], 5000)');
        return Buffer.from((await ask('GET', `${session}/screenshot`)) as string, 'base64');
      },
      processes: () => descendants(driver.pid!),
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  await new Promise((closed) => server.close(closed));
  return port;
}
