/*
 * Runs the account files on a temporary folder, with a test vault and a clock that the tests
 * advance themselves. The first group covers service.json, its backups and the wait for the
 * keychain. The second covers what an account keeps between sign-ins: settings in
 * local-connection.json and credentials in saved-connection.json. The last test clears one account
 * from the copies of service.json. Old, damaged and foreign data is produced by writing to these
 * files directly.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { testVault } from '../../../../test/support/vault.js';
import type { Profile } from '../../contracts/profile.js';
import { accountFolder } from '../../domain/account/account-scope.js';
import { createSecureStorage, sealJSON } from '../secure-storage.js';
import { createAccountFiles } from './account-files.js';

const profile: Profile = {
  baseURL: 'https://tavirn.example',
  key: 'k'.repeat(32),
  spaceId: 'space',
  accountId: 'me',
  mode: 'official',
  deviceId: 'device',
  agent: '/usr/bin/openclaw',
  feishu: { appId: 'cli_1', secret: 'secret' },
};
/**
 * In the order in which restore takes its arguments.
 */
const account = [profile.baseURL, profile.spaceId, profile.accountId] as const;

/**
 * The platform is passed on explicitly, so the outcome doesn't depend on the computer that runs
 * the tests. With linux, a read has no time limit.
 */
function prepared(platform: NodeJS.Platform = 'linux') {
  const root = temporaryFolder();
  const vault = testVault();
  const clock = heldClock();
  const messages: string[] = [];
  const secureStorage = createSecureStorage(vault, platform);
  const files = createAccountFiles({
    root: () => root,
    secureStorage,
    reset: async () => {},
    log: async (_, message) => void messages.push(message),
    platform,
    timers: clock.timers,
  });
  // Strings become JSON too: 'first' is stored with its quotes, which is why the backup is later
  // compared with '"first"'.
  const write = (name: string, value: unknown) => writeFileSync(join(root, name), JSON.stringify(value));
  return { root, vault, clock, messages, files, secureStorage, write, folder: accountFolder(root, profile) };
}

describe('the stored profile', () => {
  test('of version 1 is read, kept as a backup and to be written again', async () => {
    const { root, files, secureStorage, write } = prepared();
    await expect(files.read()).rejects.toMatchObject({ code: 'ENOENT' });
    // Sealed under version 1, which read still opens, but answers with rewrite set and a backup
    // beside the file.
    write('service.json', await sealJSON(secureStorage, 1, profile));
    expect(await files.read()).toEqual({ profile, rewrite: true });
    const backup = join(root, 'service.json.v1.backup');
    // The backup has to be the text as it was read, not a new serialization of it.
    expect(readFileSync(backup, 'utf8')).toBe(readFileSync(join(root, 'service.json'), 'utf8'));
    expect(statSync(backup).mode & 0o777).toBe(0o600);

    // Persisting seals under version 2, so the same profile no longer asks to be rewritten.
    await files.persist(profile);
    expect(await files.read()).toEqual({ profile, rewrite: false });
    // This envelope has no sealed content at all; the version is refused before anything is
    // opened.
    write('service.json', { version: 3 });
    await expect(files.read()).rejects.toThrow('unsupported_data_version');
  });

  test('keeps the first copy of a self-hosted one', async () => {
    const { root, files, write } = prepared();
    write('service.json', 'first');
    await files.backupSelf();
    write('service.json', 'second');
    await files.backupSelf();
    expect(readFileSync(join(root, 'service.json.self.backup'), 'utf8')).toBe('"first"');
  });

  test.each([
    ['after 15 seconds', 'system_keychain_unavailable'],
    ['with a quit', 'application_is_quitting'],
  ])('stops waiting for a silent keychain %s', async (way, code) => {
    const { files, vault, clock } = prepared('darwin');
    await files.persist(profile);
    // From here on the vault returns a promise that never settles, so the read can end only
    // through the timeout or the cancel.
    vault.open = () => new Promise(() => {});
    // The expectation is attached before the wait is ended, so the rejection finds a handler as
    // soon as it happens.
    const reading = expect(files.read()).rejects.toThrow(code);
    // The file is read first. Until the wait for the keychain has begun there is no timer to
    // advance and nothing for cancelRead to abort.
    await expect.poll(files.readingKeychain).toBe(true);
    if (way === 'with a quit') files.cancelRead();
    else await clock.advance(15_000);
    await reading;
    // Both ways have to clean up: the flag is down again, and a quit leaves no timer of 15 seconds
    // behind.
    expect([files.readingKeychain(), clock.pending]).toEqual([false, 0]);
  });
});

describe('what an account keeps for its next sign-in', () => {
  test('comes back paused, its credentials only if they were not reset', async () => {
    const { files, folder } = prepared();
    expect(await files.retained.restore(...account)).toEqual({});
    await files.retained.remember({ ...profile, paused: false, accountLocale: 'en' });
    const { key: _key, mode: _mode, ...kept } = profile;
    // It is paused although false was remembered, and the key, the mode and the locale don't come
    // back.
    expect(await files.retained.restore(...account)).toEqual({ ...kept, paused: true });

    await files.retained.remember({ ...profile, localReset: true }, { credentials: false });
    // While the reset stands, damage to the credentials file makes no difference to the result:
    // feishu is left out and the other settings return.
    writeFileSync(join(folder, 'saved-connection.json'), 'unreadable');
    const { feishu: _feishu, ...plain } = kept;
    expect(await files.retained.restore(...account)).toEqual({ ...plain, localReset: true, paused: true });

    // Earlier versions left the mark of the reset there when a platform was connected after it.
    await files.retained.remember({ ...profile, localReset: true });
    // Credentials remembered together with the mark outweigh it: feishu is back and localReset
    // turns false.
    expect(await files.retained.restore(...account)).toEqual({ ...kept, localReset: false, paused: true });
  });

  test('belongs to that account and version alone', async () => {
    const { files, folder } = prepared();
    await files.retained.remember(profile);
    const file = join(folder, 'local-connection.json');
    const settings = JSON.parse(readFileSync(file, 'utf8')) as object;
    // The file stays in the folder of this account but names another one, so finding it by its
    // path is not enough.
    writeFileSync(file, JSON.stringify({ ...settings, accountId: 'you' }));
    await expect(files.retained.restore(...account)).rejects.toThrow('saved_connection_binding_mismatch');
    // Built from the untouched settings again, so that the version is the sole difference.
    writeFileSync(file, JSON.stringify({ ...settings, version: 2 }));
    await expect(files.retained.restore(...account)).rejects.toThrow('saved_connection_version_unsupported');
  });

  test('is set aside when its credentials open no more, unless the storage is only away', async () => {
    const { files, folder, vault, messages } = prepared();
    await files.retained.remember(profile);
    // A locked store may open again later. The restore fails instead of going on without
    // credentials, and their file keeps its name.
    vault.unlocked = false;
    await expect(files.retained.restore(...account)).rejects.toThrow('linux_secret_store_unavailable');
    expect(readdirSync(folder)).toContain('saved-connection.json');

    vault.unlocked = true;
    // Now the store answers, but what was sealed before can't be opened any more.
    vault.loseKey();
    const restored = await files.retained.restore(...account);
    // The agent comes from the settings, which are still readable; feishu went with the
    // credentials.
    expect([restored.agent, restored.feishu]).toEqual([profile.agent, undefined]);
    expect(readdirSync(folder).sort()).toEqual([
      'local-connection.json',
      expect.stringMatching(/^saved-connection\.json\../),
    ]);
    // One message in all: the attempt with the locked store reported no damage.
    expect(messages).toEqual(['saved_connection_damaged']);
  });

  test('is set aside whole when its settings are damaged', async () => {
    const { files, folder } = prepared();
    await files.retained.remember(profile);
    // JSON that breaks off in the middle, as after an incomplete write.
    writeFileSync(join(folder, 'local-connection.json'), '{"version":1,');
    expect(await files.retained.restore(...account)).toEqual({});
    // The second call must find an account with nothing kept, not trip over what the first one set
    // aside.
    expect(await files.retained.restore(...account)).toEqual({});
  });
});

test('clearing removes the account from every copy, and nothing of others', async () => {
  const { root, files, secureStorage, write } = prepared();
  // The same server and space with another account id, so the id alone tells the two apart.
  const other = await sealJSON(secureStorage, 2, { ...profile, accountId: 'you' });
  await files.persist(profile);
  write('service.json.v1.backup', await sealJSON(secureStorage, 1, profile));
  write('service.json.0123456789abcdef.tmp', await sealJSON(secureStorage, 2, profile));
  write('service.json.self.backup', other);
  // Nothing shows whose profile this is, so it has to stay.
  write('service.json.unreadable', 'text');
  // It holds the account's profile, but under a name outside the service.json family. The link
  // below has a fitting name and leads here; neither of the two may be removed.
  write('elsewhere', await sealJSON(secureStorage, 2, profile));
  symlinkSync(join(root, 'elsewhere'), join(root, 'service.json.link'));
  mkdirSync(join(root, 'service.json.folder'));

  await files.retained.clear(profile);
  const left = ['elsewhere', 'service.json.folder', 'service.json.link', 'service.json.self.backup'];
  expect(readdirSync(root).sort()).toEqual([...left, 'service.json.unreadable']);
  // existsSync follows the link, so this also proves that its target is still there.
  expect(existsSync(join(root, 'service.json.link'))).toBe(true);
});
