import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { startDesktop } from '../../scripts/desktop.mjs';
import { runningGateway } from '../../service/agents/openclaw/gateway.js';
import { busyComputer, readEvents, type BusyComputer } from '../support/busy-computer.js';
import { descendants, isRunning, startedWith } from '../support/processes.js';
import { allEnded, openApplication } from '../support/real-application.js';

/** `npm run bench -- kills` asks for many. */
const kills = Number(process.env.KILLS ?? 18);
const computers = Math.min(6, kills);

const pause = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds));
const soon = (longest: number) => pause(Math.random() * longest);
const eventually = (read: () => unknown, message: string) => expect.poll(read, { timeout: 60_000, message });

/** All that takes part in a delivery, by what its command line says. */
const roles = {
  application: /dist\/main\.js$/,
  window: /^gjs /,
  receiver: / run --desktop-control$/,
  gateway: / gateway run$/,
  run: /tavirn-run|gateway call agent|--print/,
  driver: /runtime-driver\.js/,
};
type Role = keyof typeof roles;

test('killed anywhere at any moment, every comment arrives once or is the user’s to settle', { timeout: 1_800_000 }, async () => {
  const { environment, stop } = await startDesktop();
  onTestFinished(stop);
  let left = kills;
  const suffer = async () => {
    const computer = await busyComputer(environment);
    const user = createUser(computer);
    while (left-- > 0) {
      user.comment();
      await user.kill(pick(Object.keys(roles) as Role[]));
      await user.settleDoubts();
    }
    await user.look();
  };
  await Promise.all(Array.from({ length: computers }, suffer));
});

const pick = <Item>(items: readonly Item[]) => items[Math.floor(Math.random() * items.length)]!;

function createUser(computer: BusyComputer) {
  const { openclaw, home, place } = computer;
  let { application } = computer;
  const written: string[] = [];
  const doubted = new Set<string>();

  const living = (role: Role) =>
    [...descendants(application.id), { id: application.id, command: 'dist/main.js' }, ...startedWith(`HOME=${home}`)].filter(
      ({ command }) => roles[role].test(command),
    );

  async function kill(role: Role) {
    const until = Date.now() + 10_000;
    await soon(role === 'run' || role === 'driver' ? 0 : 8000);
    let found = living(role);
    while (!found.length && Date.now() < until) {
      await pause(10);
      found = living(role);
    }
    await soon(role === 'run' || role === 'driver' ? 300 : 0);
    const victim = pick(found);
    if (!victim || !isRunning(victim.id)) return;
    console.log(place.folder, 'kill', role, victim.command.slice(0, 100));
    process.kill(victim.id, 'SIGKILL');
    await allEnded([victim]);
    await helpUp(role);
  }

  /** All that it takes to go on is to open, or to press start. */
  async function helpUp(role: Role) {
    if (role === 'gateway') await openclaw.start();
    if (role === 'window') {
      await soon(3000);
      process.kill(application.id, 'SIGTERM');
      await allEnded([application]);
    }
    if (role === 'application' || role === 'window') {
      await application.window.stop();
      application = await openApplication(place);
    }
    if (role === 'receiver') {
      await eventually(async () => (await status()).running, 'that it stopped').toBe(false);
      await application.ask('start');
    }
    const state = async () => { const { running, paused, runtimeError, receivingFailure, receivingRetry, starting, stopping, connected, loginRequired, loginCheckFailed, credentialError } = await status(); return { running, paused, runtimeError, receivingFailure, receivingRetry, starting, stopping, connected, loginRequired, loginCheckFailed, credentialError }; };
    try { await expect.poll(state, { timeout: 20_000, message: `receiving after the end of the ${role}` }).toMatchObject({ running: true }); } catch (e) {
      console.log('FAILED', await application.ask('startupStatus'), JSON.stringify(await status()), JSON.stringify(application.window.processes()), (await application.text()).slice(0, 500));
      for (const n of readdirSync(place.folder, { recursive: true, encoding: 'utf8' })) if (/activity.ndjson|output.log/.test(n)) console.log(readFileSync(join(place.folder, n), 'utf8').split('\n').slice(-25).join('\n'));
      throw e;
    }
  }
  const status = () => application.ask('status') as Promise<FullStatus>;

  async function settleDoubts() {
    for (const event of await readEvents(application)) {
      for (const target of event.targets) {
        if (target.status !== 'uncertain') continue;
        if (!doubted.has(event.text!)) console.log(place.folder, 'doubt', event.text, (target as any).last_error, (event as any).repo, (event as any).pr_number);
        doubted.add(event.text!);
        await application.ask('resolve', target.id, pick(['ack', 'fail'])).catch((error: Error) => console.log(error.message));
      }
    }
  }

  return {
    kill,
    settleDoubts,
    comment: () => void written.push(...computer.comment()),
    async look() {
      const open = async () => {
        await settleDoubts();
        const events = await readEvents(application);
        return written.filter((text) => {
          const event = events.find((each) => each.text === text);
          return !event || event.targets.length !== 1 || !/^(done|failed)$/.test(event.targets[0]!.status);
        }).map((text) => [text, events.find((each) => each.text === text)?.targets.map((t) => [t.status, (t as any).wait_reason])]);
      };
      await eventually(open, 'comments that are not settled').toEqual([]);
      const prompts = await computer.prompts();
      const heard = (text: string) => prompts.filter((prompt) => prompt.includes(text)).length;
      console.log(written.length, 'written', doubted.size, 'doubted');
      expect(written.filter((text) => heard(text) > 1), 'twice').toEqual([]);
      expect(written.filter((text) => heard(text) === 0 && !doubted.has(text)), 'never').toEqual([]);
      await application.quit();
    },
  };
}
