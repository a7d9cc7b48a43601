/*
 * Follows receiving from a start that is refused for want of an agent to a second run that takes
 * it up by itself. The agent is written into the stored profile between the runs, after the first
 * has quit. In the second run a scripted bridge prints status lines, and the test checks what
 * becomes of them in the tray and the notices.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { localService } from '../support/account.js';
import { changeStoredProfile, readStoredProfile, startApplication } from '../support/application.js';
import { scriptedBridge } from '../support/bridge/scripted-bridge.js';

const integration = { installed: true, version: 2, enabled: true, installationId: 'one' };

/** OpenClaw says that all is well. */
vi.mock(import('../../app/composition/openclaw.js'), async (original) => {
  // The real composition is built and two methods of its integration are overwritten, so the rest
  // of it still runs.
  const { composeOpenClaw } = await original();
  return {
    composeOpenClaw(needs) {
      const openclaw = composeOpenClaw(needs);
      Object.assign(openclaw.integration, { execute: async () => integration, keepInspected: async () => {} });
      return openclaw;
    },
  };
});

test('receiving needs an agent, and then goes on from one start of the application to the next', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  await expect(first.tavirn.start()).rejects.toThrow('available_agent_required');
  expect(await first.status()).toMatchObject({ running: false, paused: true, receivingFailure: { state: 'error' } });
  await first.quit();
  await changeStoredProfile(first, { agent: '/bin/openclaw', integration, paused: false, onboardingComplete: true });

  // Holding the service status gives the test time to put the scripted bridge in place before it
  // is needed.
  const held = service.control.hold({ path: '/api/service-status' });
  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  // Without an address, a device or the key in the environment, the script reports the stage
  // 'request' instead of 'receive'.
  scriptedBridge(join(second.shell.app.applicationFolder, 'bin/bridge')).runs(`
    if (process.argv[2] === 'version') process.exit();
    const { url, device_id } = JSON.parse(require('node:fs').readFileSync(process.argv[3], 'utf8'));
    const complete = url && device_id && process.env.TAVIRN_API_KEY;
    say({ module: 'service', status: 'healthy', stage: complete ? 'receive' : 'request' });
    say({ module: 'push', status: 'connected' });
    say({ module: 'native-approval', runtime: 'codex', status: 'waiting', batch_id: 'a'.repeat(64) });
    say({ module: 'delivery', status: 'unconfirmed' });
  `);
  held.release();
  await expect.poll(() => second.tray?.tooltip).toBe('Tavirn · Receiving events');
  // Four lines lead to exactly two notices: the healthy service and the connected push raise none.
  expect(second.done.notices).toMatchObject([
    { title: 'Codex Awaiting authorization' },
    { title: 'Delivery needs verification' },
  ]);
  const [account] = readdirSync(join(second.dataFolder, 'spaces'));
  const configuration = readFileSync(join(second.dataFolder, 'spaces', account!, 'bridge.json'), 'utf8');
  // The bridge gets the key through its environment, so the configuration file must not hold it.
  expect(configuration).not.toContain((await readStoredProfile(second)).key);

  await second.tavirn.stop();
  expect(await second.status()).toMatchObject({ running: false, paused: true, stoppedByUser: true, runtimeError: '' });
});
