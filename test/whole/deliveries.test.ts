/*
 * Kills parts of a running delivery at random on several simulated computers and checks that
 * nothing arrives twice or vanishes unnoticed. Each user repeats `suffer`: new comments come in, a
 * process or the whole computer dies, and what was closed is opened again. Then `review` waits
 * until all is settled and compares what was written with the prompts the agent got. Comments
 * whose outcome the application called uncertain may be missing, as the user was asked about them.
 * Processes are found by command line and by the home folder in their environment.
 */
import { readdirSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { FullStatus } from '../../app/lib/contracts/desktop-status.js';
import { startDesktop } from '../../scripts/desktop.mjs';
import { busyComputer, readEvents, readRemarks, type BusyComputer } from '../support/busy-computer.js';
import { chanceTest, createChance, type Chance } from '../support/chance.js';
import { endNow, isRunning, startedWith } from '../support/processes.js';
import { allEnded, openApplication } from '../support/real-application.js';
import { foundIn, textOf } from '../support/secrets.js';

/** `npm run bench -- kills` asks for more. */
const kills = Number(process.env.TAVIRN_KILLS ?? 16);
/**
 * They run side by side on one desktop and share the number of kills.
 */
const computers = 4;

/** All that takes part in a delivery, by what its command line says. The computer is all of them at once. */
const roles = {
  computer: /^/,
  application: /dist\/main\.js$/,
  window: /^gjs /,
  receiver: /receiver\.js .* run /,
  gateway: / gateway run$/,
  run: /tavirn-run|gateway call agent|--print/,
  driver: /runtime-driver\.js/,
};
type Role = keyof typeof roles;
/** These live for moments only. */
const isBrief = (role: Role) => role === 'run' || role === 'driver';

const pause = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds));
/** The services live in this process: whoever looks without a pause leaves them no time. */
const eventually = (read: () => unknown, message: string) =>
  expect.poll(read, { timeout: 240_000, interval: 500, message });

/** A busy computer takes its time for a backlog, but gets on with it. */
async function allSettle(readOpen: () => unknown[] | Promise<unknown[]>, message: string) {
  // Each round has 240 seconds to bring the number down, whatever the total. Going from 5 to 3 to
  // 0 takes three rounds, the first of which accepts any number, since it is compared with
  // Infinity.
  for (let open = Infinity; open > 0;) {
    const before = open;
    await eventually(async () => (open = (await readOpen()).length), message).toBeLessThan(before);
  }
}

/** The system writes a file some time after the program does, and its name some time before or after that. */
function loseUnsavedRuns(folder: string, chance: Chance) {
  // A folder with a file named 'pid' is taken for the record of a run.
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => basename(name) === 'pid');
  for (const run of files.map((name) => dirname(join(folder, name)))) {
    // About half of the runs lose their folder, as if its name had not reached the disk. The
    // others keep their files, but empty, as if only the names had.
    if (chance() < 0.5) rmSync(run, { recursive: true });
    else for (const name of readdirSync(run)) truncateSync(join(run, name));
  }
}

function createUser(computer: BusyComputer, chance: Chance) {
  const { openclaw, home, terminal, place } = computer;
  // Replaced whenever `goOn` opens the application again, so the functions below must read this
  // variable and not keep a copy.
  let { application } = computer;
  const status = () => application.ask('status') as Promise<FullStatus>;
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(chance() * items.length)];
  const written: string[] = [];
  /** Batches of which Tavirn said that it doesn't know. */
  const doubted = new Set<string>();

  // The window's processes and whatever was started with this home folder. The home differs
  // between computers, so users don't kill each other's processes.
  const living = () => [...application.window.processes(), ...startedWith(`HOME=${home}`)];
  const inRole = (role: Role) => living().filter(({ command }) => roles[role].test(command));

  const [receiver] = inRole('receiver');
  // The system lists a process's environment with a zero byte after each entry, and those bytes
  // mark where the key starts and ends.
  const [, key = ''] = /\0TAVIRN_API_KEY=(.+?)\0/.exec(readFileSync(`/proc/${receiver!.id}/environ`, 'utf8')) ?? [];

  /** False when the moment was missed. */
  async function kill(role: Role): Promise<boolean> {
    // Lasting processes are there already, so chance picks a moment within eight seconds. Brief
    // ones are awaited for up to ten seconds, looking every 10 ms, and then struck within 300 ms
    // of being seen.
    if (!isBrief(role)) await pause(chance() * 8000);
    for (const until = Date.now() + 10_000; !inRole(role).length && Date.now() < until;) await pause(10);
    if (isBrief(role)) await pause(chance() * 300);
    const victim = pick(inRole(role));
    // A brief process may have ended during the pause. That is no kill, and the caller tries
    // again.
    if (!victim || !isRunning(victim.id)) return false;
    if (role === 'computer') {
      // One may start another at the last moment.
      for (let left = living(); left.length; left = living()) await endNow(left);
      loseUnsavedRuns(place.folder, chance);
    } else {
      process.kill(victim.id, 'SIGKILL');
      // Waiting for the end keeps `goOn` from starting a successor beside a process that is still
      // dying.
      await allEnded([victim]);
    }
    await goOn(role);
    return true;
  }

  /** Nobody does more than open again what was closed. */
  async function goOn(role: Role) {
    if (role === 'gateway' || role === 'computer') await openclaw.start();
    if (role === 'window') {
      // It comes back by itself, but nobody could drive it here.
      await pause(chance() * 3000);
      process.kill(application.id, 'SIGTERM');
      // Agents at work come to their end first.
      await eventually(() => isRunning(application.id), 'the application').toBe(false);
    }
    if (role === 'window' || role === 'application' || role === 'computer') {
      await application.window.stop();
      // The application opens while its service is out of reach and gets it back up to three
      // seconds later, so a restart also tries a start without the service.
      const restoreService = await computer.loseService();
      application = await openApplication(place);
      await pause(chance() * 3000);
      await restoreService();
    }
    // The next blow falls only once comments are being received again; otherwise one failure would
    // hide behind another.
    await eventually(async () => (await status()).running, `receiving after the end of the ${role}`).toBe(true);
  }

  async function interruptService() {
    const restoreService = await computer.loseService();
    await pause(chance() * 3000);
    await restoreService();
  }

  async function settleDoubts() {
    for (const { targets } of await readEvents(application)) {
      for (const { id, batch_id, status } of targets) {
        if (status !== 'uncertain') continue;
        // Noted before the answer is given, since a resolved target no longer says that it was
        // uncertain.
        doubted.add(batch_id!);
        // The history may be a moment behind, and the receiver about to start.
        await application.ask('resolve', id, pick(['ack', 'fail'])).catch(() => {});
      }
    }
  }

  return {
    async suffer(): Promise<boolean> {
      // The clock is set anew each time, so it may jump either way between two deliveries.
      computer.clock.setWrong(pick([-60, 0, 60])!);
      written.push(...computer.comment());
      if (chance() < 0.3) await interruptService();
      const killed = await kill(pick(Object.keys(roles) as Role[])!);
      await settleDoubts();
      // Only the receiver may have the key in its environment. An agent or driver that inherited
      // it would show up here.
      const informed = startedWith(`TAVIRN_API_KEY=${key}`).filter(({ command }) => !command.includes('receiver.js'));
      expect(informed, 'processes that know the key').toEqual([]);
      return killed;
    },

    async review() {
      const open = async () => {
        // Doubts are settled first, because an uncertain target counts as open and would otherwise
        // never be over.
        await settleDoubts();
        const events = new Map((await readEvents(application)).map((event) => [event.text, event]));
        const isOver = (text: string) => /^(done|failed)$/.test(events.get(text)?.targets[0]?.status ?? '');
        return written.filter((text) => !isOver(text));
      };
      await allSettle(open, 'comments that are under way');

      const prompts = await computer.prompts();
      const events = (await readEvents(application)).filter(({ text }) => written.includes(text!));
      // A comment in two prompts is wrong in any case. One in no prompt is allowed only if its
      // batch was in doubt, as the user was then told.
      const wrong = events.filter(({ text, targets }) => {
        const times = prompts.filter((prompt) => prompt.includes(text!)).length;
        return times > 1 || (times === 0 && !doubted.has(targets[0]!.batch_id!));
      });
      expect(wrong, 'comments that came twice or never').toEqual([]);
      // The check above sees only comments the application knows of; this one finds those it has
      // lost altogether.
      expect(events).toHaveLength(written.length);

      const { remarks } = computer;
      const outcomes = async () => new Map((await readRemarks(application)).map(({ id, outcome }) => [id, outcome]));
      const waiting = async () => {
        const shown = await outcomes();
        return remarks.filter(({ id }) => !/^(sent|failed|uncertain)$/.test(shown.get(id) ?? ''));
      };
      await allSettle(waiting, 'remarks that are under way');
      const told = await computer.prompts();
      const shown = await outcomes();
      // A remark that reached nobody may be shown as failed or uncertain, but not as sent.
      const misled = remarks.filter(({ id, text }) => {
        const times = told.filter((prompt) => prompt.includes(text)).length;
        return times > 1 || (times === 0 && shown.get(id) === 'sent');
      });
      expect(misled, 'remarks that came twice or never').toEqual([]);

      console.log(`${written.length} comments, ${remarks.length} remarks, ${doubted.size} batches in doubt`);

      await application.quit();
      await terminal.close();
      await openclaw.stop();
      // With everything closed in order, a process that still has this home folder was forgotten
      // by its parent.
      await eventually(() => startedWith(`HOME=${home}`), 'processes that were left behind').toEqual([]);
      // Searched after the end, when the files have their final content: the key must not stand
      // readable in either folder.
      expect([place.folder, home].flatMap((folder) => foundIn(textOf(folder), [key]))).toEqual([]);
    },
  };
}

async function endureEverywhere(chance: Chance) {
  const { environment, stop } = await startDesktop();
  onTestFinished(stop);
  let killed = 0;
  const endure = async (own: Chance) => {
    const user = createUser(await busyComputer(environment), own);
    // Missed moments don't count. The four users share the count, so those still in a round when
    // it is reached may add up to three: 16 can become 19.
    while (killed < kills) if (await user.suffer()) killed++;
    await user.review();
  };
  // Each computer draws from its own chance. With a shared one, the order of the draws would
  // depend on which computer happened to be faster.
  await Promise.all(Array.from({ length: computers }, () => endure(createChance(chance()))));
  console.log(`${killed} kills`);
}

// The time allowed grows with the work: 16 kills give 600,000 + 160,000 ms, a little under 13
// minutes.
chanceTest('whatever is killed during a delivery, each comment arrives once, or the user is asked', endureEverywhere, {
  timeout: 600_000 + kills * 10_000,
  skip: process.platform !== 'linux',
});
