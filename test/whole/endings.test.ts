import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { startDesktop } from '../../scripts/desktop.mjs';
import { startDesktop as startLockable } from '../support/desktop.js';
import { localService } from '../support/account.js';
import { descendants, isRunning, startedWith } from '../support/processes.js';
import { allEnded, startProgram, type Place } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

const eventually = (read: () => unknown, message?: string) => expect.poll(read, { timeout: 30_000, message });

/** Leaves no process on this data behind, however the test ends. */
function start(place: Place, environment: NodeJS.ProcessEnv = {}) {
  const program = startProgram({ ...place, environment: { ...place.environment, ...environment } });
  onTestFinished(() => {
    for (const { id } of applicationsOn(place)) process.kill(id, 'SIGKILL');
  });
  return program;
}

const applicationsOn = ({ folder }: Place) =>
  startedWith(`TAVIRN_DESKTOP_TEST_DATA=${join(folder, 'data')}`).filter(({ command }) => command.includes('main.js'));

function logged({ folder }: Place): string {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return names
    .filter((name) => name.endsWith('activity.ndjson'))
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('\n');
}

describe.runIf(process.platform === 'linux')('the application ends in order', () => {
  let desktop: Awaited<ReturnType<typeof startDesktop>>;
  beforeAll(async () => {
    desktop = await startDesktop();
  });
  afterAll(() => desktop.stop());

  async function computer(): Promise<Place & Pick<Awaited<ReturnType<typeof localService>>, 'control'>> {
    const { address: service, control } = await localService();
    return { environment: desktop.environment, folder: temporaryFolder(), service, control };
  }
  const hasStarted = ({ folder }: Place) => eventually(() => existsSync(join(folder, 'data/agent.sock'))).toBe(true);

  /** The user has agreed in the browser, which waits for the answer. */
  async function signingIn(place: Place) {
    const program = start(place, { TAVIRN_SIGN_IN: '1' });
    const page = fetch(await program.openedAddress()).then((answer) => answer.text());
    page.catch(() => {});
    return { ...program, page };
  }

  async function signedIn(place: Place) {
    const program = await signingIn(place);
    await program.page;
    return program;
  }

  test('while the keyring asks for its password', async () => {
    const place = await computer();
    const locked = await startLockable();
    onTestFinished(locked.stop);
    place.environment = locked.environment;
    const first = await signedIn(place);
    process.kill(first.id, 'SIGTERM');
    expect(await first.ended).toBe(0);
    await locked.run('lockKeyring');

    const asks = (id: number) =>
      eventually(() => descendants(id).some(({ command }) => command.includes('keyring-process'))).toBe(true);
    const fresh = { ...place, folder: temporaryFolder() };
    for (const next of [start(place), await signingIn(fresh)]) {
      await asks(next.id);
      await new Promise((done) => setTimeout(done, 3000));
      await asks(next.id);
      process.kill(next.id, 'SIGTERM');
      const t = Date.now();
      expect(await next.ended).toBe(0);
      console.log(Date.now() - t);
    }
  });

  test('after a sign-in at a slow service', async () => {
    const place = await computer();
    const held = place.control.hold({ path: '/api/v1/capabilities' });
    const program = start(place, { TAVIRN_SIGN_IN: '1' });
    const page = fetch(await program.openedAddress());
    await held.reached;
    process.kill(program.id, 'SIGTERM');
    await new Promise((done) => setTimeout(done, 1000));
    expect(isRunning(program.id)).toBe(true);
    held.release();
    expect(await (await page).text()).toContain('signed in');
    expect(await program.ended).toBe(0);
    expect(existsSync(join(place.folder, 'data/service.json'))).toBe(true);
  });

  test('when a failure was handled by nobody', async () => {
    const place = await computer();
    const stray = "process.on('SIGUSR2', () => Promise.reject(new Error('forgotten')))";
    place.options = ['--import', `data:text/javascript,${encodeURIComponent(stray)}`];
    const program = start(place);
    await hasStarted(place);
    process.kill(program.id, 'SIGUSR2');
    expect(await program.ended).toBe(0);
    expect(logged(place)).toContain('forgotten');
    expect(existsSync(join(place.folder, 'data/agent.sock'))).toBe(false);
  });

  test('and starts again for whoever opens it meanwhile', async () => {
    const place = await computer();
    const held = place.control.hold({ path: '/api/v1/capabilities' });
    const first = start(place, { TAVIRN_SIGN_IN: '1' });
    void fetch(await first.openedAddress()).catch(() => {});
    await held.reached;
    process.kill(first.id, 'SIGTERM');
    expect(await startProgram(place).ended).toBe(0);
    held.release();
    expect(await first.ended).toBe(0);
    await eventually(() => applicationsOn(place).length).toBe(1);
    await hasStarted(place);
    const [second] = applicationsOn(place);
    process.kill(second!.id, 'SIGTERM');
    await allEnded([second!]);
  });

  test('when its display goes, also while something holds it', async () => {
    const place = await computer();
    const own = await startDesktop();
    onTestFinished(own.stop);
    place.environment = own.environment;
    const held = place.control.hold({ path: '/api/v1/capabilities' });
    const program = start(place, { TAVIRN_SIGN_IN: '1' });
    void fetch(await program.openedAddress()).catch(() => {});
    await held.reached;
    const display = startedWith('').length;
    void display;
    await own.stop();
    await new Promise((done) => setTimeout(done, 8000));
    console.log(readFileSync(join(place.folder, 'output.log'), 'utf8'));
    held.release();
    expect(await program.ended).toBe(1);
  });

  test('and starts where no plugin could reach it', async () => {
    const place = await computer();
    place.folder = join(place.folder, 'a'.repeat(100));
    mkdirSync(place.folder);
    const program = await signedIn(place);
    expect(logged(place)).toContain('agent_socket_path_too_long');
    process.kill(program.id, 'SIGTERM');
    expect(await program.ended).toBe(0);
  });
});
