/*
 * Lets a local service lose, repeat, delay or refuse its answers and checks what still reaches the
 * conversation. Both tests get their set-up from receiving: an OpenClaw conversation looks after
 * one pull request, and a separate application process takes over the data folder. The paths in
 * calls are the ones disturbed, through the service's control. Comments go in at the service and
 * are looked for at the far end, in the transcript.
 */
import { randomBytes } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import type { EventList } from '../../app/lib/contracts/artifacts/event-views.js';
import { startService, type LocalService } from '../../service/server.js';
import { startApplicationProcess } from '../support/application.js';
import { placeBridge } from '../support/programs.js';
import { agentsIn, connectedOpenClaw } from '../support/agents/application.js';
import { hurriedClock } from '../support/hurried-clock.js';
import { temporaryFolder } from '../support/temporary.js';
import { testVault } from '../support/vault.js';

const url = 'https://github.com/ann/garden/pull/7';

/** All that a comment needs on its way. */
const calls = [
  'GET /api/v1/github-signals',
  'POST /api/v1/github-signals/received',
  'GET /api/v1/dispatches',
  'POST /api/v1/dispatches/received',
  'POST /api/v1/dispatches/receipts',
  'POST /api/v1/push-ticket',
];

/** The next answers get lost, come twice and come late. */
function disturb({ control }: LocalService) {
  control.disconnect();
  for (const path of calls) {
    control.fail({ path, fault: { drop: true } });
    control.fail({ path, fault: { repeat: true } });
    const held = control.hold({ path });
    // Nobody awaits this chain, so disturb returns at once. Each held path is let go half a second
    // after a request has reached it, while the test is already polling.
    void held.reached.then(() => setTimeout(held.release, 500));
  }
}

/** An application that receives for a conversation, and a clock that it shares with its programs. */
async function receiving() {
  const state = temporaryFolder();
  // The application that sets things up and the process that follows it share this key, as they
  // share the data folder.
  const vaultKey = randomBytes(32);
  const service = await startService({ state });
  onTestFinished(service.stop);
  const { openclaw, application } = await connectedOpenClaw({ service, vault: testVault(vaultKey) });
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  // The first application has to be gone before the process below starts on the same data folder.
  await application.quit();

  const clock = hurriedClock();
  const environment = { ...agentsIn(openclaw.home), ...clock.environment };
  const started = await startApplicationProcess(service, application.dataFolder, vaultKey, environment);
  await placeBridge(started.applicationFolder);
  const ask = async (...request: Parameters<typeof started.ask>) => (await started.ask(...request)).answer;
  await ask('start');
  // Push must be connected before a test begins to disturb anything, otherwise the set-up itself
  // would meet the faults.
  await expect.poll(() => ask('status')).toMatchObject({ pushState: 'connected' });
  const prompts = async () => (await openclaw.transcript(chat)).map(({ message }) => message);
  return { state, service, clock, ask, prompts };
}

test('answers that get lost, come late or come twice cost no comment, and bring none twice', async () => {
  const { service, clock, ask, prompts } = await receiving();
  clock.run(5);
  const comments: string[] = [];
  const outcomes = async () => {
    const { items } = (await ask('api', '/api/v1/events?limit=50')) as EventList;
    // The result keeps the order of comments. One that hasn't arrived gives undefined, which is
    // not 'done', so the poll goes on.
    return comments.map((text) => items.find((event) => event.text === text)?.targets[0]?.status);
  };
  for (const text of ['Please water the roses.', 'And the lilies.']) {
    disturb(service);
    comments.push(text);
    service.control.comment({ url, text, author: 'bob' });
    // The second round expects ['done', 'done'], so the first comment has to keep its state too.
    await expect.poll(outcomes).toEqual(comments.map(() => 'done'));
  }
  const heard = await prompts();
  // Counts the prompts that contain each text: 0 would be a lost comment, 2 one that was delivered
  // twice.
  expect(comments.map((text) => heard.filter((prompt) => prompt.includes(text)).length)).toEqual([1, 1]);
});

test('after ten minutes without the service, all that waited there arrives by itself', async () => {
  const { state, service: first, clock, ask, prompts } = await receiving();
  // Nobody has fetched it yet when the service goes.
  for (const path of calls) first.control.fail({ path, fault: { status: 502, body: '' }, times: 1000 });
  first.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  await first.stop();
  await clock.pass(10);
  // The application has to stay up and report no runtime error while its service is gone; only the
  // count of retries shows the trouble.
  const waiting = await ask('status');
  expect(waiting).toMatchObject({ running: true, paused: false, runtimeError: '' });
  expect(waiting.pushHealth.retryAttempt).toBeGreaterThan(9);

  // The same state folder carries the first comment over from the stopped service to this one.
  const second = await startService({ state });
  onTestFinished(second.stop);
  second.control.comment({ url, text: 'And the lilies.', author: 'bob' });
  clock.run(10);
  // Nothing asks the application to fetch. The s flag lets the dot cross line breaks, and the
  // pattern wants the roses, which waited, before the lilies.
  await expect.poll(async () => (await prompts()).join()).toMatch(/roses.*lilies/s);
});
