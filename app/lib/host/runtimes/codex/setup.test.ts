import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { codexInstallation, openToOthers } from '../../../../../test/support/agents/installations.js';
import type { InstallerOptions } from '../setup/installation.js';

/** A Codex, and the accounts of a desktop that want to be set up in it. */
async function begin() {
  const { codex, commands, data, install } = await codexInstallation();
  const read = (file: string) => JSON.parse(readFileSync(file, 'utf8'));
  return {
    codex,
    read: () => ({ hooks: read(codex.files.hooks).hooks, server: read(codex.files.toolServers).tavirn }),
    /** Whether Codex was told to use another tool server. */
    registers: () => commands.splice(0).some((command) => command.startsWith('mcp add')),
    install: (account: string, options: Partial<InstallerOptions> = {}) =>
      install({ directory: join(data, 'spaces', account.repeat(64)), space: account, ...options }),
  };
}

const commandsIn = (hooks: Record<string, any[]>) =>
  Object.values(hooks).flatMap((groups) => groups.flatMap((group) => group.hooks.map((hook: any) => hook.command)));

test('the account that is set up last has Codex, with one set of hooks', async () => {
  const { codex, install, read, registers } = await begin();
  writeFileSync(codex.files.hooks, JSON.stringify({ hooks: { Stop: [{ hooks: [{ command: 'beep' }] }] } }));
  const first = await install('a');
  expect(first).toMatchObject({ version: '0.98.0', serverVersion: '0.98.0', host: 'cli/desktop' });
  expect(registers()).toBe(true);
  expect(await install('a', { previous: first, reuse: true })).toBe(first);
  expect(registers()).toBe(false);

  const second = await install('b');
  expect(second.pluginPath).toBe(first.pluginPath);
  expect(second.instanceId).toBe(first.instanceId);
  const { hooks, server } = read();
  expect(server.args.at(-1)).toBe(second.configFile);
  expect(commandsIn(hooks).sort()).toEqual(['beep', ...Array(6).fill(second.hookCommand)]);
  expect(hooks.SessionEnd[0].hooks[0].timeout).toBe(3);

  rmSync(second.root!, { recursive: true });
  expect(commandsIn(read().hooks)).toContain(second.hookCommand);
  const third = await install('c', { node: '/moved/tavirn' });
  expect(commandsIn(read().hooks).sort()).toEqual(['beep', ...Array(6).fill(third.hookCommand)]);
});

test('brings back hooks that got lost, also from a desktop that has moved', async () => {
  const { codex, install, read, registers } = await begin();
  const first = await install('a');
  rmSync(codex.files.hooks);
  const again = await install('a', { previous: first, reuse: true });
  expect(commandsIn(read().hooks)).toEqual(Array(6).fill(first.hookCommand));
  registers();
  const moved = await install('a', { previous: again, reuse: true, node: '/moved/tavirn' });
  expect(registers()).toBe(true);
  expect(read().server.command).toBe('/moved/tavirn');
  expect(commandsIn(read().hooks)).toEqual(Array(6).fill(moved.hookCommand));
  expect(moved.installationId).toBe(first.installationId);
});

test('mends files that a backup has opened to others', async () => {
  const { install } = await begin();
  const first = await install('a');
  const folders = [first.root!, first.pluginPath!];
  execFileSync('chmod', ['-R', 'a+rX', ...folders]);
  expect(await install('a', { previous: first, reuse: true })).toMatchObject({ installationId: first.installationId });
  expect(folders.flatMap(openToOthers)).toEqual([]);
});

test("leaves somebody else's tool server alone, and undoes its hooks when Codex refuses ours", async () => {
  const { codex, install } = await begin();
  const foreign = { tavirn: { command: 'x', args: ['mcp'], env: {} } };
  writeFileSync(codex.files.toolServers, JSON.stringify(foreign));
  await expect(install('a')).rejects.toThrow('runtime_mcp_name_conflict');
  rmSync(codex.files.toolServers);

  const hooks = '{ "hooks": {} }\n';
  writeFileSync(codex.files.hooks, hooks);
  const binary = join(codex.bin, 'refusing');
  const script = `#!/bin/sh\n[ "$1 $2" = "mcp add" ] && exit 1\nexec '${codex.launcher}' "$@"\n`;
  writeFileSync(binary, script, { mode: 0o755 });
  await expect(install('a', { binary })).rejects.toThrow('Command refusing failed');
  expect(readFileSync(codex.files.hooks, 'utf8')).toBe(hooks);
});
