/*
 * Ends the application while an agent is still busy with a comment, and checks that the comment is
 * handled once and acknowledged. withWorkingAgent binds a conversation, slows the agent's command
 * down, and returns when the application reports that it is busy. The tests then leave in
 * different ways, and read the result from the transcript, the receipts at the service and the
 * processes that remain.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { RunningApplication } from '../support/application.js';
import { connectedOpenClaw } from '../support/agents/application.js';
import { isRunning, startedWith } from '../support/processes.js';

const url = 'https://github.com/ann/garden/pull/7';

type Computer = Awaited<ReturnType<typeof connectedOpenClaw>>;

/** An agent that has a comment, and takes so many milliseconds before it looks at it. */
async function withWorkingAgent(before: number) {
  const computer = await connectedOpenClaw();
  const { service, openclaw, application } = computer;
  const { tavirn } = application;
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  await tavirn.start();
  // The delay has to be in place before the comment is written, because the comment is what sets
  // this command off.
  await openclaw.fail({ command: 'gateway call agent', before });
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  // Without this wait the application could leave before the delivery had begun, and the tests
  // would show nothing.
  await expect.poll(async () => (await application.status()).busy).toBe(true);

  return {
    ...computer,
    // The home folder in the environment tells this computer's processes from others.
    processes: () => startedWith(`HOME=${openclaw.home}`),
    /** As the service has heard them. */
    outcomes: () =>
      service.control
        .seen()
        .filter(({ call }) => call.endsWith('/dispatches/receipts'))
        .flatMap(({ data }) => (data.items as { action: string }[]).map(({ action }) => action)),
    // The transcript starts with the request to look after the address, and the delivery is its
    // second entry. A third one would mean that the comment was delivered twice.
    async expectOneDelivery() {
      const [, delivered, ...more] = await openclaw.transcript(chat);
      expect(delivered!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
      expect(more).toEqual([]);
    },
  };
}

test.each<[string, (application: RunningApplication, computer: Computer) => Promise<unknown>]>([
  [
    'quits',
    (application) => {
      // The quit isn't awaited yet, so the second instance shows up while the application is still
      // on its way out.
      const ended = application.quit();
      application.raise.secondInstance([]);
      return ended;
    },
  ],
  ['signs out', ({ tavirn }) => tavirn.disconnect()],
  [
    'changes the account',
    async (application, { service }) => {
      const { openedAddresses } = application.done;
      // Earlier sign-ins have opened addresses too. The count tells when the new one has been
      // added, so that the fetch below doesn't visit an old one.
      const before = openedAddresses.length;
      await application.tavirn.official();
      await expect.poll(() => openedAddresses.length).toBe(before + 1);
      // The account has to be chosen before the fetch, which completes the sign-in as whoever is
      // visiting then.
      service.control.visitAs({ id: '2002' });
      await fetch(openedAddresses.at(-1)!);
    },
  ],
])('an agent finishes its work before its user %s, and no process stays', async (_name, leave) => {
  const { application, processes, outcomes, expectOneDelivery, ...computer } = await withWorkingAgent(2000);
  await leave(application, { application, ...computer });
  await expectOneDelivery();
  expect(outcomes()).toEqual(['ack']);
  // OpenClaw's gateway and its plugin hosts may go on. The agent's command has to be gone.
  expect(processes().filter(({ command }) => !/ gateway run| plugin-host/.test(command))).toEqual([]);
});

test('without its display it leaves an agent at work to the next start, which finds what that did', async () => {
  const { application, processes, ...computer } = await withWorkingAgent(5000);
  const run = processes().filter(({ command }) => command.includes('gateway call agent'));
  const signal = (name: NodeJS.Signals) => {
    // Sending a signal to a process that has ended throws, so those are passed over.
    for (const { id } of run) if (isRunning(id)) process.kill(id, name);
  };
  // A stopped process can't finish, however long the quit takes. This keeps the work open until
  // the next start.
  signal('SIGSTOP');
  // If an expectation fails before the end, the processes still get to go on.
  onTestFinished(() => signal('SIGCONT'));

  const { raise, shell } = application;
  const ended = application.quit();
  await expect.poll(application.status).toMatchObject({ stopping: true });
  // The quit is waiting for the agent by now. With the display lost, it ends although the work
  // isn't done.
  Object.assign(shell.app, { displayLost: true });
  expect(raise.secondInstance([])).toBe(true);
  await ended;

  const next = await computer.startAgain();
  // The new start takes up the open delivery and is busy with it, although it didn't start the
  // command itself.
  await expect.poll(async () => (await next.status()).busy).toBe(true);
  signal('SIGCONT');
  await expect.poll(() => computer.outcomes()[0]).toBe('ack');
  await computer.expectOneDelivery();
});
