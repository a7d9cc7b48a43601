/*
 * Runs the whole browser sign-in against a locally started service and a real callback listener,
 * while the host, the clock and the account connection are replaced. setUp() records the addresses
 * that would open in the browser, and callback() plays the service's page up to its redirect. A
 * test usually starts a sign-in with execute(), fetches the redirect target as the browser would,
 * and then looks at the page, the stored error and the calls to connect and changed.
 */
import { execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startService } from '../../../../service/server.js';
import { heldClock } from '../../../../test/support/clock.js';
import { createOfficialAuthorizationClient } from '../../clients/account/official.js';
import { Failure } from '../../contracts/failure.js';
import { authorizationProof, createAuthorizationListener } from '../../host/account/authorization-listener.js';
import { createOfficialAuthorization } from './official-authorization.js';

/**
 * Each test gets its own service and sign-in, both ended when the test finishes, so that no port
 * stays open after a failed expectation.
 */
async function setUp() {
  const service = await startService();
  onTestFinished(service.stop);
  const clock = heldClock();
  const opened: string[] = [];
  const changed = vi.fn();
  const connect = vi.fn(async (_token: string) => {});
  const shown = vi.fn();
  const interrupted = vi.fn();
  const listener = () => createAuthorizationListener({ connected: shown, log: async () => {} });
  const login = createOfficialAuthorization({
    client: createOfficialAuthorizationClient({ origin: service.address, interrupted }),
    host: {
      locale: () => 'zh-CN',
      proof: authorizationProof,
      listener,
      label: () => 'workbench',
      // No browser starts. The address is only kept, and callback() later visits the latest one,
      // which after a restart is the new page.
      open: async (address) => opened.push(address),
      deviceProofs: async () => [],
    },
    connect,
    stopReceiver: async () => {},
    assertAvailable: () => {},
    changed,
    log: async () => {},
    timers: clock.timers,
  });
  onTestFinished(login.cancel);
  /** Where the service's page sends the browser. */
  const callback = async () => {
    // The redirect isn't followed, because following it would already deliver the callback and use
    // up the attempt. The tests need the target first, to alter it or to call it twice.
    const { headers } = await fetch(opened.at(-1)!, { redirect: 'manual' });
    return headers.get('location')!;
  };
  return { service, clock, login, opened, callback, changed, connect, shown, interrupted };
}

test('the browser comes back with the right state once, and the account is connected', async () => {
  const { login, opened, callback, connect, shown, changed } = await setUp();
  expect(await login.execute()).toEqual({ pending: true });
  // A second call while the page waits resolves at once and opens nothing, hence the single opened
  // address.
  expect(await login.execute()).toEqual({ pending: true });
  expect(opened).toHaveLength(1);

  const target = await callback();
  const { origin } = new URL(target);
  // One request each with a wrong state, a wrong method, a wrong path and a path that is only
  // slashes. None of them may use up the attempt, which is why processing is still false
  // afterwards and the right callback works.
  const wrong = [
    fetch(`${origin}/tavirn/callback?state=x&code=x`),
    fetch(target, { method: 'POST' }),
    fetch(target.replace('callback', 'other')),
    fetch(`${origin}//`),
  ];
  for (const response of await Promise.all(wrong)) {
    expect(response.status).toBe(400);
    expect(await response.text()).toContain('Authorization link expired');
  }
  expect(login.current).toMatchObject({ processing: false });

  // Holding connect open keeps the sign-in between the accepted callback and its end, the only
  // time in which a repeated callback, a restart and a drain meet a running completion.
  let finish = () => {};
  connect.mockImplementation(() => new Promise((done) => (finish = done)));
  const first = fetch(target);
  await expect.poll(() => connect).toHaveBeenCalledWith(expect.stringMatching(/^tvn_/));
  // The state is right this time. It is refused because the first request has already set the
  // attempt to processing.
  expect((await fetch(target)).status).toBe(400);
  await expect(login.execute({ action: 'restart' })).rejects.toThrow('authorization_finishing');

  // Quitting now waits for the account to be connected.
  const drained = login.drain();
  finish();
  await drained;
  const page = await first;
  expect([page.status, await page.text()]).toEqual([200, expect.stringContaining('已登录 Tavirn')]);
  expect(login.current).toBeUndefined();
  await expect.poll(() => shown).toHaveBeenCalledOnce();
  expect(changed).toHaveBeenCalledOnce();
  // The listener closes with the attempt, so a late callback finds no port rather than a page
  // saying that the link expired.
  await expect(fetch(target)).rejects.toThrow();
});

/**
 * Runs in a second Node process that first gives up root for another user id and then sends the
 * callback by hand over a bare socket. An empty end names no socket method, so the optional call
 * does nothing and the process stays until the connection is closed. The doubled backslashes leave
 * the escapes for the inner script to read.
 */
const asStranger = `
  process.setuid(65534);
  const [host, port, path, end] = process.argv.slice(1);
  const socket = require('node:net').connect(port, host).on('error', () => {}).resume();
  socket.write('GET ' + path + ' HTTP/1.1\\r\\nhost: localhost\\r\\n\\r\\n', () => socket[end]?.());`;

// Changing the user id takes root, and the platform is tested first because getuid doesn't exist
// everywhere.
test.runIf(process.platform === 'linux' && process.getuid!() === 0).each([
  ['waits for the answer', '127.0.0.1', ''],
  ['calls by IPv6', '::ffff:127.0.0.1', ''],
  ['hangs up before anybody looks', '127.0.0.1', 'destroy'],
  ['leaves no trace in the system', '127.0.0.1', 'resetAndDestroy'],
])('another user of this computer who %s can’t come back in place of this one', async (_name, host, end) => {
  const { login, callback } = await setUp();
  await login.execute();
  const target = await callback();
  const { port, pathname, search } = new URL(target);
  // The stranger sends the full and correct callback, state included. answer() alone would accept
  // it, so it is the listener that has to tell whose connection it is. A caller that hangs up is
  // run synchronously: this process, and the listener in it, stand still until it has gone. One
  // that waits for an answer needs the asynchronous call, or both would wait forever.
  const call = ['-e', asStranger, host, port, pathname + search, end];
  // The listener sees those that hang up only when they are gone.
  if (end) execFileSync(process.execPath, call);
  else await promisify(execFile)(process.execPath, call);
  // Our own callback still succeeds, which shows that the stranger's request hasn't used up the
  // attempt.
  expect((await fetch(target)).status).toBe(200);
});

test('starting over gives up the page that waited', async () => {
  const { login, callback, connect } = await setUp();
  await login.execute();
  const old = await callback();
  await login.execute({ action: 'restart' });
  // The new page's port can be the old one again: then it answers, and takes nothing.
  const answer = await fetch(old).catch(() => undefined);
  expect([undefined, 400]).toContain(answer?.status);
  expect((await fetch(await callback())).status).toBe(200);
  // Two pages were opened but only the second one's callback reached connect.
  expect(connect).toHaveBeenCalledOnce();
});

test.each([
  ['a denial', 'official_authorization_failed', '已取消授权'],
  ['a used code', 'official_authorization_failed', 'Tavirn 授权未完成'],
  ['too many devices', 'device_limit_exceeded', 'Tavirn 授权未完成'],
  ['a failed connect', 'official_authorization_failed', 'Tavirn 授权未完成'],
  ['a missing keyring', 'linux_secret_store_unavailable', 'Tavirn 授权未完成'],
])('%s ends the sign-in as "%s"', async (reason, error, text) => {
  const { service, login, callback, connect } = await setUp();
  await login.execute();
  const target = new URL(await callback());
  if (reason === 'a denial') target.searchParams.set('error', 'access_denied');
  if (reason === 'a used code') target.searchParams.set('code', 'used');
  // With a limit of 0 even the first device is one too many, so the exchange fails with a code
  // that is shown as it is.
  if (reason === 'too many devices') service.control.changeAccount({ deviceLimit: 0 });
  // A plain error has no code that the user could act on, so the general one is shown. The missing
  // keyring below keeps its own code, as it is among the lasting ones.
  if (reason === 'a failed connect') connect.mockRejectedValue(new Error('disk full'));
  if (reason === 'a missing keyring') connect.mockRejectedValue(new Failure(error));
  const page = await fetch(target);
  expect([page.status, await page.text()]).toEqual([400, expect.stringContaining(text)]);
  expect(login.error).toBe(error);
  expect(login.current).toBeUndefined();
  // A new start clears the error of the last one.
  await login.execute();
  expect(login.error).toBe('');
});

test('nobody waits longer than ten minutes', async () => {
  const { login, clock, changed, callback } = await setUp();
  await login.execute();
  const target = await callback();
  // 600,000 milliseconds are the ten minutes. The timeout sets the error, reports one change and
  // closes the listener.
  await clock.advance(600_000);
  expect(login.error).toBe('authorization_expired');
  expect(changed).toHaveBeenCalledOnce();
  await expect(fetch(target)).rejects.toThrow();
});

test('a start that is cancelled opens no page', async () => {
  const { service, login, opened } = await setUp();
  // The service keeps the request unanswered, so the start hangs in client.authorize until the
  // drain cancels it.
  const held = service.control.hold({ path: '/api/client/authorize' });
  const start = login.execute();
  // The expectation is attached before the drain, since a rejection that nobody handles yet would
  // fail the run.
  const outcome = expect(start).rejects.toThrow('authorization_cancelled');
  await expect(login.execute()).rejects.toThrow('authorization_already_pending');
  await held.reached;
  await login.drain();
  await outcome;
  // The error stays empty: a cancelled attempt is no longer the current one, and only the current
  // one may set it.
  expect([opened, login.starting, login.error]).toEqual([[], false, '']);
});

test.each([
  [503, '{"error":"service_maintenance","serviceStatus":{"version":2}}', 'service_maintenance'],
  [502, '<html>', 'official_service_unavailable'],
  [200, 'null', 'invalid_authorization_url'],
  [200, '{"authorizationUrl":"https://elsewhere.example/connect"}', 'invalid_authorization_url'],
])('an answer %i %s fails the start', async (status, body, code) => {
  const { service, login, interrupted } = await setUp();
  service.control.fail({ path: '/api/client/authorize', fault: { status, body } });
  // The caller gets the precise code, while the stored error is the general one, as none of these
  // codes is lasting.
  await expect(login.execute()).rejects.toThrow(code);
  expect(login.error).toBe('official_authorization_failed');
  expect(login.current).toBeUndefined();
  // Only the maintenance answer carries a service status, and that status is handed on.
  expect(interrupted.mock.calls).toEqual(status === 503 ? [[{ version: 2 }]] : []);
});

test('only a restart can be asked for', async () => {
  const { login } = await setUp();
  // null has to be tried by itself, because the default value of the parameter only replaces
  // undefined.
  for (const input of [null, 'restart', { action: 'stop' }]) {
    await expect(login.execute(input as never)).rejects.toThrow('invalid_authorization_action');
  }
});
