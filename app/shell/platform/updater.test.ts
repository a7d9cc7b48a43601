/*
 * Drives the updater against a local HTTP server and a temporary folder, with a key pair made for
 * this run. `scene` signs and serves a release, writes the settings file and records events and
 * callbacks in one list, so that their order can be compared. The tests then check, download and
 * install, and look at what lies in the folder. `installAndReopen` returns nothing to wait for, so
 * they await `quit`, which also resolves on an error event.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createUpdater, type Dependencies } from './updater.js';

const keys = generateKeyPairSync('ed25519');

interface Scene {
  kind?: Dependencies['kind'];
  content?: Buffer;
  release?: Record<string, unknown>;
  signer?: typeof keys.privateKey;
  served?: Buffer;
  /** The folder stands, with what an earlier update has left beside it. */
  cutOff?: boolean;
}

/**
 * Each option breaks a different link. `release` overrides fields before signing, so the feed is
 * wrong but validly signed; `signer` signs with a key that the settings don't name; `served` swaps
 * the package's bytes while size and hash still describe `content`.
 */
async function scene({
  kind = 'appimage',
  content = Buffer.from('version two'),
  release,
  signer,
  served,
  cutOff,
}: Scene = {}) {
  const folder = temporaryFolder();
  const installed = join(folder, 'Tavirn');
  // These must exist before `createUpdater`, which starts to clear "Tavirn.new" and
  // "Tavirn.former" as soon as it is called.
  if (cutOff) for (const name of ['Tavirn', 'Tavirn.new', 'Tavirn.former']) mkdirSync(join(folder, name));
  const text = JSON.stringify({
    target: `${kind}-linux-x64`,
    version: '1.10.0',
    file: 'package',
    size: content.length,
    sha512: createHash('sha512').update(content).digest('hex'),
    releaseNotes: 'News',
    ...release,
  });
  // Ed25519 does its own hashing, hence no digest name. The feed carries this very text as a
  // string, since the signature holds for its exact bytes.
  const signature = sign(null, Buffer.from(text), signer ?? keys.privateKey).toString('base64');
  const server = createServer((request, response) =>
    response.end(request.url === '/package' ? (served ?? content) : JSON.stringify({ release: text, signature })),
  );
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => {
    // Connections that `fetch` keeps alive would otherwise hold the server open.
    server.closeAllConnections();
    server.close();
  });
  const settingsFile = join(folder, 'app-update.yml');
  const publicKey = keys.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  writeFileSync(
    settingsFile,
    `url: http://127.0.0.1:${(server.address() as AddressInfo).port}/feed\npublicKey: ${publicKey}\n`,
  );
  const happened: string[] = [];
  let ended = () => {};
  const quit = new Promise<void>((done) => (ended = done));
  const updater = createUpdater({
    kind,
    installed,
    system: 'linux-x64',
    version: '1.9.0',
    settingsFile,
    // Numeric comparison puts 1.10.0 above 1.9.0. Compared as plain text, "1.9.0" would be the
    // higher one and no update would be offered.
    supportsVersion: (current, minimum) => current.localeCompare(minimum, 'en', { numeric: true }) >= 0,
    fetch,
    startAgainAfterExit: () => happened.push('start again'),
    quit: () => {
      happened.push('quit');
      ended();
    },
  });
  updater.on((event) => {
    happened.push(event.type === 'error' ? event.error.message : event.type);
    if (event.type === 'error') ended();
  });
  return { folder, installed, updater, happened, quit };
}

test('a signed package replaces the installed file, and the application starts again', async () => {
  const { folder, installed, updater, happened, quit } = await scene();
  // The download is created with mode 0600, so the 0755 expected below can only come from this
  // file.
  writeFileSync(installed, 'version one', { mode: 0o755 });
  await updater.check();
  await updater.download();
  expect(readFileSync(installed, 'utf8')).toBe('version one');
  updater.installAndReopen();
  await quit;
  expect(readFileSync(installed, 'utf8')).toBe('version two');
  expect(statSync(installed).mode & 0o777).toBe(0o755);
  // Progress is told only when the whole percentage changes; eleven bytes in one part go straight
  // to 100.
  expect(happened).toEqual(['checking', 'available', 'progress', 'downloaded', 'start again', 'quit']);
  expect(readdirSync(folder).sort()).toEqual(['Tavirn', 'app-update.yml']);
});

test('a platform package replaces the whole folder, and nothing beside it', async () => {
  const source = temporaryFolder();
  // The inner folder must be named like the installed one: the updater extracts only
  // "tavirn/Tavirn" and strips both levels, so "new" lands directly in the installed folder and
  // "launcher" nowhere.
  mkdirSync(join(source, 'tavirn/Tavirn'), { recursive: true });
  for (const name of ['tavirn/launcher', 'tavirn/Tavirn/new']) writeFileSync(join(source, name), '');
  const content = execFileSync('tar', ['-cz', '-C', source, 'tavirn']);
  const { folder, installed, updater, quit } = await scene({ kind: 'platform', content, cutOff: true });
  // Would survive if the archive were unpacked over the old folder instead of replacing it.
  writeFileSync(join(installed, 'old'), '');
  await updater.check();
  await updater.download();
  updater.installAndReopen();
  await quit;
  expect(readdirSync(installed)).toEqual(['new']);
  expect(readdirSync(folder).sort()).toEqual(['Tavirn', 'app-update.yml']);
});

// The first two fail in `check`, the others in `download`. "version 666" has the same eleven bytes
// as "version two", so only the hash can tell them apart; the longer one is stopped by the size
// limit while it arrives.
test.each<[string, Scene, string]>([
  ['another key', { signer: generateKeyPairSync('ed25519').privateKey }, 'update_signature_invalid'],
  ['a package for another system', { release: { target: 'appimage-linux-arm64' } }, 'update_feed_invalid'],
  ['a package whose content differs', { served: Buffer.from('version 666') }, 'update_package_invalid'],
  ['a package longer than announced', { served: Buffer.from('version two and more') }, 'update_package_invalid'],
])('%s is refused and leaves nothing behind', async (_, options, code) => {
  const { folder, updater } = await scene(options);
  await expect(updater.check().then(() => updater.download())).rejects.toThrow(code);
  expect(readdirSync(folder)).toEqual(['app-update.yml']);
});

test('an older release is no update, however well signed', async () => {
  const { updater, happened } = await scene({ release: { version: '1.8.9' } });
  await updater.check();
  expect(happened).toEqual(['checking', 'none']);
  await expect(updater.download()).rejects.toThrow('update_not_available');
});

test('a package that changed after its download is not installed', async () => {
  const { folder, installed, updater, happened, quit } = await scene();
  writeFileSync(installed, 'version one');
  await updater.check();
  await updater.download();
  // The updater keeps its download under this name beside the target. Only the second hash, taken
  // at installation, can notice the change.
  writeFileSync(join(folder, '.Tavirn.update'), 'version 666');
  updater.installAndReopen();
  await quit;
  expect(readFileSync(installed, 'utf8')).toBe('version one');
  expect(happened.at(-1)).toBe('update_package_invalid');
  expect(existsSync(installed)).toBe(true);
});
