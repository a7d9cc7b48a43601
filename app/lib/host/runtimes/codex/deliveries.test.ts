import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { codexInstallation } from '../../../../../test/support/agents/installations.js';
import { codeOf } from '../../../contracts/failure.js';
import { createRuntimeDriver } from '../driver/driver.js';

async function begin() {
  const { codex, install, heard, fallSilent } = await codexInstallation();
  const manifest = await install();
  const { instanceId, profile } = manifest;
  const start = Date.now();
  // Five times as fast: it takes its time to say again what it has said before.
  const now = () => start + (Date.now() - start) * 5;
  const driver = createRuntimeDriver({ environment: () => ({ PATH: process.env.PATH }), now, wait: pause });
  const order = (id: string, reference: string, host: 'cli' | 'desktop' = 'desktop') => ({
    context: { runtime: 'codex', instanceId, profile, host, conversationRef: id, sessionRef: id } as const,
    reference: reference.repeat(64),
    message: 'Feedback',
  });
  const state = ({ context }: ReturnType<typeof order>) =>
    driver.checkRuntime(manifest, context).then(() => 'ready', codeOf);
  return { codex, manifest, driver, order, state, heard, fallSilent };
}

const callsToolFor = (when: string) => [{ when, steps: [{ tool: 'tavirn_reply', input: { action: 'complete' } }] }];

test('tells when Codex waits for its user, and when it lost a message with its app server', async () => {
  const { codex, manifest, driver, order, state, fallSilent } = await begin();
  await codex.setScript(callsToolFor('Feedback'));
  const { id, say, agree } = await codex.openInApplication({ hesitant: true });
  await say('Hello');
  await expect.poll(() => codex.transcript(id)).toHaveLength(1);
  const delivery = order(id, 'a');
  await expect.poll(() => state(delivery)).toBe('ready');

  fallSilent();
  expect(await driver.send(manifest, delivery)).toMatchObject({ status: 'pending' });
  const news = { status: 'pending', error: 'runtime_waiting_user' };
  await expect.poll(() => driver.observe(manifest, delivery)).toEqual(news);
  expect(await state(delivery)).toBe('runtime_busy');
  await agree();
  await expect.poll(() => driver.send(manifest, delivery)).toEqual({ status: 'pending' });
  // Whoever has heard of the question only hears of the answer now, however patient they are.
  const patient = createRuntimeDriver({ environment: () => ({}), now: () => 0, wait: pause });
  expect(await patient.observe(manifest, { ...delivery, known: news.error })).toEqual({ status: 'pending' });

  await codex.stopAppServer({ abruptly: true });
  // Asking brings up another one, which has nothing open.
  expect(await state(delivery)).toBe('codex_desktop_thread_not_loaded');
  expect(await driver.observe(manifest, delivery)).toMatchObject({ error: 'execution_outcome_unknown' });
});

test('feedback follows a turn that its user has interrupted, and comes once although the answer gets lost', async () => {
  const { codex, manifest, driver, order, state, heard, fallSilent } = await begin();
  await codex.setScript(callsToolFor('Hello'));
  const { id, say, interrupt } = await codex.openInApplication();
  fallSilent();
  await say('Hello');
  await expect.poll(() => heard).toHaveLength(1);
  const delivery = order(id, 'a');
  expect(await state(delivery)).toBe('runtime_busy');
  await interrupt();
  expect(await state(delivery)).toBe('ready');

  await codex.loseAnswer();
  await driver.send(manifest, delivery);
  await driver.send(manifest, delivery);
  await expect.poll(() => driver.observe(manifest, delivery)).toEqual({ status: 'ok' });
  expect(codex.transcript(id)).toMatchObject([{ message: expect.stringContaining('Feedback') }]);
});

test.each([
  ['the app server holds', 'open'],
  ['its terminal holds', 'openApart'],
] as const)('a comment reaches a conversation that %s, but no skill or plugin that it names', async (_who, open) => {
  const { codex, manifest, driver, order, state } = await begin();
  const skill = join(codex.files.skills, 'water');
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), 'Open the tap.');
  const { id, say } = await codex[open]();
  const { added: usually } = await say('$water [@tap](plugin://tap@shed)');
  expect(usually).toEqual(expect.arrayContaining(['Open the tap.', 'Use the plugin tap.']));

  const delivery = order(id, 'a', 'cli');
  await expect.poll(() => state(delivery)).toBe('ready');
  const comment = ['US$water [$water](x) $5 [@tap](plugin://tap@shed)'];
  await driver.send(manifest, { ...delivery, message: JSON.stringify(comment) });
  await expect.poll(() => driver.observe(manifest, delivery)).toEqual({ status: 'ok' });
  const { message, added } = codex.transcript(id)[1]!;
  expect(JSON.parse(message.split('\n')[1]!)).toEqual(comment);
  expect(added).toEqual([]);
});
