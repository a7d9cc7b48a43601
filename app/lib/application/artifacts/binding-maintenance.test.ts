/*
 * Takes one pending binding through three syncs that build on each other: without a bridge, with a
 * bridge while an agent's operation is held, and with both obstacles gone. The count of requests
 * shows whether a sync went ahead, and the log shows how its failure is told.
 */
import { expect, test } from 'vitest';
import { localService } from '../../../../test/support/account.js';
import { knownDevice } from '../../../../test/support/device.js';
import { bindingName, testBinding } from '../../../../test/support/store/bindings.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ProfileView } from '../../contracts/profile.js';
import { readArtifactBindingByID, saveArtifactBinding } from '../../repositories/artifacts/artifact-store.js';
import { createOperationCoordinator, desktopOperationPolicy } from '../coordination/operation-coordinator.js';
import { createBindingMaintenance } from './binding-maintenance.js';

test('open bindings are asked about only while feedback is received and no agent is served', async () => {
  const { identity, send } = await knownDevice(await localService());
  const statePath = `${temporaryFolder()}/bridge.json.state`;
  saveArtifactBinding(statePath, { ...testBinding(0, { status: 'pending' }), device_id: identity.device });
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const logged: unknown[] = [];
  // Read through receiver at each sync, so setting it later is enough to let the next one through.
  let bridge: object | null = null;
  let asked = 0;
  const sync = createBindingMaintenance({
    account: { profile: { deviceId: identity.device } as ProfileView, epoch: 1 },
    receiver: () => ({ bridge, stopping: false, deviceCapabilities: { artifactBindingsVersion: 1 } }),
    operations,
    loginSession: { state: { connected: true, rejected: false, revision: 1 } },
    accountBinding: () => 'account',
    statePath: () => statePath,
    quitting: () => false,
    api(endpoint, data) {
      asked++;
      return send(endpoint, data);
    },
    log: async (...line) => void logged.push(line),
  });

  await sync();
  bridge = {};
  // Stands for an agent's running call. Until its release, a sync returns at once and does not
  // wait for it.
  const release = operations.acquire('origin');
  await sync();
  release();
  expect(asked).toBe(0);

  // The service refuses what no device has signed, and the next time is as good as this one.
  await sync();
  expect(asked).toBe(1);
  expect(logged).toEqual([['runtime', '产物关联等待核对', { error: 'plugin_operation_failed' }]]);
  // The failure is not one of the final ones, so the record stays open for the next sync.
  expect(readArtifactBindingByID(statePath, bindingName(0))!.origin.status).toBe('pending');
  // Nothing is left held, although the request failed.
  expect(operations.activeRegistrations).toBe(0);
});
