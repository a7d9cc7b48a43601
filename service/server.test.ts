/*
 * Drives a running service over HTTP as a desktop and a browser would, and steers its state and
 * faults through `service.control`. `start` puts the service into the shared `service` variable
 * and has it stopped when the test ends, so the helpers need it to have run before they read the
 * address. The sign-in helpers build on each other: `attempt` prepares the secrets, `authorize`
 * and `follow` fetch a code, and `signIn` exchanges it for a key. `createDevice` adds a key pair
 * that signs the proofs for binding a computer or signing in again.
 */
import { execFile } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { request } from '../app/lib/clients/transport.js';
import { createDeviceIdentity, signDevice } from '../app/lib/domain/account/device-proof.js';
import { temporaryFolder } from '../test/support/temporary.js';
import { startService, type LocalService, type ServiceOptions } from './server.js';

let service: LocalService;

async function start(options?: ServiceOptions) {
  service = await startService(options);
  // `stop` is handed over as a bare function, which works because it uses the variables of
  // `startService` and no `this`. A test may have stopped the service already, so it must bear a
  // second call.
  onTestFinished(service.stop);
}

const post = (path: string, data: unknown) =>
  fetch(service.address + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(data),
  });

const seconds = () => Math.floor(Date.now() / 1000);

/** What a desktop prepares before it opens the browser. */
function attempt(deviceProofs: (challenge: string) => unknown[] = () => []) {
  // The verifier stays with the desktop, and only its SHA-256 hash goes out as the challenge. The
  // exchange of the code later shows the verifier itself.
  const verifier = randomBytes(32).toString('base64url');
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  const state = randomBytes(24).toString('hex');
  const redirectUri = 'http://127.0.0.1:5050/tavirn/callback';
  return { verifier, body: { challenge, deviceProofs: deviceProofs(challenge), state, redirectUri, label: '<b>' } };
}

/**
 * Gives the address to open, or the error code of a refusal, so that a test can compare either
 * with a plain `expect`.
 */
async function authorize({ body }: ReturnType<typeof attempt>) {
  const response = await post('/api/client/authorize', body);
  const answer = await response.json();
  return response.ok ? (answer.authorizationUrl as string) : (answer.data.error as string);
}

/** The way of `curl -L`, up to the desktop's own address. */
async function follow(authorizationUrl: string) {
  // The redirect must not be followed, since the tests run nothing at the callback address. The
  // code is read from the `location` header instead.
  const response = await fetch(authorizationUrl, { redirect: 'manual' });
  return new URL(response.headers.get('location')!).searchParams;
}

/**
 * Gives the key, or the error code if the exchange is refused. A refusal by `authorize` would
 * reach `follow` as an address that can't be fetched, so tests that expect one call `authorize`
 * themselves.
 */
async function signIn(proofs?: (challenge: string) => unknown[]) {
  const prepared = attempt(proofs);
  const code = (await follow(await authorize(prepared))).get('code');
  const response = await post('/api/client/token', { code, verifier: prepared.verifier });
  const answer = await response.json();
  return (answer.token ?? answer.data.error) as string;
}

function createDevice(device = randomBytes(16).toString('hex')) {
  const { publicKey, privateKey } = createDeviceIdentity();
  return {
    device,
    async bind(key: string, change: Record<string, unknown> = {}, header = device) {
      // Space and credential are asked from the service, because a true proof must name its
      // current ones. `change` then replaces single claims before signing, and `header` sets a
      // device name that differs from the signed one.
      const { deviceCredential, spaceId } = await request(service.address, key, '/api/v1/capabilities');
      const claims = { purpose: 'bind', device, space: spaceId, credential: deviceCredential, time: seconds() };
      const proof = signDevice({ ...claims, ...change }, privateKey);
      return request(service.address, key, '/api/v1/devices/bind', { publicKey, proof }, header);
    },
    // This proof carries the challenge of the sign-in instead of a credential, as the computer has
    // no new key yet at this point.
    resume: (challenge: string) => [
      {
        device,
        space: 'local',
        proof: signDevice({ purpose: 'resume', challenge, device, space: 'local', time: seconds() }, privateKey),
      },
    ],
  };
}

describe('sign-in', () => {
  beforeEach(() => start());

  test('the browser shows one page, and a click leads back with a code', async () => {
    const { body } = attempt();
    const address = await authorize({ body, verifier: '' });
    const page = await fetch(address, { headers: { accept: 'text/html,*/*' } }).then((response) => response.text());
    expect(page).toContain('Continue as Mara Lindqvist');
    // The label of the attempt is itself `<b>`, so if it stood unescaped in a bold element, the
    // page would contain `<b><b>`.
    expect(page).not.toContain('<b><b>');
    const form = new URLSearchParams({ request: new URL(address).searchParams.get('request')!, decision: 'deny' });
    const click = () => fetch(`${service.address}/connect`, { method: 'POST', body: form, redirect: 'manual' });
    const back = new URL((await click()).headers.get('location')!);
    expect(back.origin + back.pathname).toBe(body.redirectUri);
    expect(Object.fromEntries(back.searchParams)).toEqual({ state: body.state, error: 'access_denied' });
    // The first click used up the request, although it was a denial.
    expect((await click()).status).toBe(410);
  });

  test('a code is good once, and only with the verifier of its challenge', async () => {
    const prepared = attempt();
    const exchange = async (code: string | null, verifier: string) =>
      (await post('/api/client/token', { code, verifier })).status;
    const code = (await follow(await authorize(prepared))).get('code');
    // A wrong verifier spends the code as well: the right one, tried next, is refused too, and a
    // new code is needed for the good exchange.
    expect(await exchange(code, attempt().verifier)).toBe(400);
    expect(await exchange(code, prepared.verifier)).toBe(400);
    const next = (await follow(await authorize(prepared))).get('code');
    expect(await exchange(next, prepared.verifier)).toBe(200);
    expect(await exchange(next, prepared.verifier)).toBe(400);
  });

  // The first address is wrong only in its path, the second has a host name that merely begins
  // like the local one, and the third is a foreign site.
  test.each([
    ['http://127.0.0.1:5050/elsewhere'],
    ['http://127.0.0.1.example.com:5050/tavirn/callback'],
    ['https://example.com/tavirn/callback'],
  ])('no code goes to %s', async (redirectUri) => {
    const { body } = attempt();
    expect(await authorize({ verifier: '', body: { ...body, redirectUri } })).toBe('invalid_redirect_uri');
  });

  test('at the device limit only a computer that proves its route may sign in again', async () => {
    const computer = createDevice();
    service.control.changeAccount({ deviceLimit: 1 });
    // Both sign-ins pass because no computer is bound yet. Binding one fills the limit of 1, so
    // the next sign-in without a proof is refused, and the one with the bound computer's proof
    // goes through.
    await signIn();
    await computer.bind(await signIn());
    expect(await signIn()).toBe('device_limit_exceeded');
    expect(await signIn(computer.resume)).toMatch(/^tvn_.{32,}/);
    // It has the same device id but a key pair of its own, so its signature doesn't fit the public
    // key that was bound.
    const foreign = createDevice(computer.device);
    expect(await authorize(attempt(foreign.resume))).toBe('device_proof_invalid');
  });
});

describe('with a key', () => {
  let key: string;
  const get = (path: string, device?: string) => request(service.address, key, path, undefined, device);

  beforeEach(async () => {
    await start();
    key = await signIn();
  });

  test('a device binds as often as it likes, with a true proof only', async () => {
    const computer = createDevice();
    await computer.bind(key);
    await computer.bind(key);
    // Each entry makes one claim false under a valid signature, as `bind` signs after the change.
    // The time lies 90,000 seconds, or 25 hours, in the past.
    for (const change of [
      { purpose: 'resume' },
      { space: 'other' },
      { credential: 'other' },
      { time: seconds() - 90_000 },
      { device: '0'.repeat(32) },
    ])
      await expect(computer.bind(key, change)).rejects.toMatchObject({ status: 403 });
    await expect(computer.bind(key, {}, 'other')).rejects.toThrow('device_mismatch');
    await expect(createDevice(computer.device).bind(key)).rejects.toThrow('device_key_conflict');
    // This ends the routes of bound computers but not the key, with which a new computer can still
    // bind below.
    service.control.revokeRoutes();
    await expect(computer.bind(key)).rejects.toThrow('device_route_revoked');
    await createDevice().bind(key);
  });

  test('each device is switched on and off by itself', async () => {
    // Neither name was bound before: switching a device needs only its header, and one that was
    // never switched counts as enabled.
    await request(service.address, key, '/api/v1/device-state', { enabled: false }, 'one');
    expect(await get('/api/v1/device-state', 'one')).toEqual({ device: { enabled: false } });
    expect(await get('/api/v1/account', 'two')).toMatchObject({ device: { enabled: true } });
  });

  test('a platform is connected in the browser, for a computer that proved itself', async () => {
    const computer = createDevice();
    // This hides the outer `post`: it sends the key and the device header, and it throws when the
    // service refuses.
    const post = (path: string, data: unknown) =>
      request(service.address, key, `/api/v1/connections/${path}`, data, computer.device);
    const presentation = { locale: 'en', openApp: false };
    await expect(post('desktop/gmail/authorize', {})).rejects.toThrow('invalid_presentation');
    await expect(post('desktop/gmail/authorize', { presentation })).rejects.toThrow('device_route_required');
    await computer.bind(key);
    const { id, url } = await post('desktop/gmail/authorize', { presentation });
    expect(await post('desktop/gmail/operation', { id })).toEqual({ status: 'pending' });
    // Opening the address is what completes the connection, so the operation is pending before it
    // and connected after it. The address works once.
    expect((await fetch(url)).status).toBe(200);
    expect((await fetch(url)).status).toBe(410);
    expect(await post('desktop/gmail/operation', { id })).toEqual({ status: 'connected' });
    expect(await get('/api/v1/state')).toMatchObject({ connections: { gmail: { connected: true } } });
    await post('desktop/gmail/disconnect', { confirm: true });
    expect(await get('/api/v1/state')).toMatchObject({ connections: {} });
  });

  test('a revoked key and a deleted account are told apart', async () => {
    // The service looks for the key before the account. A valid key of a deleted account therefore
    // gives `account_deleted`, and once the key is gone too, `api_key_invalid` comes first.
    service.control.changeAccount({ deleted: true });
    await expect(get('/api/v1/account')).rejects.toMatchObject({ status: 401, message: 'account_deleted' });
    service.control.revokeKeys();
    await expect(get('/api/v1/account')).rejects.toMatchObject({ status: 401, message: 'api_key_invalid' });
  });

  test('maintenance refuses everything but the question about it', async () => {
    service.control.announce({ phase: 'maintenance', message: 'Soon back' });
    const status = await fetch(`${service.address}/api/service-status`).then((response) => response.json());
    expect(status).toMatchObject({ phase: 'maintenance', version: 2 });
    await expect(get('/api/v1/state')).rejects.toMatchObject({ status: 503, serviceStatus: status });
    // Even a call that needs no key is refused, and before its empty body is looked at.
    expect((await post('/api/client/authorize', {})).status).toBe(503);
  });

  test('an answer can be held, broken off and replaced', async () => {
    const held = service.control.hold({ path: '/api/v1/usage' });
    let answered = false;
    const usage = get('/api/v1/usage').finally(() => (answered = true));
    // Only now is it certain that the usage call has arrived at the hold. Without this wait,
    // `answered` could be false merely because the call was still on its way.
    await held.reached;
    await get('/api/v1/account');
    expect(answered).toBe(false);
    held.release();
    await usage;

    // The connection breaks after the work is done and saved, so the device is off although the
    // caller saw a failure.
    service.control.fail({ path: 'POST /api/v1/device-state', fault: { drop: true } });
    await expect(request(service.address, key, '/api/v1/device-state', { enabled: false }, 'one')).rejects.toThrow();
    expect(await get('/api/v1/device-state', 'one')).toEqual({ device: { enabled: false } });

    // This is the outer `post`, which shows that control works over HTTP too. The fault serves one
    // call, so the next question about usage gets a real answer.
    await post('/control/fail', { path: '/api/v1/usage', fault: { status: 502, body: '<html>' } });
    await expect(get('/api/v1/usage')).rejects.toThrow('invalid_service_response');
    await get('/api/v1/usage');
  });
});

test('a folder keeps the address, the account and its keys, but no key in the clear', async () => {
  const state = temporaryFolder();
  await start({ state });
  const { address } = service;
  const key = await signIn();
  await request(address, key, '/api/v1/account/preferences', { locale: 'zh-CN' });
  // The file is read only after `stop` has saved for the last time.
  await service.stop();
  expect(readFileSync(join(state, 'service.json'), 'utf8')).not.toContain(key);
  await start({ state });
  expect(service.address).toBe(address);
  expect(await request(address, key, '/api/v1/account')).toMatchObject({ locale: 'zh-CN' });
});

test('the port of the last run is given up to another program only before anybody has signed in', async () => {
  const state = temporaryFolder();
  // Stops the service and puts another server on its port, then gives the options for a new start
  // from the same folder.
  const takePort = async () => {
    const { port } = new URL(service.address);
    await service.stop();
    const other = createServer().listen(Number(port), '127.0.0.1');
    await once(other, 'listening');
    onTestFinished(() => void other.close());
    return { state };
  };
  await start({ state });
  const { address } = service;
  // Without any key in the folder, the taken port is exchanged for a free one. After the sign-in
  // below there is a key, and the same situation makes the start fail.
  await start(await takePort());
  expect(service.address).not.toBe(address);
  await signIn();
  await expect(start(await takePort())).rejects.toThrow('EADDRINUSE');
});

test('an answer that can’t be sent ends nothing but itself', async () => {
  await start();
  // Node's `writeHead` throws a RangeError for a status below 100. The server answers that error
  // with 500, and the fault is spent, so the second call gets 200.
  service.control.fail({ path: '/api/service-status', fault: { status: 1, body: '' } });
  const ask = async () => (await fetch(`${service.address}/api/service-status`)).status;
  expect([await ask(), await ask()]).toEqual([500, 200]);
});

test('a web page under a name of its own is turned away', async () => {
  await start();
  // The connection goes to this computer while the host header names a page, as happens when a
  // foreign name resolves to 127.0.0.1.
  const { port } = new URL(service.address);
  const { get } = await import('node:http');
  const status = await new Promise((done) =>
    get({ port, host: '127.0.0.1', path: '/api/service-status', headers: { host: 'page.example' } }, (response) =>
      done(response.resume().statusCode),
    ),
  );
  expect(status).toBe(403);
});

/**
 * A script for `node -e`, where the arguments follow the program directly in `process.argv`, hence
 * `slice(1)`. It changes its user before it connects, and its host name is an admitted one, so
 * only the user can be the reason for a refusal. From "HTTP/1.1 403" it prints the characters 9 to
 * 11, "403". `console.log` returns undefined, so `??` goes on to destroy the socket.
 */
const asStranger = `
  process.setuid(65534);
  const [port, ...headers] = process.argv.slice(1);
  const socket = require('node:net').connect(port, '127.0.0.1', () =>
    socket.write(['GET /connect HTTP/1.1', 'host: localhost', ...headers, '', ''].join('\\r\\n')));
  socket.on('error', () => {}).once('data', (answer) => console.log(String(answer).slice(9, 12)) ?? socket.destroy());`;

// Changing the user takes root. A refused request gets a status, while a refused upgrade is cut
// off without a word, so nothing is printed.
test.runIf(process.platform === 'linux' && process.getuid!() === 0).each([
  ['request', [], '403\n'],
  ['upgrade', ['connection: upgrade', 'upgrade: websocket'], ''],
])('another user of this computer is turned away with each %s', async (_kind, headers, answer) => {
  await start();
  const call = ['-e', asStranger, new URL(service.address).port, ...headers];
  expect((await promisify(execFile)(process.execPath, call)).stdout).toBe(answer);
});
