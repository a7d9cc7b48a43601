import { randomBytes } from 'node:crypto';
import { request } from '../../app/lib/clients/transport.js';
import { createDeviceIdentity, signDevice } from '../../app/lib/domain/account/device-proof.js';
import type { LocalService } from '../../service/server.js';

/** A signed-in computer that talks to the service without the application. */
export async function connectedComputer(service: LocalService) {
  const { publicKey, privateKey } = createDeviceIdentity();
  const device = randomBytes(16).toString('hex');
  const key = service.control.newKey();
  const call = (path: string, data?: unknown) => request(service.address, key, `/api/v1/${path}`, data, device);

  const { deviceCredential: credential, spaceId: space, originService } = await call('capabilities');
  const claims = { purpose: 'bind', device, space, credential, time: Math.floor(Date.now() / 1000) };
  await call('devices/bind', { publicKey, proof: signDevice(claims, privateKey) });

  return {
    device,
    call,
    /** Ties the artifact at this address to a conversation here. Gives the binding's id. */
    async bind(url: string, runtime?: string): Promise<string> {
      const { object } = await call('artifact-bindings/resolve', { url, purpose: 'bind' });
      const binding_id = randomBytes(16).toString('hex');
      const claims = { v: 1, purpose: 'artifact-binding', service: originService, space, device };
      const proof = signDevice({ ...claims, object: object.externalId, binding_id, runtime }, privateKey);
      await call('artifact-bindings/bind', { version: 1, binding_id, object, proof, url, locally_verified: false });
      return binding_id;
    },
  };
}
