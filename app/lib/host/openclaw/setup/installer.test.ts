import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Release } from '../../../../../service/agents/openclaw/index.js';
import { startOpenClaw } from '../../../../../test/support/agents/agents.js';
import { watchFlushes } from '../../../../../test/support/flushes.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { IntegrationRecord } from '../../../contracts/profile.js';
import { CommandError, runCommand, type RunCommand } from '../../commands.js';
import { createOpenClawHost } from '../openclaw-host.js';

const shipped = join(import.meta.dirname, '../../../../integrations/openclaw');
const connection = { socket: '/nowhere/agent.sock', service: 'https://a.b', space: 's' };
const enabledSoon = 'plugins enable tavirn-origin';

/** A desktop beside a running OpenClaw. */
async function desktop({ release }: { release?: Release } = {}) {
  const openclaw = await startOpenClaw({ release });
  const folder = join(temporaryFolder(), 'integrations/tavirn-origin');
  const commands: string[] = [];
  const late = new Set<string>();
  const exec: RunCommand = async (file, args, options) => {
    const command = args.join(' ');
    commands.push(command);
    const output = await runCommand(file, args, options);
    if (late.has(command)) throw new CommandError(file, { ...output, timedOut: true });
    return output;
  };
  const host = createOpenClawHost({
    destination: () => folder,
    desktopVersion: '0.3.0',
    bundledSource: () => shipped,
    agent: () => openclaw.launcher,
    exec,
    env: () => process.env,
    socket: () => connection.socket,
    detect: async () => {},
    download: async () => ({ source: shipped }),
  });
  const stages: string[] = [];
  return {
    openclaw,
    host,
    folder,
    commands,
    late,
    stages,
    connected: () => JSON.parse(readFileSync(join(folder, 'connection.json'), 'utf8')),
    install: (previous?: IntegrationRecord, more: { refreshRuntime?: boolean; existingOnly?: boolean } = {}) => {
      const onProgress = (stage: string) => void stages.push(stage);
      return host.install({ source: shipped, connection, previous, onProgress, assertCurrent: () => {}, ...more });
    },
  };
}

/** As an older release left it. */
function makeOlder(folder: string) {
  const file = join(folder, 'package.json');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), version: '0.1.0' }));
  mkdirSync(join(folder, 'skills/tavirn-feedback'), { recursive: true });
}

const contents = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => [entry.name, readFileSync(join(entry.parentPath, entry.name), 'utf8')]);

test.each<[Release, Partial<IntegrationRecord>]>([
  ['2026.3.7', { reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_unsupported' }],
  ['2026.4.24', { reloadRequired: true, reloadIssue: 'openclaw_plugin_reload_unsupported' }],
  ['2026.9.6', { reloadRequired: false, runtimeGeneration: 1 }],
])('installs into OpenClaw %s, and finds it there the next time', async (release, outcome) => {
  const { install, host, connected, commands, stages } = await desktop({ release });
  const record = await install();
  expect(record).toMatchObject({ installed: true, version: 2, enabled: true, hostVersion: release, ...outcome });
  expect(connected()).toEqual({ version: 1, ...connection, installationId: record.installationId });
  expect(await host.linked(await host.plugins())).toBe(true);
  expect(commands.some((command) => command.includes('allowConversationAccess'))).toBe(release !== '2026.3.7');
  expect(stages.filter((stage, index) => stage !== stages[index - 1])).toEqual([
    'version',
    'permissions_check',
    'cli_check',
    'copying',
    'plugin_install',
    ...(release === '2026.3.7' ? [] : ['permissions_save']),
    'plugin_enable',
    'plugin_reload_check',
    ...(release === '2026.9.6' ? ['plugin_reload'] : []),
  ]);

  if (record.reloadRequired) return;
  commands.length = 0;
  expect(await install(record)).toEqual({ ...record, reused: true });
  expect(commands).toEqual(['--version', 'config get plugins --json']);
  expect(await install(record, { refreshRuntime: true })).toMatchObject({ reused: true, runtimeGeneration: 2 });
  const other = await install({ ...record, installationId: 'of another account' });
  expect(other.installationId).not.toBe(record.installationId);
});

test('a failed update leaves the old copy, byte for byte', async () => {
  const { openclaw, install, folder } = await desktop();
  const record = await install();
  makeOlder(folder);
  const before = contents(folder);
  await openclaw.fail({ command: enabledSoon, idle: true, error: 'A secret', exit: 1 });
  await expect(install(record, { existingOnly: true })).rejects.toThrow(/^openclaw_plugin_enable_failed$/);
  expect(contents(folder)).toEqual(before);
  expect(existsSync(`${folder}.previous`)).toBe(false);

  const taken = await watchFlushes(join(folder, '..'));
  const updated = await install(record, { existingOnly: true });
  expect(taken()).toEqual([]);
  expect(updated).toMatchObject({ reloadRequired: false, runtimeGeneration: 2 });
  expect(existsSync(join(folder, 'skills/tavirn-feedback'))).toBe(false);
  expect(existsSync(`${folder}.previous`)).toBe(true);
});

test('completes an installation that OpenClaw kept although it failed', async () => {
  const { openclaw, install, connected } = await desktop();
  await openclaw.fail({ command: 'plugins install', error: 'Plugin "tavirn-origin" installation is saved.', exit: 1 });
  const record = await install();
  expect(record).toMatchObject({
    enabled: false,
    installPersisted: true,
    reloadRequired: true,
    cliExitCode: 1,
    reloadIssue: 'openclaw_plugin_install_failed',
  });
  const completed = await install(record);
  expect(completed).toMatchObject({ enabled: true, installPersisted: false, runtimeGeneration: 1 });
  expect(completed.installationId).toBe(connected().installationId);
});

test('an enable command that takes too long is judged by its effect', async () => {
  const { openclaw, install, late, folder } = await desktop();
  late.add(`${enabledSoon} --accept-capabilities`);
  expect(await install()).toMatchObject({ enabled: true, reloadRequired: false });

  makeOlder(folder);
  await openclaw.fail({ command: enabledSoon, idle: true });
  rmSync(openclaw.configuration);
  const pending = await install();
  expect(pending).toMatchObject({ enabled: false, activationPending: true, reloadRequired: true });
  late.clear();
  expect(await install(pending)).toMatchObject({ enabled: true, reloadRequired: false });
});

test.each<[string, (folder: string, record: IntegrationRecord) => IntegrationRecord | undefined]>([
  ['a copy half written', (folder, record) => (rmSync(join(folder, 'connection.json')), record)],
  [
    'a folder deleted before it was complete',
    (folder, record) => (rmSync(folder, { recursive: true }), { ...record, installPersisted: true }),
  ],
  ['an account that left', () => undefined],
  ['a reload that never came', (_folder, record) => ({ ...record, reloadRequired: true })],
  ['an end just before the last step', (_folder, record) => record],
])('after %s the next installation works', async (_name, interrupt) => {
  const { install, folder, host } = await desktop();
  const record = await install();
  cpSync(folder, join(folder, '../partial'), { recursive: true });
  writeFileSync(join(folder, '../partial/connection.json'), '{"installationId":"earlier"}');
  renameSync(join(folder, '../partial'), `${folder}.previous`);
  const next = await install(interrupt(folder, record));
  expect(next).toMatchObject({ enabled: true, reloadRequired: false });
  await host.confirmBackup(next.installationId);
  expect(existsSync(`${folder}.previous`)).toBe(false);
});

test('an update that was cut off after its files were copied is made again, and loaded', async () => {
  const { install, folder } = await desktop();
  const record = await install();
  cpSync(folder, `${folder}.previous`, { recursive: true });
  makeOlder(`${folder}.previous`);
  expect(await install(record)).toMatchObject({ reloadRequired: false, runtimeGeneration: 2 });
});

test('never goes against what the user forbids, nor replaces what is newer', async () => {
  const { openclaw, install, folder } = await desktop();
  const configure = (plugins: object) => writeFileSync(openclaw.configuration, JSON.stringify({ plugins }));
  configure({ deny: ['tavirn-origin'] });
  await expect(install()).rejects.toThrow('openclaw_hook_permission_denied');
  configure({});
  const record = await install();
  const file = join(folder, 'package.json');
  writeFileSync(file, readFileSync(file, 'utf8').replace(/"version": ".*?"/, '"version": "99.0.0"'));
  await expect(install(record)).rejects.toThrow('openclaw_plugin_plan_invalid');
});

test('an update of OpenClaw leaves a trace, a question to it none', async () => {
  const { openclaw, host, install } = await desktop();
  await install();
  const before = await host.trace();
  await host.plugins();
  expect(await host.trace()).toBe(before);
  await openclaw.setRelease('2026.4.24');
  expect(await host.trace()).not.toBe(before);
});
