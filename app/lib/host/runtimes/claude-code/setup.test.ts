import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { claudeInstallation, openToOthers } from '../../../../../test/support/agents/installations.js';
import { readNativeFile, replaceNativeFile, restoreNativeFile, settingsIn } from '../setup/native-files.js';

const foreign = {
  hooks: { Stop: [{ hooks: [{ type: 'command', command: 'beep' }] }], Other: ['kept'] },
  theme: 'dark',
};

/** A user's Claude Code with settings of its own. */
async function begin() {
  const installation = await claudeInstallation();
  const { state, settings } = installation.claude.files;
  const read = (file: string) => JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(settings, JSON.stringify(foreign));
  writeFileSync(state, JSON.stringify({ mcpServers: { other: { command: 'x' } }, projects: {} }));
  return {
    ...installation,
    files: { state, settings },
    read: () => ({ state: read(state), settings: read(settings) }),
  };
}

test("keeps the user's settings, and has one group in each event however often and from where it is set up", async () => {
  const { install, options, read, setup, files } = await begin();
  const first = await install();
  expect(await setup.isWired(first, options.node)).toBe(true);
  expect(await setup.isWired(first, '/moved/tavirn')).toBe(false);

  const again = await install({ node: "/it's/moved", previous: first });
  // Without the profile's memory, and later without any.
  const reset = await install();
  const other = { directory: join(dirname(options.directory), 'b'.repeat(64)), node: '/moved/again' };
  await expect(install(other)).rejects.toThrow('runtime_mcp_name_conflict');
  rmSync(options.directory, { recursive: true });
  const anew = await install(other);
  expect([again.installationId, reset.installationId]).toEqual([first.installationId, first.installationId]);
  expect(anew.installationId).not.toBe(first.installationId);
  expect(again.hookCommand).toContain(`env DESKTOP_RUN_SCRIPT=1 '/it'\\''s/moved' '`);

  const { state, settings } = read();
  expect(state).toMatchObject({
    mcpServers: { other: { command: 'x' }, tavirn: { command: '/moved/again' } },
    projects: {},
  });
  expect(settings).toMatchObject({ theme: 'dark', hooks: { Other: ['kept'] } });
  const commands = Object.values<any[]>({ ...settings.hooks, Other: [] })
    .flat()
    .flatMap(({ hooks }) => hooks.map((hook: any) => hook.command));
  expect(commands.sort()).toEqual(['beep', ...Array(6).fill(anew.hookCommand)]);
  rmSync(files.settings);
  expect(await setup.isWired(anew, '/moved/again')).toBe(false);
});

test.each<[string, 'state' | 'settings', string | Buffer, string]>([
  ['somebody else’s tool server', 'state', '{"mcpServers":{"tavirn":{"command":"x"}}}', 'runtime_mcp_name_conflict'],
  ['an event that is no list', 'settings', '{"hooks":{"PreToolUse":{}}}', 'runtime_native_configuration_invalid'],
  ['broken settings with a secret', 'settings', '{"TOKEN": sk-live-12', 'runtime_native_configuration_invalid'],
  ['a list of servers', 'state', '{"mcpServers":[]}', 'runtime_native_configuration_invalid'],
  ['a number that would change', 'state', '{"id":12345678901234567891}', 'runtime_native_configuration_invalid'],
  [
    'a letter of another encoding',
    'state',
    Buffer.from('{"name":"Zo\xeb"}', 'latin1'),
    'runtime_native_configuration_invalid',
  ],
])('leaves everything alone for %s', async (_name, file, text, code) => {
  const { install, options, files } = await begin();
  writeFileSync(files[file], text);
  const before = Object.values(files).map((path) => readFileSync(path));
  await expect(install()).rejects.toMatchObject({ message: code });
  expect(Object.values(files).map((path) => readFileSync(path))).toEqual(before);
  expect(existsSync(join(options.directory, 'runtimes'))).toBe(false);
});

test('mends files that a backup has opened to others, and removes what a killed set-up left', async () => {
  const { install, files } = await begin();
  const { root = '', installationId } = await install();
  execFileSync('chmod', ['-R', 'a+rX', root]);
  const left = `${files.state}.${'a'.repeat(16)}.tmp`;
  writeFileSync(left, '{}');
  utimesSync(left, 1, 1);
  expect(await install()).toMatchObject({ installationId });
  expect(openToOthers(root)).toEqual([]);
  expect(existsSync(left)).toBe(false);
});

test('reads settings with a picture that somebody pasted', () => {
  const settings = { picture: 'x'.repeat(12_000_000) };
  expect(settingsIn({ text: JSON.stringify(settings), mode: 0o600 }).picture).toHaveLength(12_000_000);
});

test('never writes over what another program has just written, and puts the first file back as it was', async () => {
  const { files } = await begin();
  const text = '{ "count": 1.0 }\n';
  writeFileSync(files.state, text);
  chmodSync(files.state, 0o644);
  const before = readNativeFile(files.state);
  const written = await replaceNativeFile(files.state, before, { count: 2 });
  await expect(replaceNativeFile(files.state, before, {})).rejects.toThrow('runtime_native_configuration_changed');
  await restoreNativeFile(files.state, before, written);
  expect(readFileSync(files.state, 'utf8')).toBe(text);
  expect(statSync(files.state).mode & 0o777).toBe(0o644);

  await restoreNativeFile(files.state, null, text);
  expect(existsSync(files.state)).toBe(false);
});
