/*
 * Takes OpenClaw, Claude Code and Codex, as really installed programs, along the common road of
 * takeTheRoad and then through situations of their own. The road hands back the agent and the
 * helpers that bind a conversation to a number and deliver a comment under it. A delivery
 * therefore relies on the binding before it, and the steps of a test share one agent and must keep
 * their order. finish comes last in all three.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { installClaudeCode } from './agents/claude-code.js';
import { installCodex } from './agents/codex.js';
import { installOpenClaw } from './agents/openclaw.js';
import { takeTheRoad } from './road.js';

test('openclaw', async () => {
  const { agent, step, bind, deliver, finish } = await takeTheRoad('openclaw', installOpenClaw);
  await step('a comment waits for a gateway that is away', async () => {
    await agent.stop();
    // Kept as a promise, since the gateway that the comment waits for only comes back in the next
    // line. Awaiting it here would hold up that start.
    const delivered = deliver(1, 'Is anybody there?');
    await agent.start();
    await delivered;
  });
  await step('the tools are there under the profile "coding"', async () => {
    await agent.stop();
    // Written between stop and start, because the gateway has to be started anew with the changed
    // settings.
    agent.configure({ tools: { profile: 'coding' } });
    await agent.start();
    await bind(await agent.open(), 2);
  });
  await finish();
});

test('claude-code', async () => {
  const road = await takeTheRoad('claude-code', installClaudeCode);
  const { agent, conversation, step, say, turn, bind, deliver, deliverAfterTrouble, finish } = road;
  await step('the open terminal knows the feedback', async () => {
    expect((await say(conversation, 'What happened?')).heard.join()).toContain('water the roses');
  });
  await conversation.close();
  await step('the terminal is closed', () => deliver(1, 'Nobody is here.'));
  await step('the user has pressed Escape, or the turn has failed', async () => {
    const other = await agent.open();
    await bind(other, 2);
    await deliverAfterTrouble(other, 2);
    await other.close();
  });
  await step('the conversation has no terminal', async () => {
    await agent.begin('Look after https://github.com/ann/garden/pull/4');
    // Number 4 has no bind of its own: the message names the pull request, and its turn is awaited
    // before the delivery.
    await turn('pull/4');
    await deliver(4, 'In the background.');
  });
  await step('the agent has gone to another folder', async () => {
    const other = await agent.open();
    await bind(other, 3);
    mkdirSync(join(agent.garden, 'build'));
    // The folder must exist before this call, and the installer's settings allow Bash commands
    // with cd, so no question interrupts it. The terminal is then closed, and the comment has to
    // find the conversation all the same.
    await say(other, 'Call Bash {"command":"cd build"}');
    await other.close();
    await deliver(3, 'In the project.');
  });
  await finish();
});

test('codex', async () => {
  const road = await takeTheRoad('codex', installCodex);
  const { agent, conversation, step, bind, deliver, deliverAfterTrouble, finish } = road;
  await step('the user has pressed Escape, or the turn has failed', () => deliverAfterTrouble(conversation, 1));
  await conversation.close();
  await step('the terminal is closed', () => deliver(1, 'Nobody is here.'));
  await step('the terminal runs without the app server', async () => {
    // The additional arguments end up on the command line of codex, which makes this terminal
    // differ from the one opened on the road.
    const apart = await agent.open('-c', 'model_reasoning_effort=high');
    await bind(apart, 2);
    await deliver(2, 'To the one apart.');
    await apart.close();
  });
  await finish();
});
