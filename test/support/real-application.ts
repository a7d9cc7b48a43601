import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, fstatSync, mkdirSync, openSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { RequestName } from '../../app/window-bridge/requests.js';
import { descendants, endNow, isRunning, startedWith } from './processes.js';
import { driveWindow, type DrivenWindow } from './web-driver.js';

const root = join(import.meta.dirname, '../..');
const program = join(root, 'dist/main.js');
const results = 'test-results';
/** Enough to set up an agent on a busy machine. */
const patience = 60_000;

export interface Place {
  /** Of the desktop that it runs on. */
  environment: NodeJS.ProcessEnv;
  /** Keeps its data, its temporary files and what it printed. */
  folder: string;
  /** The service's address. */
  service: string;
  /** For Node.js itself. */
  options?: string[];
  /** Starts an installed application in place of the built one. */
  command?: [string, ...string[]];
}

const commandOf = ({ command, options = [] }: Place): [string, ...string[]] =>
  command ?? [process.execPath, ...options, program];

const outputFile = ({ folder }: Place) => join(folder, 'output.log');

function surroundings({ environment, folder, service }: Place): NodeJS.ProcessEnv {
  mkdirSync(join(folder, 'tmp'), { recursive: true });
  return {
    ...environment,
    // It says nothing, in place of the shell of whoever runs the tests.
    SHELL: '/bin/true',
    TAVIRN_OFFICIAL_URL: service,
    TAVIRN_PLATFORMS: `${service}/platforms`,
    TAVIRN_DESKTOP_DEV: '1',
    TAVIRN_DESKTOP_TEST_DATA: join(folder, 'data'),
    TMPDIR: join(folder, 'tmp'),
  };
}

/** Gives the next address that a browser was to open, one at each call. */
function addresses(place: Place, read: number, id: number) {
  return async (): Promise<string> => {
    const find = () =>
      /^Open this address in a browser: (.+)\n/m.exec(readFileSync(outputFile(place), 'utf8').slice(read));
    const settled = () => find() !== null || !isRunning(id);
    await expect.poll(settled, { message: 'an address for the browser' }).toBe(true);
    const found = find();
    if (!found) throw new Error('The application has ended.');
    read += found.index + found[0].length;
    return found[1]!;
  };
}

/** Also those that nobody here has started, after a relaunch. */
export const applicationsOn = ({ folder }: Place) =>
  startedWith(`TAVIRN_DESKTOP_TEST_DATA=${join(folder, 'data')}`).filter(({ command }) =>
    command.includes('dist/main.js'),
  );

/** Starts the built application as a user does, without a look into its window. */
export function startProgram(place: Place) {
  const output = openSync(outputFile(place), 'a');
  const read = fstatSync(output).size;
  const [start, ...args] = commandOf(place);
  const child = spawn(start, args, {
    cwd: root,
    env: surroundings(place),
    stdio: ['ignore', output, output],
  });
  closeSync(output);
  onTestFinished(() => endNow(applicationsOn(place)));
  return {
    id: child.pid!,
    ended: once(child, 'exit').then(([code]) => code as number | null),
    openedAddress: addresses(place, read, child.pid!),
  };
}

/** The user has agreed in the browser, whose page comes when the application has answered. */
export async function startSigningIn(place: Place) {
  const program = startProgram({ ...place, environment: { ...place.environment, TAVIRN_SIGN_IN: '1' } });
  const page = fetch(await program.openedAddress()).then((answer) => answer.text());
  page.catch(() => {});
  return { ...program, page };
}

/** Leaves an account in the data folder. */
export async function signInOnce(place: Place): Promise<void> {
  const { id, page, ended } = await startSigningIn(place);
  await page;
  const running = descendants(id);
  process.kill(id, 'SIGTERM');
  expect(await ended).toBe(0);
  await allEnded(running);
}

/** The built application in its real window. If the test fails, a picture and the log stay in `test-results`. */
export async function openApplication(place: Place) {
  const opened: { window?: DrivenWindow } = {};
  onTestFinished(async ({ task }) => {
    // The last application to open is the one that failed.
    const errors = task.result?.errors?.filter(({ message }) => !message.includes(results)) ?? [];
    if (errors.length) {
      const kept = await keepEvidence(task.name, place, opened.window);
      for (const error of errors) error.message += `\nSee ${kept.join(' and ')}`;
    }
    await opened.window?.stop();
  });

  const output = openSync(outputFile(place), 'a');
  const read = fstatSync(output).size;
  const window = await driveWindow(commandOf(place), surroundings(place), output).finally(() => closeSync(output));
  opened.window = window;
  const { id } = window.processes()[0]!;
  // The driver is ready before the page is.
  const loaded = () => window.run("return location.protocol === 'tavirn-page:' && document.readyState === 'complete'");
  await expect.poll(loaded, { message: 'the page' }).toBe(true);
  // Nobody looks, so nothing has to move: without a graphics card that takes more than the rest of the application.
  await window.run("dispatchEvent(new Event('blur'))");

  const text = () => window.run('return document.body.innerText') as Promise<string>;

  /** Asks the main process as the page does. */
  const ask = (request: RequestName, ...values: unknown[]) =>
    window.run('return tavirn[arguments[0]](...arguments[1])', request, values);

  const openedAddress = addresses(place, read, id);

  /** Presses the button with this name, or with a line that says this, as soon as nothing covers it. */
  async function press(name: string) {
    await expect
      .poll(() => window.run(pressing, name), { timeout: patience, interval: 100, message: `the button "${name}"` })
      .toBe(true);
  }

  return {
    /** Of the main process. */
    id,
    window,
    text,
    ask,
    openedAddress,
    /** Resolves when the browser shows how it went. */
    async signIn(): Promise<void> {
      await ask('official');
      await (await fetch(await openedAddress())).text();
    },
    /** Resolves when every process has ended. */
    async quit(): Promise<void> {
      const running = window.processes();
      // The application may be gone before the driver has its answer.
      await window.run('void tavirn.quit()').catch(() => {});
      await allEnded(running);
    },
    async shows(expected: string) {
      await expect.poll(text, { timeout: patience, interval: 100 }).toContain(expected);
    },
    press,
    /** As the user does it. The window begins anew once the service knows this computer. */
    async logIn(): Promise<void> {
      await press('Log in to Tavirn');
      await (await fetch(await openedAddress())).text();
      await expect.poll(() => ask('status')).toMatchObject({ connected: true, authorizationCompleting: false });
    },
  };
}

const pressing = `
  const isNamed = (button) => [button.ariaLabel, ...button.innerText.split('\\n')].includes(arguments[0]);
  const isSeen = (button) => {
    button.scrollIntoView({ block: 'nearest' });
    const { x, y, width, height } = button.getBoundingClientRect();
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  const button = [...document.querySelectorAll('button:enabled')].find((each) => isNamed(each) && isSeen(each));
  button?.click();
  return Boolean(button);`;

async function keepEvidence(name: string, place: Place, window: DrivenWindow | undefined): Promise<string[]> {
  mkdirSync(join(root, results), { recursive: true });
  const file = (type: string) => `${results}/${name.replace(/\W+/g, '-').slice(0, 80)}.${type}`;
  const logs = readdirSync(place.folder, { recursive: true, encoding: 'utf8' }).filter((path) =>
    /(^output\.log|activity\.ndjson)$/.test(path),
  );
  writeFileSync(join(root, file('log')), logs.map((log) => readFileSync(join(place.folder, log), 'utf8')).join('\n'));
  if (!window?.processes().length) return [file('log')];
  writeFileSync(join(root, file('png')), await window.picture());
  return [file('png'), file('log')];
}

export type OpenApplication = Awaited<ReturnType<typeof openApplication>>;

/** Also those whose parents ended first. */
export const allEnded = (processes: { id: number }[]) =>
  expect.poll(() => processes.filter(({ id }) => isRunning(id))).toEqual([]);
