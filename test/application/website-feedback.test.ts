/*
 * Sends remarks about a website as a visitor's page would, and checks that an agent answers them.
 * The two with… helpers reduce OpenClaw and the other agents to one Conversation, so that invite
 * and the tests need not know which agent they talk to. invite has the conversation look after a
 * pull request, starts Tavirn and gets an invitation address; write posts a remark there and
 * returns the page where the answer is read. The tests count turns, and invite has already used
 * two.
 */
import { expect, test } from 'vitest';
import type { RoundInvitation } from '../../app/lib/contracts/sources/reviews.js';
import type { TakenStep, Turn } from '../../service/agents/script.js';
import { installClaude, installCodex, installHermes } from '../support/agents/agents.js';
import { applicationWithAgent, connectedOpenClaw } from '../support/agents/application.js';
import type { RunningApplication } from '../support/application.js';

const website = 'https://garden.example/';
const pull = 'https://github.com/ann/garden/pull/7';

interface Conversation {
  say(message: string): Promise<Pick<Turn, 'steps'>>;
  /** What came to it later included. */
  turns(): Promise<Turn[]> | Turn[];
}

interface Native {
  open(): Promise<{ id: string; say: Conversation['say'] }>;
  transcript(id: string): Promise<Turn[]> | Turn[];
}

async function withOpenClaw() {
  const { openclaw, ...computer } = await connectedOpenClaw();
  const chat = await openclaw.open({ name: 'garden' });
  const conversation: Conversation = {
    say: (message) => openclaw.say(chat, message),
    turns: () => openclaw.transcript(chat),
  };
  return { ...computer, openclaw, conversation };
}

/**
 * Returns a function, so nothing is installed until the test that needs this agent calls it.
 */
const withNative = (runtime: string, install: (place: any) => Promise<Native>) => async () => {
  const { agent, panelOf, ...computer } = await applicationWithAgent(install);
  const ask = panelOf(runtime);
  // The agent has to be found by a scan before it can be added; the first candidate is taken.
  await ask('add', { candidateId: (await ask('scan'))[0]!.id });
  const { id, say } = await agent.open();
  const conversation: Conversation = { say, turns: () => agent.transcript(id) };
  return { ...computer, conversation };
};

async function invite({ tavirn, status }: RunningApplication, { say }: Conversation): Promise<string> {
  await say(`Look after ${pull}`);
  await tavirn.start();
  // The invitation is only asked for once push is connected, so later remarks have a way to the
  // application.
  await expect.poll(async () => (await status()).pushState).toBe('connected');
  const { steps } = await say(`Please invite people to look at ${website}`);
  const [{ answer }] = steps as [TakenStep & { answer?: RoundInvitation }];
  // The steps are given as the message, so a failure shows what the agent did instead of inviting.
  expect(answer, JSON.stringify(steps)).toMatchObject({ inviteUrl: expect.any(String) });
  return answer!.inviteUrl;
}

/** As the page does it. Gives the address at which the answer will stand. */
async function write(invitation: string, text: string): Promise<string> {
  const body = new FormData();
  const written = { author: 'Ana', url: `${website}roses`, quote: 'Red', text };
  for (const [name, value] of Object.entries(written)) body.set(name, value);
  body.set('picture', new Blob(['pink'], { type: 'image/png' }), 'roses.png');
  // fetch follows redirects, and url is the address where it ended, not the one posted to.
  return (await fetch(invitation, { method: 'POST', body })).url;
}

const answered = 'I have changed what you asked for';
const read = async (address: string) => (await fetch(address)).text();
const patience = { timeout: 60_000 };

test.each([
  ['OpenClaw', withOpenClaw],
  ['Claude Code', withNative('claude-code', installClaude)],
  ['Codex', withNative('codex', installCodex)],
  ['Hermes', withNative('hermes', installHermes)],
])('%s looks at the picture that somebody sends, and its answer stands beside the remark', async (_name, start) => {
  const { application, conversation } = await start();
  const page = await write(await invite(application, conversation), 'They are pink.');
  await expect.poll(() => read(page), patience).toContain(answered);

  await expect.poll(() => conversation.turns()).toHaveLength(3);
  // Turns 0 and 1 are the two messages from invite, so the delivered remark is at index 2.
  const delivered = (await conversation.turns())[2]!;
  expect(delivered.message).toContain('They are pink.');
  expect(delivered.steps).toMatchObject([
    { answer: { url: expect.stringMatching(/^https:\/\/\w{32}\.storage\.tavirn\.example\//) } },
    { answer: { saved: true } },
  ]);
});

test('comments and remarks come one after the other, and the application stays for the last answer', async () => {
  const { service, application, conversation } = await withOpenClaw();
  const invitation = await invite(application, conversation);
  // Holding the reply to the comment keeps the third turn unfinished while the remarks come in.
  const replying = service.control.hold({ path: '/api/v1/artifact-bindings/reply' });
  service.control.comment({ url: pull, text: 'Why?' });
  await replying.reached;
  for (const text of ['One', 'Two', 'Three']) service.control.remark({ invitation, text, author: 'Ana' });
  // That nothing more arrives can't be polled for, so the test gives a wrong delivery a second to
  // show itself. Two turns from invite and the comment make 3.
  await new Promise((done) => setTimeout(done, 1000));
  expect(await conversation.turns()).toHaveLength(3);
  replying.release();
  // One, Two and Three get a turn apiece after the release: 3 + 3 = 6.
  await expect.poll(() => conversation.turns(), patience).toHaveLength(6);

  const looking = service.control.hold({ path: '/api/collaboration/v1/spaces/:id/feedback/:id/image' });
  const page = await write(invitation, 'They are pink.');
  await looking.reached;
  // Not awaited yet, because the image must be released while the application is already quitting.
  const ended = application.quit();
  await new Promise((done) => setTimeout(done, 1000));
  looking.release();
  await ended;
  // Read once, without polling: the answer has to be there by the time quit has resolved.
  expect(await read(page)).toContain(answered);
  expect(await conversation.turns()).toHaveLength(7);
});
