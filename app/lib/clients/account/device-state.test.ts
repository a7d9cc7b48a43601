/*
 * Tests switching a device on before it receives, with a mocked call, and pausing it, against a
 * real service started for the test.
 */
import { expect, test, vi } from 'vitest';
import { startService } from '../../../../service/server.js';
import { createDeviceStateClient, enableReceiving } from './device-state.js';
import { request } from '../transport.js';

// With version 2 `manual` makes no difference: a disabled device fails with `login_required`. With
// version 1 a disabled device is switched on if `manual` is true, which takes the second call.
test.each([
  [undefined, false, true, undefined, []],
  [1, false, false, 'device_disabled', ['/api/v1/account']],
  [1, false, true, undefined, ['/api/v1/account', '/api/v1/device-state']],
  [1, true, false, undefined, ['/api/v1/account']],
  [2, true, false, undefined, ['/api/v1/device-state']],
  [2, false, true, 'login_required', ['/api/v1/device-state']],
])('version %s, enabled %s, manual %s', async (deviceStateVersion, enabled, manual, failure, calls) => {
  // One answer serves both paths, since either is read at `device.enabled`.
  const call = vi.fn(async (): Promise<any> => ({ device: { enabled } }));
  const result = enableReceiving({ deviceStateVersion }, manual, call);
  if (failure) await expect(result).rejects.toThrow(failure);
  else await result;
  expect(call.mock.calls.map(([path]: unknown[]) => path)).toEqual(calls);
});

test('a device is paused at the service without a login', async () => {
  const service = await startService();
  const owner = { baseURL: service.address, key: service.control.newKey(), deviceId: 'one' };
  const client = createDeviceStateClient({ request });
  try {
    // Without known capabilities nothing is sent.
    await client.pause(undefined, owner);
    expect(service.control.seen()).toEqual([]);
    await client.pause({ deviceStateVersion: 1 }, owner);
    // Reads the state back from the service itself, under the same device id.
    const state = await request(owner.baseURL, owner.key, '/api/v1/device-state', undefined, 'one');
    expect(state).toEqual({ device: { enabled: false } });
  } finally {
    await service.stop();
  }
});
