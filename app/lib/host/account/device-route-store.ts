/*
 * Keeps a signing identity for an account in a sealed file in the account's folder, and uses it to
 * prove to the service which device this is. ensureDeviceRoute reads or creates the identity,
 * binds it at the service and then rewrites the file without its pending mark. resumeDeviceProofs
 * goes through the folders under "spaces" and signs the service's challenge with the identities
 * already bound there. The pending mark links the two: an identity whose binding was never
 * confirmed is left out of the proofs.
 */
import { randomBytes } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Capabilities, ServiceCall } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { ProfileView } from '../../contracts/profile.js';
import type { Now } from '../../contracts/time.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { createDeviceIdentity, signDevice, type DeviceKeys } from '../../domain/account/device-proof.js';
import { atomicJSON, readIfPresent, setAside, unlessMissing } from '../files.js';
import { isLost, openJSON, sealJSON, type SecureEnvelope, type SecureStorage } from '../secure-storage.js';

/** This computer's signing identity towards one service, for one account. */
export interface DeviceRouteIdentity extends DeviceKeys {
  device: string;
  space: string;
  service: string;
  accountId?: string;
}

/**
 * The address and the space stay readable beside the sealed part, so that resumeProof can pass
 * over another service's file without opening the secure storage. The sealed identity holds them
 * too, and that copy is compared before a proof is signed.
 */
interface RouteFile extends SecureEnvelope {
  baseURL: string;
  spaceId: string;
  accountId?: string;
  /** Not bound yet. */
  pending?: true;
}

type Owner = Pick<ProfileView, 'baseURL' | 'spaceId' | 'accountId'>;

export interface BindRequest {
  profile: Owner;
  caps: Capabilities;
  send: ServiceCall;
  /** Makes this the device that calls are sent for. */
  save: (device: string) => Promise<void>;
}

interface Dependencies {
  /** The data folder. */
  root: () => string;
  secureStorage: SecureStorage;
  log: Log;
  now?: Now;
}

const fileName = 'device-route.json';

export function createDeviceRouteStore({ root, secureStorage, log, now = Date.now }: Dependencies) {
  // Proofs carry whole seconds while the clock gives milliseconds: 1999 becomes 1.
  const seconds = () => Math.floor(now() / 1000);

  async function open(file: RouteFile): Promise<DeviceRouteIdentity> {
    // The optional access makes a file holding just "null" end in this failure too, not in a
    // TypeError.
    if (file?.version !== 1) throw new Failure('unsupported_device_key_version');
    return (await openJSON(secureStorage, file)).value as DeviceRouteIdentity;
  }

  async function read(profile: Owner): Promise<DeviceRouteIdentity | undefined> {
    const path = join(accountFolder(root(), profile), fileName);
    const text = await readIfPresent(path);
    if (text === null) return undefined;
    const identity = await openOrSetAside(path, text);
    if (!identity) return undefined;
    const { space, service, accountId } = identity;
    // An identity sealed without an account fits whichever account of the same space and service
    // asks for it; ensureDeviceRoute then writes that account into it. One that names an account
    // fits no other.
    const matches =
      space === profile.spaceId && service === profile.baseURL && (!accountId || accountId === profile.accountId);
    if (!matches) throw new Failure('device_key_binding_mismatch');
    return identity;
  }

  /** Without one that opens, this computer needs a new identity. */
  async function openOrSetAside(path: string, text: string): Promise<DeviceRouteIdentity | undefined> {
    try {
      return await open(JSON.parse(text) as RouteFile);
    } catch (error) {
      // Only an error that isLost confirms may cost the identity. Any other is thrown on and the
      // file stays where it is, since a new identity would mean a new device at the service.
      if (!(await isLost(secureStorage, error))) throw error;
      await setAside(path);
      await log('authorization', 'device_route_unreadable', { error: codeOf(error) });
      return undefined;
    }
  }

  async function write(profile: Owner, identity: DeviceRouteIdentity, pending: boolean): Promise<void> {
    const { baseURL, spaceId, accountId } = profile;
    // The private key is part of the identity, so the whole of it is sealed. A pending of false
    // spreads to nothing, and the finished file has no such field.
    const { version, encrypted } = await sealJSON(secureStorage, 1, identity);
    const file: RouteFile = { version, baseURL, spaceId, accountId, ...(pending && { pending }), encrypted };
    await atomicJSON(join(accountFolder(root(), profile), fileName), file);
  }

  /** Kept before the service hears of it: after a lost answer the same identity binds again. */
  async function create(profile: Owner): Promise<DeviceRouteIdentity> {
    const { spaceId: space, baseURL: service, accountId } = profile;
    // 16 random bytes give a device name of 32 hex digits.
    const identity = { ...createDeviceIdentity(), device: randomBytes(16).toString('hex'), space, service, accountId };
    await write(profile, identity, true);
    return identity;
  }

  async function bind({ profile, caps, send, save }: BindRequest, identity: DeviceRouteIdentity): Promise<void> {
    const { device, publicKey, privateKey } = identity;
    // Comes before the request, because calls are sent for the device saved last. The other way
    // round, the binding would go out under the previous one.
    await save(device);
    const claims = {
      purpose: 'bind',
      device,
      space: profile.spaceId,
      credential: caps.deviceCredential,
      time: seconds(),
    };
    await send('/api/v1/devices/bind', { publicKey, proof: signDevice(claims, privateKey) });
  }

  /** Gives the account's identity, made on first use, after the service has accepted it. */
  async function ensureDeviceRoute(request: BindRequest): Promise<DeviceRouteIdentity> {
    const { profile, caps } = request;
    const ready = caps.handoffVersion === 2 && caps.artifactBindingsVersion === 1;
    // Checked before any file is touched, so a service that can't bind devices leaves no pending
    // identity behind.
    if (!ready || !caps.originService || !caps.deviceCredential) throw new Failure('service_protocol_not_ready');
    let identity = (await read(profile)) ?? (await create(profile));
    try {
      await bind(request, identity);
    } catch (error) {
      // A revoked identity can't be bound again, so a new one replaces it in the file and gets one
      // attempt. A second refusal, or any other error, reaches the caller with the pending file
      // still in place for the next call.
      if (codeOf(error) !== 'device_route_revoked') throw error;
      identity = await create(profile);
      await bind(request, identity);
    }
    // Fills in the account where the identity had none. Writing without the pending mark comes
    // last, as it states that the service has accepted the binding.
    identity = { ...identity, accountId: profile.accountId };
    await write(profile, identity, false);
    return identity;
  }

  async function resumeProof(folder: string, service: string, challenge: string) {
    const text = await readIfPresent(join(root(), 'spaces', folder, fileName));
    const file = text === null ? null : (JSON.parse(text) as RouteFile);
    // An absent file leaves null, whose baseURL is undefined and so differs from the service: the
    // folder is passed over like one of another service.
    if (file?.baseURL !== service || file.pending) return undefined;
    const identity = await open(file);
    const { device, space, privateKey } = identity;
    if (identity.service !== service || space !== file.spaceId) throw new Failure('device_key_binding_mismatch');
    const claims = { purpose: 'resume', challenge, device, space, time: seconds() };
    return { device, space, proof: signDevice(claims, privateKey) };
  }

  /** Shows the service which of its devices this computer already is, so that a new sign-in takes no further place. */
  async function resumeDeviceProofs(service: string, challenge: string) {
    // Without a "spaces" folder there is nothing to prove, and the result is an empty list.
    const entries = await unlessMissing(readdir(join(root(), 'spaces'), { withFileTypes: true }));
    const proofs: { device: string; space: string; proof: string }[] = [];
    for (const entry of entries ?? []) {
      // The limit counts proofs, not folders: twelve folders of which two belong to another
      // service still give ten.
      if (proofs.length === 10) break;
      if (!entry.isDirectory()) continue;
      try {
        const proof = await resumeProof(entry.name, service, challenge);
        if (proof) proofs.push(proof);
      } catch (error) {
        // One damaged file of any account mustn't keep the user from signing in.
        const damaged = codeOf(error) !== 'device_key_binding_mismatch' && (await secureStorage.encryptionAvailable());
        // A binding mismatch ends the whole call, and so does any error while encryption is
        // unavailable, since the file may then be fine. Otherwise the folder is logged and the
        // loop goes on.
        if (!damaged) throw error;
        await log('authorization', 'device_route_unreadable', { folder: entry.name, error: codeOf(error) });
      }
    }
    return proofs;
  }

  return { ensureDeviceRoute, resumeDeviceProofs };
}
