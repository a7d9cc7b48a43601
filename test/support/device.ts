import { randomBytes } from 'node:crypto';
import { createReviewRequest, request } from '../../app/lib/clients/transport.js';
import type { Capabilities } from '../../app/lib/contracts/account.js';
import { createDeviceIdentity, signDevice } from '../../app/lib/domain/account/device-proof.js';
import type { LocalService } from '../../service/server.js';

/** A computer that the service knows, signed in to the account in the browser. It talks without the application. */
export async function knownDevice({ address, control }: LocalService) {
  const key = control.newKey();
  const device = randomBytes(16).toString('hex');
  const keys = createDeviceIdentity();
  const send = (endpoint: string, data?: unknown) => request(address, key, endpoint, data, device);
  const sendReview = createReviewRequest(() => 'any');
  const review = (endpoint: string, data?: unknown) =>
    sendReview(address, key, `/api/collaboration/v1/${endpoint}`, data, device);
  const caps = (await send('/api/v1/capabilities')) as Capabilities;
  const { spaceId: space, deviceCredential: credential } = caps;
  const claims = { purpose: 'bind', device, space, credential, time: Math.floor(Date.now() / 1000) };
  await send('/api/v1/devices/bind', { publicKey: keys.publicKey, proof: signDevice(claims, keys.privateKey) });
  return { key, caps, send, review, identity: { device, ...keys } };
}
