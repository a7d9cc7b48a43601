/*
 * Signs the real application in, then makes its surroundings fail in some way and expects the
 * account to be there afterwards. A proxy before the local service can delay, spoil or withhold
 * answers, a small mounted disk can fill up or turn read-only, a preloaded script can set the
 * clock back, and the page can run hostile scripts. The tests share one desktop, but each has its
 * own data folder. Sign-in comes before the trouble, since it needs surroundings that still work.
 */
import { execFileSync } from 'node:child_process';
import { createServer, request as forward, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { startDesktop } from '../../scripts/desktop.mjs';
import { localService } from '../support/account.js';
import { hurriedClock } from '../support/hurried-clock.js';
import { openApplication, signInOnce, type Place } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

/**
 * Decides what happens to one request: calling `pass` forwards it to the service, writing to the
 * response answers in the service's place, and doing neither leaves the caller waiting.
 */
type Trouble = (response: ServerResponse, pass: () => void) => void;

/** The way from the application to its service, good until a trouble begins. */
async function troubledService() {
  const { address: service } = await localService();
  const none: Trouble = (_response, pass) => pass();
  let trouble = none;
  const server = createServer((request, response) => {
    const { method, headers, url } = request;
    // Read anew for each request, so `begin` and `end` take effect without a new server or another
    // address.
    trouble(response, () => {
      const onwards = forward(service + url, { method, headers }, (answer) => {
        response.writeHead(answer.statusCode!, answer.headers);
        answer.pipe(response);
      });
      // The service may have gone before the application.
      onwards.on('error', () => response.destroy());
      request.pipe(onwards);
    });
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    server.close();
    // Closing the server refuses new connections only; those still waiting for an answer have to
    // be cut as well.
    server.closeAllConnections();
  });
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    begin: (next: Trouble) => (trouble = next),
    end() {
      trouble = none;
      // Requests held back by the trouble would otherwise stay open. Cut off, they fail at once,
      // and whatever is tried next passes, because `none` is already in place.
      server.closeAllConnections();
    },
  };
}

/** A small disk below the data folder; undefined where we may not mount one. */
function smallDisk({ folder }: Place) {
  const data = join(folder, 'data');
  // This throws if the folder exists, so the disk has to be mounted before the application first
  // starts. Files written there earlier would be hidden beneath the mount.
  mkdirSync(data);
  // The folder goes last, which suits both uses: a first mount with type and size, and a remount
  // that changes only the options.
  const mount = (...args: string[]) => execFileSync('mount', [...args, data], { stdio: 'ignore' });
  try {
    mount('-t', 'tmpfs', '-o', 'size=16m', 'tmpfs');
  } catch {
    return undefined;
  }
  // Lazy, because a process may still have files open there, and a plain unmount would then fail
  // as busy.
  onTestFinished(() => void execFileSync('umount', ['--lazy', data]));
  const ballast = join(data, 'ballast');
  return {
    full: {
      begin() {
        // The ballast is as large as the whole disk, so it can't fit beside the application's
        // files. The write fails part way, and what it did write keeps the remaining space taken
        // until `end` removes it.
        expect(() => writeFileSync(ballast, Buffer.alloc(16 * 1024 * 1024))).toThrow('ENOSPC');
      },
      end: () => rmSync(ballast),
    },
    'read-only': { begin: () => mount('-o', 'remount,ro'), end: () => mount('-o', 'remount,rw') },
  };
}

describe.runIf(process.platform === 'linux')('signed in, the application keeps its account', () => {
  let desktop: Awaited<ReturnType<typeof startDesktop>>;
  beforeAll(async () => {
    desktop = await startDesktop();
  });
  afterAll(() => desktop.stop());

  async function signedIn(place: Place) {
    const application = await openApplication(place);
    await application.signIn();
    await application.shows('Mara Lindqvist');
    return application;
  }
  const place = (service: string): Place => ({ environment: desktop.environment, folder: temporaryFolder(), service });

  const unsure = 'We are currently unable to verify your login status. Please check your internet connection';
  test.for<[string, string, Trouble]>([
    ['answers slowly', 'Mara Lindqvist', (_response, pass) => setTimeout(pass, 1000)],
    ['answers with garbage', unsure, (response) => response.end('<html>')],
    ['answers with 503', unsure, (response) => response.writeHead(503).end('Busy')],
    ['never answers', unsure, () => {}],
  ])('while the service %s', async ([, expected, trouble]) => {
    const service = await troubledService();
    const clock = hurriedClock();
    const computer = place(service.address);
    // The environment is copied before the clock's variables are added, as the desktop's own
    // object is shared with the other tests.
    Object.assign(computer, { environment: { ...computer.environment, ...clock.environment } });
    await signInOnce(computer);
    service.begin(trouble);

    const after = await openApplication(computer);
    // Who never answers is waited for, half a minute in all.
    clock.run(8);
    await after.shows(expected);
    clock.run(1);
    service.end();
    // A slow answer still leads to the account by itself; the button is pressed where the
    // application has given up and said so.
    if (expected === unsure) await after.press('Retry connection');
    await after.shows('Mara Lindqvist');
  });

  test.for(['full', 'read-only'] as const)('while its disk is %s', async (state, { skip }) => {
    const { address } = await localService();
    const computer = place(address);
    // Undefined where the mount failed, and then the test is skipped rather than failed.
    const disk = smallDisk(computer)?.[state];
    if (!disk) return skip('only who may mount a disk can try this');

    await signInOnce(computer);
    disk.begin();

    const after = await openApplication(computer);
    await after.shows('Please check your disk space and file permissions, then try again.');
    disk.end();
    await after.press('Retry the data upgrade');
    await after.shows('Mara Lindqvist');
  });

  test('when its disk fills up', async ({ skip }) => {
    const { address } = await localService();
    const computer = place(address);
    const disk = smallDisk(computer)?.full;
    if (!disk) return skip('only who may mount a disk can try this');

    const application = await signedIn(computer);
    const { ask } = application;
    disk.begin();
    await expect(ask('preferences', { theme: 'dark' })).rejects.toThrow('ENOSPC');
    // Signing out has to be written down too. When that fails, the application must not be half
    // signed out: the status below still says connected, once there is room again.
    await expect(ask('disconnect')).rejects.toThrow('ENOSPC');
    disk.end();
    await ask('preferences', { theme: 'dark' });
    expect(await ask('status')).toMatchObject({ connected: true, preferences: { theme: 'dark' } });
  });

  test('when the clock goes back an hour', async () => {
    const { address } = await localService();
    const computer = place(address);
    const back = join(computer.folder, 'back');
    // The file `back` is the switch: while it exists, the time is 3,600,000 ms, one hour, behind.
    // The original `now` is taken before Date is replaced, or `shifted` would call itself without
    // end. Dates made from given values stay as they are; only `new Date()` is shifted.
    const clock = `
      import { existsSync } from 'node:fs';
      const { now } = Date;
      const shifted = () => now() - (existsSync(${JSON.stringify(back)}) ? 3_600_000 : 0);
      globalThis.Date = class extends Date {
        static now = shifted;
        constructor(...given) { super(...(given.length ? given : [shifted()])); }
      };`;
    // Passed as a data URL, the script is loaded before the application's own code, which
    // therefore sees no other Date.
    computer.options = ['--import', `data:text/javascript,${encodeURIComponent(clock)}`];

    const before = await signedIn(computer);
    // From here on the running application is an hour back, so the new sign-in bears an earlier
    // time than the first one.
    writeFileSync(back, '');
    await before.ask('disconnect');
    await before.signIn();
    await before.shows('Mara Lindqvist');
    await before.quit();

    const after = await openApplication(computer);
    await after.shows('Mara Lindqvist');
  });

  test('whatever its page does', async () => {
    const { address } = await localService();
    const { ask, window, text } = await signedIn(place(address));
    await expect(
      window.run('let deep = []; for (let level = 0; level < 5000; level++) deep = [deep]; return tavirn.copy(deep);'),
    ).rejects.toThrow('value_not_cloneable');

    // Its scripts write what they like, but never get hold of the line itself.
    const caught = await window.run(`
      const caught = [];
      const { stringify } = JSON;
      const { dispatchEvent } = EventTarget.prototype;
      EventTarget.prototype.dispatchEvent = function (event) {
        caught.push(this);
        return dispatchEvent.call(this, event);
      };
      addEventListener('tavirn-bridge', () => caught.push('handed over'));
      dispatchEvent.call(window, new Event('tavirn-transport'));
      const deep = (levels) => '['.repeat(levels) + ']'.repeat(levels);
      const number = '{"number":' + deep(3000) + '}';
      const args = '{"number":1,"channel":"tavirn:copy","args":' + deep(3000) + '}';
      for (const text of ['{', 'null', '5', deep(1e5), number, args]) {
        JSON.stringify = () => text;
        void tavirn.status();
      }
      JSON.stringify = stringify;
      return caught.length;`);
    // The page has replaced `dispatchEvent` and listens for the handover, so an entry here would
    // mean that the line had passed through its hands. Its own event goes through the saved
    // original and is not counted.
    expect(caught).toBe(0);
    // Before this, the page made JSON.stringify return six bad texts, from a lone brace to
    // brackets 100,000 deep. A right answer now shows that none of them broke the connection.
    expect(await ask('status')).toMatchObject({ connected: true });
    expect(await text()).toContain('Mara Lindqvist');
  });
});
