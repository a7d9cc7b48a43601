import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hermesInstallation, hermesPlugin, openToOthers } from '../../../../../test/support/agents/installations.js';
import { watchFlushes } from '../../../../../test/support/flushes.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { Manifest } from '../../../contracts/profile.js';
import { readPrivate } from '../protocol/private-files.js';

let data: string;
let home: string;
let install: Awaited<ReturnType<typeof hermesInstallation>>['install'];

beforeEach(async () => {
  ({ data, home, install } = await hermesInstallation());
});

const pluginOf = ({ pluginPath = '' }: Manifest) => readPrivate<Manifest>(join(pluginPath, 'connection.json'));
const secondAccount = () => ({ directory: join(data, 'spaces', 'b'.repeat(64)), space: 'other' });

/** A release in a folder of its own. */
function release(version: string): string {
  const folder = temporaryFolder();
  cpSync(hermesPlugin, folder, { recursive: true });
  const file = join(folder, 'package.json');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), version }));
  return folder;
}

test('an installation is found again by a repair, an added connection, and after the data folder was deleted', async () => {
  const plugins = join(home, 'plugins');
  mkdirSync(plugins);
  const taken = await watchFlushes(plugins);
  const first = await install();
  expect(taken()).toEqual([]);
  expect(first).toMatchObject({ runtime: 'hermes', profile: 'default', version: '1.4.2', host: 'cli/gateway' });
  expect(JSON.parse(readFileSync(join(home, 'config.yaml'), 'utf8'))).toEqual({
    plugins: { enabled: ['tavirn-origin'] },
  });
  expect(await install({ previous: first, reuse: true })).toBe(first);

  const updated = await install({ previous: first, pluginSource: release('0.2.0') });
  expect(updated.installationId).toBe(first.installationId);
  await install({ previous: first });
  expect(JSON.parse(readFileSync(join(first.pluginPath!, 'package.json'), 'utf8'))).toMatchObject({ version: '0.2.0' });

  rmSync(join(data, 'spaces'), { recursive: true });
  expect((await install()).installationId).toBe(first.installationId);
});

test('another account of this desktop takes the profile over, unless Hermes refuses it', async () => {
  const first = await install();
  const binary = join(temporaryFolder(), 'refusing');
  writeFileSync(binary, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  await expect(install({ ...secondAccount(), binary })).rejects.toThrow('hermes_plugin_activation_required');
  expect(await pluginOf(first)).toMatchObject({ installationId: first.installationId, space: 'space' });

  const second = await install({ ...secondAccount() });
  expect(second.instanceId).toBe(first.instanceId);
  expect(second.installationId).not.toBe(first.installationId);
  expect(await pluginOf(second)).toMatchObject({ installationId: second.installationId, space: 'other' });

  // The account that had it is gone.
  rmSync(second.root!, { recursive: true });
  expect(await pluginOf(await install())).toMatchObject({ space: 'space' });
});

test.each<[string, (folder: string) => void]>([
  ['a folder of another plugin', (folder) => mkdirSync(folder)],
  ['a link to one of ours', (folder) => symlinkSync(temporaryFolder(), folder)],
  ['a file', (folder) => writeFileSync(folder, '')],
])('%s stays as it is', async (_what, place) => {
  const plugins = join(home, 'plugins');
  mkdirSync(plugins);
  place(join(plugins, 'tavirn-origin'));
  await expect(install()).rejects.toThrow('runtime_plugin_name_conflict');
});

test('our plugin is mended when a backup has opened it to others', async () => {
  const { pluginPath = '', installationId } = await install();
  execFileSync('chmod', ['-R', 'a+rX', pluginPath]);
  expect(await install()).toMatchObject({ installationId });
  expect(openToOthers(pluginPath)).toEqual([]);
});

test('a plugin of another desktop stays as it is', async () => {
  const first = await install();
  const elsewhere = temporaryFolder();
  const other = { directory: join(elsewhere, 'spaces', 'a'.repeat(64)), managedSpaces: join(elsewhere, 'spaces') };
  await expect(install({ ...other })).rejects.toThrow('runtime_plugin_name_conflict');
  expect(await pluginOf(first)).toMatchObject({ root: first.root });
});

test('the profile is the folder of the home, and has a plain name', async () => {
  const work = join(home, 'profiles', 'work');
  mkdirSync(work, { recursive: true });
  expect(await install({ home: work })).toMatchObject({ profile: 'work', home: work });
  await expect(install({ profile: 'my work' })).rejects.toThrow('hermes_profile_invalid');
});
