import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { startDesktop } from '../../scripts/desktop.mjs';
import { localService } from '../support/account.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { descendants, isRunning } from '../support/processes.js';
import { applicationsOn, signInOnce, startProgram, startSigningIn, type Place } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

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
  const hasStarted = ({ folder }: Place) => expect.poll(() => existsSync(join(folder, 'data/agent.sock'))).toBe(true);

  /** It gets its answer from the service with the release. */
  async function heldSignIn(place: Awaited<ReturnType<typeof computer>>) {
    const { reached, release } = place.control.hold({ path: '/api/v1/capabilities' });
    const program = await startSigningIn(place);
    await reached;
    return { program, release };
  }

  test('while the keyring asks for its password', async () => {
    const place = await computer();
    const locked = await startScriptedDesktop();
    onTestFinished(locked.stop);
    place.environment = locked.environment;
    await signInOnce(place);
    await locked.run('lockKeyring');

    const asking = (id: number) => descendants(id).some(({ command }) => command.includes('keyring-process'));
    const another = { ...place, folder: temporaryFolder() };
    const endsAsked = async (program: ReturnType<typeof startProgram>) => {
      await expect.poll(() => asking(program.id)).toBe(true);
      process.kill(program.id, 'SIGTERM');
      expect(await program.ended).toBe(0);
    };
    await Promise.all([endsAsked(startProgram(place)), startSigningIn(another).then(endsAsked)]);
  });

  test('after a sign-in at a slow service', async () => {
    const place = await computer();
    const { program, release } = await heldSignIn(place);
    process.kill(program.id, 'SIGTERM');
    release();
    expect(await program.page).toContain('signed in');
    expect(await program.ended).toBe(0);
    expect(existsSync(join(place.folder, 'data/service.json'))).toBe(true);
  });

  test('when a failure was handled by nobody', async () => {
    const place = await computer();
    const stray = "process.on('SIGUSR2', () => Promise.reject(new Error('forgotten')))";
    place.options = ['--import', `data:text/javascript,${encodeURIComponent(stray)}`];
    const program = startProgram(place);
    await hasStarted(place);
    process.kill(program.id, 'SIGUSR2');
    expect(await program.ended).toBe(0);
    expect(logged(place)).toContain('forgotten');
    expect(existsSync(join(place.folder, 'data/agent.sock'))).toBe(false);
  });

  test('and leaves its place to whoever opens it meanwhile', async () => {
    const place = await computer();
    const { program: first, release } = await heldSignIn(place);
    process.kill(first.id, 'SIGTERM');
    const second = startProgram(place);
    release();
    expect(await first.ended).toBe(0);
    await expect.poll(() => applicationsOn(place).map(({ id }) => id)).toEqual([second.id]);
    await hasStarted(place);
    process.kill(second.id, 'SIGTERM');
    expect(await second.ended).toBe(0);
  });

  test('when its display goes, once what holds it is done', async () => {
    const place = await computer();
    const session = await startDesktop();
    onTestFinished(session.stop);
    place.environment = session.environment;
    const { program, release } = await heldSignIn(place);
    await session.stop();
    const output = () => readFileSync(join(place.folder, 'output.log'), 'utf8');
    await expect.poll(output).toContain('There is no display to open the window on.');
    expect(isRunning(program.id)).toBe(true);
    release();
    expect(await program.ended).toBe(1);
  });

  test('and starts where no plugin could reach it', async () => {
    const place = await computer();
    place.folder = join(place.folder, 'a'.repeat(100));
    mkdirSync(place.folder);
    await signInOnce(place);
    expect(logged(place)).toContain('agent_socket_path_too_long');
  });
});
