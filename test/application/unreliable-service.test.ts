import { expect, test } from 'vitest';
import type { EventList } from '../../app/lib/contracts/artifacts/event-views.js';
import type { LocalService } from '../../service/server.js';
import { connectedOpenClaw } from '../support/connected-openclaw.js';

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
    void held.reached.then(() => setTimeout(held.release, 500));
  }
}

test('answers that get lost, come late or come twice cost no comment, and bring none twice', async () => {
  const { service, openclaw, application } = await connectedOpenClaw();
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, `Look after ${url}`);
  await application.tavirn.start();

  const comments: string[] = [];
  const outcomes = async () => {
    const { items } = (await application.tavirn.api('/api/v1/events?limit=50')) as EventList;
    return comments.map((text) => items.find((event) => event.text === text)?.targets[0]?.status);
  };
  for (const text of ['Please water the roses.', 'And the lilies.']) {
    disturb(service);
    comments.push(text);
    service.control.comment({ url, text, author: 'bob' });
    await expect.poll(outcomes, { timeout: 30_000 }).toEqual(comments.map(() => 'done'));
  }
  const prompts = (await openclaw.transcript(chat)).map(({ message }) => message);
  expect(comments.map((text) => prompts.filter((prompt) => prompt.includes(text)).length)).toEqual([1, 1]);
}, 80_000);
