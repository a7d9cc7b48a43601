/*
 * Runs the device routes together with the real route store against a locally started service, a
 * temporary folder and a test vault. Each `run` has its own profile, log and in-memory cache but
 * shares folder, vault and service, so a second `run` with a copy of the profile acts as a
 * restart. The tests make the service lose, hold or refuse bind calls, or alter the stored file,
 * and then compare what service, profile and file know.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startService, type LocalService } from '../../../../service/server.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { testVault } from '../../../../test/support/vault.js';
import { request } from '../../clients/transport.js';
import type { ServiceCall } from '../../contracts/account.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountBinding } from '../../domain/account/account-identity.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { createDeviceRouteStore } from '../../host/account/device-route-store.js';
import { createSecureStorage } from '../../host/secure-storage.js';
import { createDeviceRoutes } from './device-routes.js';

let service: LocalService;
let root: string;
let vault: ReturnType<typeof testVault>;

beforeEach(async () => {
  service = await startService();
  onTestFinished(service.stop);
  root = temporaryFolder();
  vault = testVault();
});

/** One run of the application. */
function run(profile: ProfileView = signedIn()) {
  const account = { epoch: 1, profile };
  const log = vi.fn(async () => {});
  const store = createDeviceRouteStore({ root: () => root, secureStorage: createSecureStorage(vault, 'linux'), log });
  const routes = createDeviceRoutes({
    account,
    accountBinding,
    ensure: store.ensureDeviceRoute,
    // Login verification always succeeds here, so failures come from the route, the store or the
    // service.
    verify: async () => {},
    async updateProfile(change, guard) {
      guard?.();
      account.profile = change(account.profile);
    },
  });
  const send: ServiceCall = (path, data) => {
    // Read anew for each call, so a device id saved during binding goes out with the requests that
    // follow.
    const { baseURL, key, deviceId } = account.profile;
    return request(baseURL, key, path, data, deviceId);
  };
  const ensure = async () => routes.ensure(await send('/api/v1/capabilities'), send);
  return { account, ensure, log, store };
}

/**
 * Needs the running service for its address and makes a new key each time, so restarts copy the
 * existing profile instead of calling it again.
 */
const signedIn = (spaceId = 'local') =>
  ({
    baseURL: service.address,
    key: service.control.newKey(),
    spaceId,
    accountId: '1001',
    deviceId: 'first',
  }) as ProfileView;

const routeFile = (profile: ProfileView) => join(accountFolder(root, profile), 'device-route.json');
const readRoute = (profile: ProfileView) => JSON.parse(readFileSync(routeFile(profile), 'utf8'));
/**
 * Counts bind requests that reached the service, including those it refused or whose answer was
 * dropped.
 */
const binds = () => service.control.seen().filter(({ call }) => call === 'POST /api/v1/devices/bind');

test('simultaneous calls make one identity, known to service, profile and file', async () => {
  const { account, ensure } = run();
  // Both calls overlap, so the second joins the first one's run; the later third call is answered
  // from memory. That is why one bind is enough for three calls.
  const [identity, same] = await Promise.all([ensure(), ensure()]);
  expect(same).toBe(identity);
  expect(await ensure()).toBe(identity);
  expect(binds()).toMatchObject([{ device: identity.device }]);
  expect(account.profile).toMatchObject({ deviceId: identity.device, routePublicKey: identity.publicKey.x });
  expect(readRoute(account.profile)).toMatchObject({ version: 1, baseURL: service.address, accountId: '1001' });
  // Once bound, the file has lost its pending mark, and no private part is readable in it.
  expect(readFileSync(routeFile(account.profile), 'utf8')).not.toMatch(/pending|private/);
});

test('after a lost answer and a restart the same identity binds again', async () => {
  const { account, ensure } = run();
  service.control.fail({ path: '/api/v1/devices/bind', fault: { drop: true } });
  await expect(ensure()).rejects.toThrow();
  // The file already exists, marked as pending, although the answer to the bind never arrived.
  // This is what lets the restart repeat the bind with the same device instead of making another.
  expect(readRoute(account.profile)).toMatchObject({ pending: true });
  const identity = await run({ ...account.profile }).ensure();
  expect(identity.device).toBe(account.profile.deviceId);
  expect(binds().map(({ device }) => device)).toEqual([identity.device, identity.device]);
});

test('a revoked route is replaced once', async () => {
  const { account, ensure } = run();
  const first = await ensure();
  service.control.revokeRoutes();
  const second = await run({ ...account.profile }).ensure();
  expect(second.device).not.toBe(first.device);
  // One bind for the first route, one refused for the revoked route, and one for its replacement.
  expect(binds()).toHaveLength(3);

  const refusal = { status: 409, body: '{"data":{"error":"device_route_revoked"}}' };
  // Two refusals cover both the stored route and its replacement. The error then surfaces instead
  // of a third attempt, which brings the total from 3 to 5.
  service.control.fail({ path: '/api/v1/devices/bind', fault: refusal, times: 2 });
  await expect(run({ ...account.profile }).ensure()).rejects.toThrow('device_route_revoked');
  expect(binds()).toHaveLength(5);
});

test('a route that was bound while the account changed is not used', async () => {
  const { account, ensure } = run();
  // Holds the answer so that the account can change at a known moment, after the service got the
  // bind and before the client hears of it.
  const held = service.control.hold({ path: '/api/v1/devices/bind' });
  const route = ensure();
  await held.reached;
  account.epoch++;
  account.profile = { ...account.profile, accountId: '2', deviceId: 'second' };
  held.release();
  await expect(route).rejects.toThrow('selected_service_or_space_changed');
  expect(account.profile).toMatchObject({ deviceId: 'second' });
  // The late answer must leave no trace in the new account's profile.
  expect(account.profile.routePublicKey).toBeUndefined();
});

test('a route of a newer version stays as it is', async () => {
  const { account, ensure } = run();
  await ensure();
  // Just the version differs from a valid file, so the refusal can have no other cause.
  const newer = { ...readRoute(account.profile), version: 2 };
  writeFileSync(routeFile(account.profile), JSON.stringify(newer));
  await expect(run({ ...account.profile }).ensure()).rejects.toThrow('unsupported_device_key_version');
  expect(readRoute(account.profile)).toEqual(newer);
});

test('a route that never opens again makes room for a new one, but not while the keyring is locked', async () => {
  const { account, ensure } = run();
  const { device } = await ensure();
  writeFileSync(routeFile(account.profile), JSON.stringify({ ...readRoute(account.profile), encrypted: 'AAAA' }));
  // With a locked vault the damaged value can't be told from a good one, so the call fails and the
  // file must survive. Only after unlocking is the route replaced, with one log entry.
  vault.unlocked = false;
  await expect(run({ ...account.profile }).ensure()).rejects.toThrow('vault_value_invalid');
  vault.unlocked = true;
  const next = run({ ...account.profile });
  expect((await next.ensure()).device).not.toBe(device);
  expect(next.log).toHaveBeenCalledOnce();
});

test('a service without the protocol gets no identity', async () => {
  const { account, ensure } = run();
  service.control.offer({ handoffVersion: 3 });
  await expect(ensure()).rejects.toThrow('service_protocol_not_ready');
  // The refusal comes before anything is written, so no identity is left behind for a service that
  // can't use it.
  expect(existsSync(routeFile(account.profile))).toBe(false);
});

test('a new sign-in proves the bound routes of this service, whatever else lies there', async () => {
  const { account, ensure, store, log } = run();
  const { device } = await ensure();
  // Puts a route file into a folder of its own beside the real one, as the store looks through all
  // folders under `spaces`.
  const put = (name: string, content: unknown) => {
    mkdirSync(join(root, 'spaces', name), { recursive: true });
    writeFileSync(join(root, 'spaces', name, 'device-route.json'), JSON.stringify(content));
  };
  const file = readRoute(account.profile);
  put('pending', { ...file, pending: true });
  put('elsewhere', { ...file, baseURL: 'https://other.example' });
  put('damaged', { ...file, encrypted: 'AAAA' });
  mkdirSync(join(root, 'spaces', 'empty'));
  // Of five folders just the real one yields a proof. The four odd ones are passed over, with a
  // single log entry between them.
  expect(await store.resumeDeviceProofs(service.address, 'challenge')).toEqual([
    { device, space: 'local', proof: expect.any(String) as string },
  ]);
  expect(log).toHaveBeenCalledOnce();

  vault.unlocked = false;
  // A locked vault fails the whole call, unlike a single damaged file, which is skipped.
  await expect(store.resumeDeviceProofs(service.address, 'challenge')).rejects.toThrow('vault_value_invalid');
  vault.unlocked = true;
  // The space id no longer fits the encrypted part copied from the real route. Such a file is not
  // skipped but ends the call. The vault has to be unlocked first, or its error would come
  // instead.
  put('moved', { ...file, spaceId: 'other' });
  await expect(store.resumeDeviceProofs(service.address, 'challenge')).rejects.toThrow('device_key_binding_mismatch');
});

test('at most ten routes are proven, and none without a data folder', async () => {
  const { account, ensure, store } = run();
  // Nothing has been written yet, and the answer is an empty list, not an error.
  expect(await store.resumeDeviceProofs(service.address, 'challenge')).toEqual([]);
  await ensure();
  // Eleven copies and the original make 12 usable routes, two more than are proven.
  for (let copy = 0; copy < 11; copy++) {
    mkdirSync(join(root, 'spaces', `copy-${copy}`));
    writeFileSync(join(root, 'spaces', `copy-${copy}`, 'device-route.json'), readFileSync(routeFile(account.profile)));
  }
  expect(await store.resumeDeviceProofs(service.address, 'challenge')).toHaveLength(10);
});
