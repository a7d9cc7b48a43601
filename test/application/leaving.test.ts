import { expect, test } from 'vitest';
import type { RunningApplication } from '../support/application.js';
import { connectedOpenClaw } from '../support/agents/application.js';
import { startedWith } from '../support/processes.js';

const url = 'https://github.com/ann/garden/pull/7';

type Computer = Awaited<ReturnType<typeof connectedOpenClaw>>;

test.each<[string, (application: RunningApplication, computer: Computer) => Promise<unknown>]>([
  ['quits', (application) => application.quit()],
  ['signs out', ({ tavirn }) => tavirn.disconnect()],
  [
    'changes the account',
    async (application, { service }) => {
      const { openedAddresses } = application.done;
      const before = openedAddresses.length;
      await application.tavirn.official();
      await expect.poll(() => openedAddresses.length).toBe(before + 1);
      service.control.visitAs({ id: '2002' });
      await fetch(openedAddresses.at(-1)!);
    },
  ],
])('an agent finishes its work before its user %s, and no process stays', async (_name, leave) => {
  const computer = await connectedOpenClaw();
  const { service, openclaw, application } = computer;
  const { tavirn } = application;
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  await tavirn.start();
  await openclaw.fail({ command: 'gateway call agent', before: 2000 });
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  await expect.poll(async () => (await application.status()).busy).toBe(true);
  await leave(application, computer);

  const [, delivered, ...more] = await openclaw.transcript(chat);
  expect(delivered!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
  expect(more).toEqual([]);
  const receipts = service.control.seen().filter(({ call }) => call.endsWith('/dispatches/receipts'));
  expect(receipts.map(({ data }) => data.items)).toMatchObject([[{ action: 'ack' }]]);
  const running = startedWith(`HOME=${openclaw.home}`).filter(
    ({ command }) => !/ gateway run| plugin-host/.test(command),
  );
  expect(running).toEqual([]);
});
