/*
 * Runs the setup reset on a real temporary folder and checks which files stay, move to "recovery"
 * or disappear. The history callbacks are replaced by ones that note their arguments, so their
 * order can be checked as well. A second group covers when the plugin's connection file is
 * removed.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { ProfileView } from '../../contracts/profile.js';
import { accountFolder, accountStatePath } from '../../domain/account/account-scope.js';
import { sourceStateFile } from '../sources/source-state.js';
import { createSetupReset } from './setup-reset.js';

const profile: ProfileView = {
  baseURL: 'https://tavirn.example',
  key: 'key',
  spaceId: 'space',
  accountId: 'me',
  mode: 'official',
  deviceId: 'device',
  agent: '/usr/bin/openclaw',
  integration: { installed: true, installationId: 'mine' },
  lark: { appId: 'cli_2', secret: 'secret' },
};

/**
 * Both callbacks write to one list: a single entry means the view was cleared, a pair means the
 * stores were. The data folder also serves as the plugin's folder here.
 */
function prepared() {
  const root = temporaryFolder();
  const folder = accountFolder(root, profile);
  const cleared: string[][] = [];
  const { resetLocalFiles } = createSetupReset({
    root: () => root,
    openClawDirectory: () => root,
    clearHistoryView: async ({ deviceId }) => void cleared.push([deviceId]),
    clearStoredHistory: (statePath, device) => void cleared.push([statePath, device]),
  });
  mkdirSync(folder, { recursive: true });
  return { root, folder, cleared, reset: () => resetLocalFiles(profile) };
}

test('what was configured goes to recovery, where nothing is ever overwritten', async () => {
  const { root, folder, cleared, reset } = prepared();
  const statePath = accountStatePath(root, profile);
  const put = (name: string, text = name) => writeFileSync(join(folder, name), text);
  // Each file holds its own name as text. The one ending in ".x" shows that copies of the saved
  // credentials are deleted along with them.
  const others = ['bridge.json', 'bridge.json.state', 'device-route.json', 'saved-connection.json'];
  for (const name of [...others, 'saved-connection.json.x']) put(name);
  put('agent-rules.json', 'first');
  writeFileSync(sourceStateFile(root, profile, 'reference', 'lark'), 'references');
  await reset();
  expect(cleared).toEqual([['device'], [statePath, 'device']]);
  // The bridge's state and the device identity are no configuration and stay. No saved-connection
  // file is left, and none went to recovery either, as the list further down shows.
  expect(readdirSync(folder).sort()).toEqual([
    'bridge.json.state',
    'device-route.json',
    'local-connection.json',
    'recovery',
  ]);
  expect(JSON.parse(readFileSync(join(folder, 'local-connection.json'), 'utf8'))).toMatchObject({
    version: 1,
    deviceId: 'device',
    agent: '',
    localReset: true,
  });

  // The name is taken in recovery by now, so the second file has to arrive with a suffix. Sorting
  // puts the bare name first, which is why the contents read "first", then "second".
  put('agent-rules.json', 'second');
  await reset();
  const recovery = readdirSync(join(folder, 'recovery')).sort();
  const second = expect.stringMatching(/^agent-rules\.json\../) as string;
  expect(recovery).toEqual(['agent-rules.json', second, 'bridge.json', 'lark-references.json']);
  expect(recovery.slice(0, 2).map((name) => readFileSync(join(folder, 'recovery', name), 'utf8'))).toEqual([
    'first',
    'second',
  ]);
});

// The flag says whether the file stays. Only a readable connection with the profile's own
// installation is removed; the third one is cut off in the middle of its JSON and therefore stays.
test.each([
  ['{"installationId":"mine"}', false],
  ['{"installationId":"of another installation"}', true],
  ['{"installationId":"mine', true],
])("the plugin's connection %s stays: %s", async (connection, stays) => {
  const { root, reset } = prepared();
  writeFileSync(join(root, 'connection.json'), connection);
  await reset();
  expect(readdirSync(root).includes('connection.json')).toBe(stays);
});
