import { expect, onTestFinished } from 'vitest';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { startDesktop } from '../../scripts/desktop.mjs';
import { localService } from '../support/account.js';
import { chanceTest, createChance, type Chance } from '../support/chance.js';
import { descendants } from '../support/processes.js';
import {
  allEnded,
  openApplication,
  startProgram,
  type OpenApplication,
  type Place,
} from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

const computers = 5;
const kills = 10;

/** What may be stored now: one value, or two while a change is on its way. */
interface Memory {
  connected: boolean[];
  theme: string[];
}

/** Signs in and out and changes the look, until the application is gone. */
async function use({ ask, signIn }: OpenApplication, memory: Memory): Promise<never> {
  for (;;) {
    const [theme] = memory.theme;
    const next = theme === 'dark' ? 'light' : 'dark';
    memory.theme.push(next);
    await ask('preferences', { theme: next });
    memory.theme = [next];

    const connected = memory.connected.includes(true);
    memory.connected = [true, false];
    await (connected ? ask('disconnect') : signIn());
    memory.connected = [!connected];
  }
}

const wait = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds));

async function killed(id: number) {
  const processes = [{ id }, ...descendants(id)];
  process.kill(id, 'SIGKILL');
  await allEnded(processes);
}

const helperOf = ({ id }: OpenApplication) =>
  descendants(id).find(({ command }) => command.startsWith('gjs') && command.includes('Tavirn'))?.id;

/** Starts the application, which has to know what was stored when it was killed. */
async function comeBack(place: Place, before: Memory) {
  const application = await openApplication(place);
  const { connected, preferences, ...status } = (await application.ask('status')) as FullStatus;
  expect(status).toMatchObject({ credentialError: '', storageRecovery: null, preferencesError: '' });
  expect(before.connected).toContain(connected);
  expect(before.theme).toContain(preferences.theme);
  await application.shows(connected ? 'Mara Lindqvist' : 'Log in to Tavirn');
  return { application, memory: { connected: [connected], theme: [preferences.theme] } };
}

async function suffer(place: Place, chance: Chance) {
  let memory: Memory = { connected: [false], theme: ['system'] };
  for (let kill = 0; kill < kills; kill += 2) {
    const back = await comeBack(place, memory);
    const { application } = back;
    memory = back.memory;
    const used = use(application, memory).catch(() => {});
    await wait(chance() * 1500);
    if (kill % 4 === 0) {
      const helper = helperOf(application)!;
      process.kill(helper, 'SIGKILL');
      await expect.poll(() => helperOf(application) ?? helper).not.toBe(helper);
      await wait(chance() * 1000);
    }
    await killed(application.id);
    await application.window.stop();
    await used;

    const starting = startProgram(place);
    await wait(chance() * 1500);
    await killed(starting.id);
  }
  const { application } = await comeBack(place, memory);
  await application.quit();
}

async function sufferEverywhere(chance: Chance) {
  const { environment, stop } = await startDesktop();
  onTestFinished(stop);
  const { address: service } = await localService();
  const places = Array.from({ length: computers }, () => ({ environment, service, folder: temporaryFolder() }));
  await Promise.all(places.map((place) => suffer(place, createChance(chance()))));
}

// A small machine needs its time.
const options = { timeout: 300_000, skip: process.platform !== 'linux' };

chanceTest('killed fifty times, it comes back with its account', sufferEverywhere, options);
