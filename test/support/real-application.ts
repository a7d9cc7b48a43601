import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, fstatSync, mkdirSync, openSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { RequestName } from '../../app/bridge/requests.js';
import { descendants, isRunning } from './processes.js';
import { driveWindow } from './web-driver.js';

const root = join(import.meta.dirname, '../..');
const program = join(root, 'dist/main.js');

export interface Place {
  /** Of the desktop that it runs on. */
  environment: NodeJS.ProcessEnv;
  /** Keeps its data, its temporary files and what it printed. */
  folder: string;
  /** The service's address. */
  service: string;
  /** For Node.js itself. */
  options?: string[];
}

const outputFile = ({ folder }: Place) => join(folder, 'output.log');

function surroundings({ environment, folder, service }: Place): NodeJS.ProcessEnv {
  mkdirSync(join(folder, 'tmp'), { recursive: true });
  return {
    ...environment,
    TAVIRN_OFFICIAL_URL: service,
    TAVIRN_DESKTOP_DEV: '1',
    TAVIRN_DESKTOP_TEST_DATA: join(folder, 'data'),
    TMPDIR: join(folder, 'tmp'),
  };
}

/** Starts the built application as a user does, without a look into its window. */
export function startProgram(place: Place) {
  const output = openSync(outputFile(place), 'a');
  const child = spawn(process.execPath, [...(place.options ?? []), program], {
    cwd: root,
    env: surroundings(place),
    stdio: ['ignore', output, output],
  });
  closeSync(output);
  return { id: child.pid!, ended: once(child, 'exit').then(([code]) => code as number | null) };
}

/** The built application in its real window. If the test fails, a picture and the log stay in `test-results`. */
export async function openApplication(place: Place) {
  const output = openSync(outputFile(place), 'a');
  let read = fstatSync(output).size;
  const before = new Set(descendants(process.pid).map(({ id }) => id));
  const window = await driveWindow(
    [process.execPath, ...(place.options ?? []), program],
    surroundings(place),
    output,
  ).finally(() => closeSync(output));
  const processes = () => descendants(process.pid).filter(({ id, command }) => !before.has(id) && !isDriver(command));
  const { id } = processes().find(({ command }) => command.includes(program))!;

  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail' && isRunning(id)) {
      const kept = await keepEvidence(task.name, place, window.picture);
      for (const error of task.result.errors ?? []) error.message += `\nSee ${kept.join(' and ')}`;
    }
    await window.stop();
  });

  const text = () => window.run('return document.body.innerText') as Promise<string>;

  return {
    /** Of the main process. */
    id,
    window,
    processes,
    /** The next address that a browser was to open. */
    async openedAddress(): Promise<string> {
      const find = () =>
        /^Open this address in a browser: (.+)\n/m.exec(readFileSync(outputFile(place), 'utf8').slice(read));
      await expect.poll(find, { timeout: 30_000, message: 'an address for the browser' }).not.toBeNull();
      const found = find()!;
      read += found.index + found[0].length;
      return found[1]!;
    },
    /** What the page asks the main process for, where the window has no button yet. */
    ask: (request: RequestName, ...values: unknown[]) =>
      window.run('return tavirn[arguments[0]](...arguments[1])', request, values),
    async shows(expected: string) {
      await expect.poll(text, { timeout: 30_000, interval: 100 }).toContain(expected);
    },
    /** Presses the button with this name as soon as it can be pressed. */
    async press(name: string) {
      await expect
        .poll(() => window.run(pressing, name), { timeout: 30_000, interval: 100, message: `the button "${name}"` })
        .toBe(true);
    },
  };
}

const pressing = `
  const names = (button) => [button.ariaLabel, button.innerText.trim()];
  const button = [...document.querySelectorAll('button:enabled')].find((each) => names(each).includes(arguments[0]));
  button?.click();
  return Boolean(button);`;

const isDriver = (command: string) => command.startsWith('WebKitWebDriver');

async function keepEvidence(name: string, place: Place, picture: () => Promise<Buffer>): Promise<string[]> {
  const folder = join(root, 'test-results');
  mkdirSync(folder, { recursive: true });
  const file = (type: string) => `test-results/${name.replace(/\W+/g, '-').slice(0, 80)}.${type}`;
  const logs = readdirSync(place.folder, { recursive: true, encoding: 'utf8' }).filter((path) =>
    /(^output\.log|activity\.ndjson)$/.test(path),
  );
  writeFileSync(join(root, file('log')), logs.map((log) => readFileSync(join(place.folder, log), 'utf8')).join('\n'));
  try {
    writeFileSync(join(root, file('png')), await picture());
    return [file('png'), file('log')];
  } catch {
    // There may be no window any more.
    return [file('log')];
  }
}

export type OpenApplication = Awaited<ReturnType<typeof openApplication>>;

/** Also those whose parents ended first. */
export const allEnded = (processes: { id: number }[]) =>
  expect.poll(() => processes.filter(({ id }) => isRunning(id)), { timeout: 15_000 }).toEqual([]);
