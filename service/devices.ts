/*
 * Keeps one record per device and account, with its switch and its public key. Reading the state
 * creates no record; switching or binding does, through `knownDevice`. Binding first proves who is
 * calling, then ties the device's key and the sign-in key to that record.
 */
import { check, type Routes } from './http.js';
import { checkTime, readPublicKey, verifyProof } from './proofs.js';
import type { Account, Device, ServiceData, Store } from './store.js';

/**
 * The account is part of the match, so the same id under two accounts means two devices.
 */
export const deviceOf = (data: ServiceData, account: Account, id: string) =>
  data.devices.find((device) => device.id === id && device.account === account.user.id);

function knownDevice(data: ServiceData, account: Account, id: string): Device {
  const known = deviceOf(data, account, id);
  if (known) return known;
  const device: Device = { id, account: account.user.id, enabled: true };
  data.devices.push(device);
  return device;
}

export const deviceRoutes = ({ data }: Store): Routes => ({
  'GET /api/v1/device-state': ({ account, device }) => ({
    device: { enabled: deviceOf(data, account, device)?.enabled ?? true },
  }),

  'POST /api/v1/device-state': ({ account, device, data: { enabled } }) => {
    check(device, 'device_required');
    check(typeof enabled === 'boolean', 'invalid_device_state');
    knownDevice(data, account, device).enabled = enabled;
    return { device: { enabled } };
  },

  'POST /api/v1/devices/bind': ({ account, key, device: header, data: { publicKey: sent, proof } }) => {
    const publicKey = readPublicKey(sent);
    // The signature is checked against the key that was just sent, so it proves possession of that
    // key only. The checks below tie its claims to this call's device, space and sign-in key.
    const { device: id, space, credential, time } = verifyProof(proof, publicKey, 'bind');
    check(typeof id === 'string' && /^[0-9a-f]{32}$/.test(id), 'invalid_device');
    check(id === header, 'device_mismatch', 403);
    check(space === data.spaceId && credential === key.credential, 'device_proof_invalid', 403);
    checkTime(time);
    // This may add a record before the last two checks, but a new one is neither revoked nor has a
    // key, so it passes both.
    const device = knownDevice(data, account, id);
    check(!device.revoked, 'device_route_revoked', 409);
    // The first key stays: whoever learns a device's id can't take its place.
    check(!device.publicKey || device.publicKey.x === publicKey.x, 'device_key_conflict', 409);
    device.publicKey = publicKey;
    key.device = id;
    return { device: { id, enabled: device.enabled } };
  },
});
