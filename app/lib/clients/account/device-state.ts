import type { ServiceCall } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';
import { cancelledBy, deadline, type Fetcher } from '../../infrastructure/http.js';
import type { ServiceRequest } from '../transport.js';

type DeviceCapabilities = { deviceStateVersion?: unknown } | null | undefined;

/** Before receiving starts. Version 1 lets the user switch the device on from here; with version 2 only the service can. */
export async function enableReceiving(caps: DeviceCapabilities, manual: boolean, call: ServiceCall): Promise<void> {
  if (caps?.deviceStateVersion === 2) {
    const state = await call('/api/v1/device-state');
    if (state?.device?.enabled !== true) throw new Failure('login_required');
  }
  if (caps?.deviceStateVersion === 1) {
    const account = await call('/api/v1/account');
    if (account?.device?.enabled === true) return;
    if (!manual) throw new Failure('device_disabled');
    await call('/api/v1/device-state', { enabled: true });
  }
}

export async function disableReceiving(caps: DeviceCapabilities, call: ServiceCall): Promise<void> {
  if (caps?.deviceStateVersion === 1) await call('/api/v1/device-state', { enabled: false });
}

export function createDeviceStateClient({ request, fetcher }: { request: ServiceRequest; fetcher?: Fetcher }) {
  return {
    /** Works while the account is being signed out: nothing is verified or fenced, and it has three seconds. */
    async pause(caps: DeviceCapabilities, owner: Pick<ProfileView, 'baseURL' | 'key' | 'deviceId'>): Promise<void> {
      const limit = deadline(3000);
      const { baseURL, key, deviceId } = owner;
      try {
        await disableReceiving(caps, (endpoint, data) =>
          request(baseURL, key, endpoint, data, deviceId, cancelledBy(limit.signal, fetcher)),
        );
      } finally {
        limit.clear();
      }
    },
  };
}
