import { createHash, randomUUID } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { bundle, ended, start } from '../../../../test/support/store/run.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { runStartupMigrations } from './startup-migrations.js';

const account = `spaces/${'a'.repeat(64)}`;
const state = `${account}/bridge.json.state`;
const old = { links: {}, results: { 'task-1': { action: 'ack', updated: 5 } } };

function dataFolder(files: Record<string, unknown>): string {
  const root = temporaryFolder();
  for (const [name, value] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), typeof value === 'string' ? value : JSON.stringify(value));
  }
  return root;
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const read = (root: string, file: string) => JSON.parse(readFileSync(join(root, file), 'utf8'));
const run = (
  root: string,
  applicationVersion = '1.0.0',
  { migrateAccounts = () => {}, passedOver = (_file: unknown) => {} } = {},
) =>
  runStartupMigrations(root, {
    applicationVersion,
    migrateAccounts,
    log: async (_module, _message, details) => passedOver(details?.file),
  });

test('a state file is brought forward once, with a copy of what it was', async () => {
  const root = dataFolder({ [state]: old, 'preferences.json': '{', [`${account}/recovery/x.json`]: '{' });
  await expect(run(root)).resolves.toEqual({ ready: true, migrated: 1 });
  expect(read(root, state)).toEqual({ ...old, version: 1 });
  const [folder] = readdirSync(join(root, '.upgrade')).filter((name) => name.length === 36);
  expect(read(root, `.upgrade/${folder}/0.backup`)).toEqual(old);
  expect(readdirSync(join(root, '.upgrade')).sort()).toEqual([folder, 'schema.json'].sort());

  // The same version doesn't look again; another one does. The stores are checked each time.
  let checks = 0;
  const migrateAccounts = () => void checks++;
  writeFileSync(join(root, state), '{"version":2}');
  await expect(run(root, '1.0.0', { migrateAccounts })).resolves.toEqual({ ready: true, migrated: 0 });
  await expect(run(root, '1.0.1', { migrateAccounts })).rejects.toThrow('storage_version_unsupported');
  expect(checks).toBe(2);
});

test('what a power cut has damaged stops no start, and is kept', async () => {
  const others = ['service.json', `${account}/agent-rules.json`, `${state}.batches/p/state.json`];
  const damaged = Object.fromEntries(others.map((file) => [file, '\0\0']));
  const root = dataFolder({ [state]: '', '.upgrade/schema.json': '', '.upgrade/transaction.json': '', ...damaged });
  const passedOver: unknown[] = [];
  await run(root, '1.0.0', { passedOver: (file) => passedOver.push(file) });
  expect(passedOver.sort()).toEqual([state, ...others].sort());
  for (const file of others) expect(readFileSync(join(root, file), 'utf8')).toBe('\0\0');
  expect(existsSync(join(root, state))).toBe(false);
  expect(readdirSync(join(root, account)).join()).toContain('bridge.json.state.damaged-');
});

test('an agent may remove its files meanwhile', async () => {
  const files = ['a', 'b'].map((name) => `${state}.reply-receipts/${name}.json`);
  const root = dataFolder(Object.fromEntries(files.map((file) => [file, '{'])));
  const found: unknown[] = [];
  const passedOver = (file: unknown) => {
    found.push(file);
    for (const each of files) rmSync(join(root, each));
  };
  await run(root, '1.0.0', { passedOver });
  expect(found).toHaveLength(1);
});

test.each<[string, Record<string, unknown>, string]>([
  ['a newer profile', { 'service.json': { version: 3 } }, 'storage_version_unsupported'],
  ['newer state', { [state]: { ...old, version: 2 } }, 'storage_version_unsupported'],
  ['a batch queue without its version', { [`${state}.batches/p/state.json`]: {} }, 'storage_version_unsupported'],
  ['an unknown result', { [state]: { ...old, results: { x: { action: 'run' } } } }, 'invalid_execution_storage'],
  [
    'an unknown domain',
    { '.upgrade/schema.json': { version: 1, domains: { toString: 1 } } },
    'storage_version_unsupported',
  ],
])('%s stops the start and stays as it is', async (_name, files, code) => {
  const root = dataFolder(files);
  await expect(run(root)).rejects.toThrow(code);
  for (const [file, value] of Object.entries(files)) expect(read(root, file)).toEqual(value);
});

test('a link below the accounts stops the start, except in place of a folder that is passed over', async () => {
  const root = dataFolder({ [state]: old });
  symlinkSync('/', join(root, `${state}.history`));
  await expect(run(root)).resolves.toEqual({ ready: true, migrated: 1 });
  symlinkSync('/', join(root, account, 'elsewhere'));
  await expect(run(root, '1.0.1')).rejects.toThrow('migration_symbolic_link');
});

test('killed at any moment, the next start finishes', async () => {
  const notifications = `${account}/bridge.json.notifications`;
  const original = dataFolder({ [state]: old, [notifications]: old });
  const copyOf = () => {
    const root = temporaryFolder();
    cpSync(original, root, { recursive: true });
    return root;
  };
  const script = await bundle('startup.ts', temporaryFolder());
  const { output } = await ended(start(script, { root: copyOf() }));
  const calls = Number(/calls (\d+)/.exec(output)![1]);

  const kill = async (dieAtCall: number) => {
    const root = copyOf();
    expect((await ended(start(script, { root, dieAtCall }))).killed).toBe(true);
    await run(root);
    for (const file of [state, notifications]) expect(read(root, file), `${dieAtCall}`).toEqual({ ...old, version: 1 });
    expect(readdirSync(join(root, '.upgrade'))).not.toContain('transaction.json');
    await expect(run(root)).resolves.toEqual({ ready: true, migrated: 0 });
  };
  for (let first = 1; first <= calls; first += 4) {
    await Promise.all([first, first + 1, first + 2, first + 3].filter((call) => call <= calls).map(kill));
  }
});

test('a planned migration goes on from what was written, but not over what somebody else changed', async () => {
  const id = randomUUID();
  const [before, after] = [old, { ...old, version: 1 }].map((value) => JSON.stringify(value)) as [string, string];
  const file = { file: state, step: 'execution-v0-v1', before: sha256(before), after: sha256(after) };
  const interrupted = (found: string) =>
    dataFolder({
      [state]: found,
      '.upgrade/transaction.json': { version: 1, id, files: [file] },
      [`.upgrade/${id}/0.next`]: after,
    });
  const root = interrupted(before);
  await expect(run(root)).resolves.toEqual({ ready: true, migrated: 1 });
  expect(readFileSync(join(root, state), 'utf8')).toBe(after);

  const changed = interrupted('{}');
  await expect(run(changed)).rejects.toThrow('storage_changed_during_migration');
  expect(read(changed, state)).toEqual({});
});
