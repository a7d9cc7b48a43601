import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { codexInstallation } from '../../../../../test/support/agents/installations.js';
import { codeOf } from '../../../contracts/failure.js';
import { createRuntimeDriver } from '../driver/driver.js';

async function begin() {
  const { codex, install, fallSilent } = await codexInstallation();
  const manifest = await install();
  const { instanceId, profile } = manifest;
  const start = Date.now();
  // Five times as fast: it takes its time to say again what it has said before.
  const now = () => start + (Date.now() - start) * 5;
  const driver = createRuntimeDriver({ environment: () => ({ PATH: process.env.PATH }), now, wait: pause });
  const order = (id: string, reference: string) => ({
    context: { runtime: 'codex', instanceId, profile, host: 'desktop', conversationRef: id, sessionRef: id } as const,
    reference: reference.repeat(64),
    message: 'Feedback',
  });
  return { codex, manifest, driver, order, fallSilent };
}

test('tells when Codex waits for its user, and when it lost a message with its app server', async () => {
  const { codex, manifest, driver, order, fallSilent } = await begin();
  await codex.setScript([{ when: 'Feedback', steps: [{ tool: 'tavirn_reply', input: { action: 'complete' } }] }]);
  const { id, say } = await codex.openInApplication();
  await say('Hello');
  await expect.poll(() => codex.transcript(id)).toHaveLength(1);
  const delivery = order(id, 'a');
  const state = () => driver.checkRuntime(manifest, delivery.context).then(() => 'ready', codeOf);
  await expect.poll(state).toBe('ready');

  fallSilent();
  expect(await driver.send(manifest, delivery)).toMatchObject({ status: 'pending' });
  const news = { status: 'pending', error: 'runtime_waiting_user' };
  await expect.poll(() => driver.observe(manifest, delivery)).toEqual(news);
  expect(await state()).toBe('runtime_busy');

  await codex.stopAppServer({ abruptly: true });
  // Asking brings up another one, which has nothing open.
  expect(await state()).toBe('codex_desktop_thread_not_loaded');
  expect(await driver.observe(manifest, delivery)).toMatchObject({ error: 'execution_outcome_unknown' });
});
