import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { applicationWithAgent } from '../support/agent-application.js';
import { installClaude } from '../support/claude.js';

const url = 'https://github.com/ann/garden/pull/7';

test('feedback reaches the conversation that made the work, and its answer closes the delivery', async () => {
  const { service, agent, application, ask, receipts } = await applicationWithAgent('claude-code', installClaude);
  const [found] = await ask('scan');
  expect(found).toMatchObject({ kind: 'cli', installed: false });
  const { connectionId } = await ask('add', { candidateId: found.id });

  const conversation = await agent.open();
  const { steps } = await conversation.say(`Look after ${url}`);
  expect(steps).toMatchObject([{ answer: { status: 'verified' } }]);
  expect(await ask('list')).toMatchObject([{ connectionId, kind: 'cli', ready: true }]);

  await application.tavirn.start();
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  const delivered = () => agent.transcript(conversation.id)[1];
  await expect.poll(delivered).toBeDefined();
  expect(delivered()!.message).toContain('Please water the roses.');
  expect(delivered()!.steps.at(-1)).toMatchObject({ answer: { status: 'complete' } });
  expect(receipts()).toMatchObject([{ complete: true, operations: { answer: { status: 'confirmed' } } }]);
  const outcomes = () => service.control.seen().filter(({ call }) => call.endsWith('/receipts'))[0];
  await expect.poll(outcomes).toMatchObject({ data: { items: [{ action: 'ack' }] } });
});

test('adding it again brings back what got lost, and nothing else changes', async () => {
  const { agent, ask } = await applicationWithAgent('claude-code', installClaude);
  const add = async () => ask('add', { candidateId: (await ask('scan'))[0].id });
  const { connectionId } = await add();
  expect(await add()).toEqual({ connectionId, existing: true });
  rmSync(agent.files.settings);
  expect(await add()).toEqual({ connectionId, existing: true });
  const conversation = await agent.open();
  expect(await conversation.say(`Look after ${url}`)).toMatchObject({ steps: [{ answer: { status: 'verified' } }] });
});
