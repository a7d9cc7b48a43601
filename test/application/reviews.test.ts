/*
 * Takes reviews from the request to the answered feedback. An agent asks for a round in its
 * conversation, or the user creates one for it; a reviewer posts to the invitation address, and
 * the agent's reply comes back with the feedback. The first two tests get their computer from
 * receivingConversation, which also gives them invite and onRound bound to that conversation and
 * its authorization revision. The last test begins on the user's side and checks that the agent is
 * led to the same round.
 */
import { expect, test } from 'vitest';
import type { RoundInvitation } from '../../app/lib/contracts/sources/reviews.js';
import type { Turn } from '../../service/agents/script.js';
import { installClaude, installCodex, installDsh, installHermes, installOpenCode } from '../support/agents/agents.js';
import { applicationWithAgent, connectedOpenClaw } from '../support/agents/application.js';
import { hugePixel, pixel } from '../support/signals.js';

const website = 'https://garden.example/';

interface Conversation {
  say(message: string): Promise<Partial<Turn>>;
  close(): Promise<void>;
}
/**
 * Derived from the helper's own parameter, so that the installers of different agents fit into one
 * table as long as what they install can open a conversation.
 */
type Install = Parameters<typeof applicationWithAgent<{ open(): Promise<Conversation> }>>[0];

/**
 * This agent's open takes an argument; fixing it to 'web' gives it the same shape as the others.
 */
const installWorkbench: Install = async (place) => {
  const { open } = await installDsh(place);
  return { open: () => open('web') };
};

/** A conversation on a computer that receives feedback. */
async function receivingConversation(runtime = 'claude-code', install: Install = installClaude) {
  // The runtime and the installer have to belong together: one chooses the panel, the other puts
  // the agent in place.
  const computer = await applicationWithAgent(install, { macOS: runtime === 'opencode' });
  const { agent, application, panelOf } = computer;
  const ask = panelOf(runtime);
  // An agent has to be found by the scan before it can be added, as adding goes by the id of the
  // candidate.
  const [found] = await ask('scan');
  await ask('add', { candidateId: found!.id });
  const conversation = await agent.open();
  await conversation.say('Look after https://github.com/ann/garden/pull/7');
  await application.tavirn.start();
  // Reviews need a connected receiver; without one, creating a round is refused with
  // review_receiver_not_ready, as the last test shows.
  await expect.poll(async () => (await application.status()).pushState).toBe('connected');

  const { authorizationRevision: authorization_revision } = await application.status();
  return {
    ...computer,
    conversation,
    /** The agent asks in the middle of its turn. */
    async invite() {
      // The result of the request is the first step of the turn, with either an answer or an error
      // in it.
      const { steps } = await conversation.say(`Please invite people to ${website}`);
      return steps![0] as { answer?: RoundInvitation; error?: string };
    },
    onRound: <Action extends 'overview' | 'close' | 'reopen'>(action: Action, round: string) =>
      application.tavirn.browserReviews({ action, round, authorization_revision }),
  };
}

test('an agent that asks for a review gets one, and the same one again, whichever answer got lost', async () => {
  const { service, application, invite, onRound } = await receivingConversation();
  // Drops the connection for one step of a round, so that the caller gets no answer. The step is
  // the end of the path: 'reopen' gives /api/collaboration/v1/spaces/:id/reopen.
  const lose = (step: string) =>
    service.control.fail({ path: `/api/collaboration/v1/spaces/:id/${step}`, fault: { drop: true } });
  lose('activate');
  const { answer: first } = await invite();
  const { answer: again } = await invite();
  expect(again).toMatchObject({ roundId: first!.roundId, reused: true });
  expect((await fetch(again!.inviteUrl)).status).toBe(200);
  expect(await application.tavirn.browserReviews({ action: 'list' })).toMatchObject([
    { id: first!.roundId, active: 1 },
  ]);

  await onRound('close', first!.roundId);
  expect(await (await fetch(again!.inviteUrl)).text()).toContain('ended');
  lose('reopen');
  // The lost answer reaches the caller as an error, yet asking again for the same round has to
  // succeed and not trip over the first attempt.
  await expect(onRound('reopen', first!.roundId)).rejects.toThrow();
  expect(await application.tavirn.browserReviews({ action: 'list' })).toMatchObject([{ active: 3 }]);
  expect(await onRound('reopen', first!.roundId)).toMatchObject({ state: 'active' });
  expect(await invite()).toMatchObject({ answer: { roundId: first!.roundId, reused: true } });
});

test.each<[string, Install, stays?: boolean]>([
  ['claude-code', installClaude],
  ['codex', installCodex],
  ['hermes', installHermes],
  ['deepseek-harness', installWorkbench, true],
  ['opencode', installOpenCode, true],
])('what a reviewer writes and shows is answered by the conversation of %s that asked', async (...given) => {
  const [runtime, install, stays] = given;
  const { application, conversation, invite } = await receivingConversation(runtime, install);
  const { answer: invitation } = await invite();
  // Without the third value in its row, the conversation is closed before any feedback arrives, so
  // the reply can't depend on its being open.
  if (!stays) await conversation.close();
  const send = async (text: string, image: string) => {
    const form = new FormData();
    // The image is a data URL, and the part after the comma is its Base64 content:
    // 'data:image/png;base64,AAAA' leaves 'AAAA'.
    const picture = new File([Buffer.from(image.split(',')[1]!, 'base64')], 'roses.png', { type: 'image/png' });
    for (const [name, value] of Object.entries({ author: 'Ana', url: website, text, picture })) form.set(name, value);
    await fetch(invitation!.inviteUrl, { method: 'POST', body: form });
  };
  await send('Larger roses', pixel);

  const { authorizationRevision: authorization_revision } = await application.status();
  const round = { round: invitation!.roundId, authorization_revision };
  const { tavirn } = application;
  const feedback = () => tavirn.browserReviews({ action: 'feedback', ...round, newest: true, limit: 20 });
  await expect
    .poll(feedback)
    .toMatchObject({ items: [{ description: 'Larger roses', reply: { text: expect.stringContaining('changed') } }] });
  const picture = async () => {
    // The newest feedback comes first, so this is the piece that was sent last.
    const { id } = (await feedback()).items[0]!;
    return (await tavirn.browserReviews({ action: 'feedback-image', ...round, feedback: id })).data;
  };
  expect(await picture()).toBe(pixel);
  await send('Even larger ones', hugePixel);
  // Had the second feedback been turned away as a whole, the first would still be the newest and
  // its picture would come back here.
  expect(await picture()).toBe('');
  // The agent still works on it, and Tavirn waits for the end of that.
  await application.quit();
});

test('the user starts a review for a conversation, and finds it there', async () => {
  const { openclaw, application } = await connectedOpenClaw();
  const { tavirn } = application;
  const chat = await openclaw.open({ name: 'garden' });
  await openclaw.say(chat, 'Look after https://github.com/ann/garden/pull/7');
  const conversations = async () => (await tavirn.relationships({ action: 'list' })).items;
  await expect.poll(conversations).toHaveLength(1);
  const conversation_id = (await conversations())[0]!.id;

  const { authorizationRevision: authorization_revision } = await application.status();
  // Both calls to create send the same request_id, so the attempt that is refused must not use it
  // up for the one that follows.
  const wishes = { conversation_id, authorization_revision, request_id: 'dialog', title: 'Garden', sites: website };
  const create = () => tavirn.browserReviews({ action: 'create', ...wishes });
  await expect(create()).rejects.toThrow('review_receiver_not_ready');
  await tavirn.start();
  await expect.poll(async () => (await application.status()).pushState).toBe('connected');
  const { roundId } = await create();
  expect(await conversations()).toMatchObject([{ reviews: [{ id: roundId, title: 'Garden', active: 1 }] }]);
  // The agent knows it as its own.
  const { steps } = await openclaw.say(chat, `Please invite people to ${website}`);
  expect(steps).toMatchObject([{ answer: { inviteUrl: expect.stringContaining('/collaborate/join?invite=') } }]);
  // Still one round after the agent has asked as well: it was given the user's round, not a second
  // one.
  expect(await tavirn.browserReviews({ action: 'list' })).toHaveLength(1);
});
