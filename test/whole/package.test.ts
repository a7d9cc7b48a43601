import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makePackage, signRelease } from '../../scripts/package.mjs';
import { localService } from '../support/account.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { loopback } from '../support/loopback.js';
import { allEnded, applicationsOn, openApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

const keys = generateKeyPairSync('ed25519');

/** The next version, and a place from which an application can fetch it. */
async function releases(officialURL: string) {
  const folder = temporaryFolder();
  const url = await loopback((request, response) => {
    const file = join(folder, basename(request.url!));
    if (existsSync(file)) response.end(readFileSync(file));
    else response.writeHead(404).end();
  });
  const publicKey = keys.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  const feed = { url: `${url}/linux-${process.arch}.json`, publicKey };
  vi.stubEnv('NODE_EXTRA_CA_CERTS', process.env.TAVIRN_DOWNLOAD_CERTIFICATES);
  const [first, second] = await Promise.all(
    ['1.0.0', '1.0.1'].map((version) => makePackage({ folder, version, officialURL, feed })),
  );
  vi.unstubAllEnvs();
  const key = keys.privateKey.export({ format: 'pem', type: 'pkcs8' }) as string;
  signRelease({ archive: second!, key, notes: 'Roses.' });
  return first!;
}

test.runIf(process.platform === 'linux')('a package is unpacked, started, and updates itself', async () => {
  const session = await startScriptedDesktop();
  onTestFinished(session.stop);
  const { address: service } = await localService();
  const folder = temporaryFolder();
  const installed = join(folder, 'home/apps');
  mkdirSync(installed, { recursive: true });
  execFileSync('tar', ['--extract', `--file=${await releases(service)}`, `--directory=${installed}`]);
  writeFileSync(join(installed, 'tavirn/mine.txt'), 'Not yours.');
  // Else it would stand in the menu of whoever runs this.
  const none = { XDG_DATA_HOME: '', XDG_CONFIG_HOME: '', XDG_CACHE_HOME: '' };
  const environment = { ...session.environment, ...none, HOME: join(folder, 'home') };
  const place = { environment, folder, service, command: [join(installed, 'tavirn/tavirn')] as [string] };

  const application = await openApplication(place);
  await application.signIn();
  await application.shows('Mara Lindqvist');
  const opener = () => execFileSync('gio', ['mime', 'x-scheme-handler/tavirn'], { env: environment, encoding: 'utf8' });
  await expect.poll(opener).toContain('app.tavirn.Tavirn.desktop');
  // A link in the browser reaches the application that runs.
  await application.window.run('window.heard = []; tavirn.onChanged(({ type }) => heard.push(type));');
  const same = { ...environment, TAVIRN_DESKTOP_TEST_DATA: join(folder, 'data') };
  spawn('gio', ['open', 'tavirn://authorization/return'], { env: same, stdio: 'ignore' });
  await expect.poll(() => application.window.run('return heard')).toContain('connections.changed');

  await application.press('Settings');
  await application.press('About & updates');
  // It has looked for one by itself.
  await application.press('Update Now');
  await application.shows('Roses.');
  await application.press('Download and Update');
  const before = applicationsOn(place);
  await application.press('Install and restart');
  await allEnded(before);
  await expect.poll(() => applicationsOn(place).length, { timeout: 60_000 }).toBe(1);
  const [restarted] = applicationsOn(place);
  await expect.poll(() => existsSync(join(folder, 'data/agent.sock'))).toBe(true);
  process.kill(restarted!.id, 'SIGTERM');
  await allEnded([restarted!]);

  // As if the power had gone between the two renames of an update.
  renameSync(join(installed, 'tavirn/app'), join(installed, 'tavirn/app.former'));
  const after = await openApplication(place);
  await after.shows('Mara Lindqvist');
  expect(await after.ask('status')).toMatchObject({ version: '1.0.1' });
  expect(readdirSync(join(installed, 'tavirn')).sort()).toEqual(['app', 'mine.txt', 'tavirn']);
  await after.quit();
});
