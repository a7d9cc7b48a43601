/*
 * Tests the preferences service on a real file in a temporary folder, with the login item, the
 * account and the service's answers replaced. The tests turn the switches in world to make single
 * steps fail or to report a quit, and stored() reads back what really lies on disk. Between them
 * they cover the first run, unreadable and damaged files, undone and parallel changes, and the
 * language that belongs to the account.
 */
import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ProfileView } from '../../contracts/profile.js';
import { createPreferencesStorage } from '../../host/account/preferences-file.js';
import { createPreferencesService } from './preferences.js';

/**
 * Has no accountLocale, so at first the account says nothing about the language.
 */
const profile: ProfileView = {
  baseURL: 'https://service.example',
  key: 'k',
  spaceId: 's',
  accountId: 'a',
  mode: 'official',
  deviceId: 'd',
};

/**
 * world is used in closures above its own declaration. That works because they only run once a
 * test calls the service.
 */
function setUp({ manageLoginItem = true } = {}) {
  const file = join(temporaryFolder(), 'preferences.json');
  const storage = createPreferencesStorage(
    () => file,
    async (...line) => void world.logged.push(line),
  );
  const account = { profile: profile as ProfileView | null, epoch: 1, error: '', clearing: false };
  const world = {
    blocked: false,
    login: undefined as boolean | undefined,
    loginFails: false,
    writeFails: false,
    languages: ['en'],
    api: async (): Promise<unknown> => ({}),
    synced: [] as string[],
    changes: 0,
    logged: [] as unknown[],
  };
  const service = createPreferencesService({
    account,
    storage: {
      ...storage,
      // Fails before the real write, so the file keeps its old content just as if the disk were
      // full.
      write: async (value) => {
        if (world.writeFails) throw new Error('ENOSPC');
        await storage.write(value);
      },
    },
    system: {
      languages: () => world.languages,
      setLogin: async (enabled) => {
        if (world.loginFails) throw new Error('refused');
        world.login = enabled;
      },
      opensAtLogin: async () => world.login === true,
    },
    manageLoginItem,
    // Read anew at each call, which lets a test begin a quit and take it back.
    blocked: () => world.blocked,
    storageBlocked: () => false,
    // Runs the guard before the profile is replaced. A guard that throws therefore leaves the very
    // same profile object in place.
    updateProfile: async (change, guard) => {
      guard?.();
      account.profile = change(account.profile!);
    },
    syncLocale: async (value) => void world.synced.push(value),
    api: () => world.api(),
    updateTray() {},
    log: async (...line) => void world.logged.push(line),
    changed: () => world.changes++,
  });
  // Reads the file and not the service's memory, so a change that was only kept in memory would be
  // noticed.
  const stored = () => (JSON.parse(readFileSync(file, 'utf8')) as { preferences: Record<string, unknown> }).preferences;
  return { file, service, account, world, stored };
}

test('the first run opens the application at login and says so when it cannot', async () => {
  const good = setUp();
  await good.service.initialize();
  expect(good.world.login).toBe(true);
  // No file existed, so the defaults were written, with the login item already switched on.
  expect(good.stored()).toEqual({ theme: 'system', locale: 'en', sidebarCollapsed: false, launchAtLogin: true });

  const refused = setUp();
  refused.world.loginFails = true;
  await refused.service.initialize();
  // The file records what really holds: the login item was refused, so false is stored although
  // the default is true.
  expect(refused.stored().launchAtLogin).toBe(false);
  expect(refused.service.snapshot().startupError).toBe('未能启用登录时启动，请重新开启开关。');
  refused.world.loginFails = false;
  // Goes from false to true, and a saved change of this setting is what clears the startup error.
  await refused.service.change({ launchAtLogin: true });
  expect(refused.service.snapshot().startupError).toBe('');
});

// The cases are a value that isn't allowed, a setting named like something every object inherits,
// content that isn't an object, and a version that isn't supported.
test.each([
  ['{"version":1,"preferences":{"theme":"pink"}}', 'local_preferences_invalid'],
  ['{"version":1,"preferences":{"constructor":true}}', 'local_preferences_invalid'],
  ['[]', 'local_preferences_invalid'],
  ['{"version":2,"preferences":{}}', 'local_preferences_version_unsupported'],
])('the file %s is left alone, and changes fail, until it is mended', async (content, code) => {
  const { file, service } = setUp();
  await writeFile(file, content);
  expect(await service.initialize()).toEqual({ ready: false });
  await expect(service.change({ theme: 'dark' })).rejects.toThrow(code);
  // Neither initialize() nor the refused change may write here, or the user's file would be
  // replaced by defaults.
  expect(readFileSync(file, 'utf8')).toBe(content);
  await writeFile(file, '{"version":1,"preferences":{"sidebarCollapsed":true}}');
  // Loading again clears the error, and the next change then builds on the mended file:
  // sidebarCollapsed is kept beside the new theme.
  expect(await service.load()).toEqual({ ready: true });
  expect(await service.change({ theme: 'dark' })).toMatchObject({ theme: 'dark', sidebarCollapsed: true });
});

test('a file that a power cut has damaged makes way for a new one', async () => {
  const { file, service, stored, world } = setUp();
  // An empty file counts as lost and not as new, so the first run, which would switch the login
  // item on, is left out.
  await writeFile(file, '');
  expect(await service.initialize()).toEqual({ ready: true });
  // The user may have turned it off.
  expect(world.login).toBeUndefined();
  await service.change({ theme: 'dark' });
  // false comes from asking the system whether the application opens at login, since the file can
  // no longer tell.
  expect(stored()).toMatchObject({ theme: 'dark', launchAtLogin: false });
  expect(world.logged).toMatchObject([['storage', {}, { file: 'preferences.json' }]]);
});

test('a failed change leaves file, login item and preferences as they were', async () => {
  const { service, world, stored } = setUp();
  await service.initialize();
  const before = stored();
  world.writeFails = true;
  await expect(service.change({ launchAtLogin: false })).rejects.toThrow('ENOSPC');
  // The login item is switched before the file is written. When the write fails it is switched
  // back, so it is true again and not false.
  expect(world.login).toBe(true);
  world.writeFails = false;
  // Now the first step fails already, and the file is never reached.
  world.loginFails = true;
  await expect(service.change({ launchAtLogin: false })).rejects.toThrow('refused');
  await expect(service.change({ sidebarCollapsed: 'yes' as never })).rejects.toThrow('invalid_preferences');
  await expect(service.change({ accountLocale: 'fr' as never })).rejects.toThrow('invalid_locale');
  // Compares both the file and the memory with the state before the four failed changes.
  expect([stored(), service.snapshot().preferences]).toEqual([before, before]);
});

test('parallel changes all arrive, and the drain waits for them', async () => {
  const { service, stored } = setUp();
  await service.initialize();
  // Both changes start before either has ended. The second merges with what the first has saved;
  // if both began from the same old settings, the later write would drop the theme.
  const changes = [service.change({ theme: 'dark' }), service.change({ sidebarCollapsed: true })];
  // The file is read right after the drain, before the changes themselves are awaited, so it is
  // the drain that has to wait.
  await service.drain();
  expect(stored()).toMatchObject({ theme: 'dark', sidebarCollapsed: true });
  await Promise.all(changes);
});

test('a start-up cut short by a quit never writes defaults over what was chosen', async () => {
  const { file, service, world, stored } = setUp();
  await writeFile(file, '{"version":1,"preferences":{"theme":"dark","launchAtLogin":false}}');
  world.blocked = true;
  // While the application is quitting nothing is read, so the service still holds its defaults
  // afterwards.
  expect(await service.initialize()).toEqual({ ready: false });
  await expect(service.change({ sidebarCollapsed: true })).rejects.toThrow('application_is_quitting');
  world.blocked = false;
  // The first change after the failed quit has to read the file itself. Without that, theme would
  // be back at system and launchAtLogin at true.
  await service.change({ sidebarCollapsed: true });
  expect(stored()).toMatchObject({ theme: 'dark', sidebarCollapsed: true, launchAtLogin: false });
});

test('a language chosen here beats an account summary that was asked for before', async () => {
  const { service, account, world, stored } = setUp();
  await service.initialize();
  // Stands for a summary requested now, whose answer arrives only after the user has chosen a
  // language.
  const revision = service.localeObservationRevision();
  const owner = account.profile;
  await service.change({ accountLocale: 'zh-CN' });
  // Brings the old revision, which the change has raised since, so the outdated en is dropped.
  await service.observeLocale('en', owner, 1, revision);
  expect(stored().locale).toBe('account');
  expect(service.displayLocale()).toBe('zh-CN');
  expect([account.profile?.accountLocale, world.synced]).toEqual(['zh-CN', ['zh-CN']]);

  // Without a revision the current one applies, so this newer summary is taken over.
  await service.observeLocale('en', account.profile, 1);
  expect(service.displayLocale()).toBe('en');
  // The observed en belongs to the earlier epoch and account. For the new one the locale in its
  // own profile counts until a summary arrives.
  account.epoch++;
  account.profile = { ...profile, accountId: 'b', accountLocale: 'zh-CN' };
  expect(service.displayLocale()).toBe('zh-CN');
});

test('a language refused by the service, or answered for another account, changes nothing here', async () => {
  const { service, account, world, stored } = setUp();
  await service.initialize();
  world.api = () => Promise.reject(new Error('service_timeout'));
  await expect(service.change({ accountLocale: 'zh-CN' })).rejects.toThrow('service_timeout');
  // The account changes while the service is answering. The request succeeds, but the guard then
  // refuses to store its result with the new account.
  world.api = async () => void account.epoch++;
  await expect(service.change({ accountLocale: 'zh-CN' })).rejects.toThrow('account_identity_changed');
  expect(stored().locale).toBe('en');
  // Checks for the same object, not only equal content: the profile was never replaced.
  expect(account.profile).toBe(profile);
});
