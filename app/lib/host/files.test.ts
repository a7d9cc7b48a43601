import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { chanceTest } from '../../../test/support/chance.js';
import { watchFlushes } from '../../../test/support/flushes.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { atomicJSON, syncFolder } from './files.js';

const endlessWriter = `
  import { atomicJSON } from ${JSON.stringify(new URL('./files.ts', import.meta.url).href)};
  for (let version = 0; ; version++) {
    await atomicJSON(process.argv[1], Array(20000).fill(version));
  }`;

chanceTest('a reader sees whole versions, also when the writer is killed', async (chance) => {
  const file = join(temporaryFolder(), 'state.json');
  const assertWhole = () => {
    const versions = JSON.parse(readFileSync(file, 'utf8')) as number[];
    expect([versions.length, new Set(versions).size]).toEqual([20000, 1]);
  };
  for (let round = 0; round < 5; round++) {
    const writer = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', endlessWriter, file]);
    const ended = once(writer, 'exit');
    const before = existsSync(file) ? statSync(file).ino : undefined;
    while (writer.exitCode === null && (!existsSync(file) || statSync(file).ino === before)) await wait(5);
    const until = performance.now() + chance() * 60;
    do assertWhole();
    while (performance.now() < until);
    writer.kill('SIGKILL');
    expect(await ended).toEqual([null, 'SIGKILL']);
    assertWhole();
  }
});

test('files and their new folders are private', async () => {
  const folder = join(temporaryFolder(), 'spaces', 'one');
  await atomicJSON(join(folder, 'state.json'), { version: 1 });
  expect(readFileSync(join(folder, 'state.json'), 'utf8')).toBe('{\n  "version": 1\n}');
  const mode = (path: string) => statSync(path).mode & 0o777;
  expect([mode(join(folder, '..')), mode(folder), mode(join(folder, 'state.json'))]).toEqual([0o700, 0o700, 0o600]);
});

test('a write that is called off or comes second leaves nothing behind', async () => {
  const folder = temporaryFolder();
  const file = join(folder, 'state.json');
  writeFileSync(file, '"first"');
  const beforePublish = () => {
    throw new Error('account_changed');
  };
  await expect(atomicJSON(file, 'second', { beforePublish })).rejects.toThrow('account_changed');
  await expect(atomicJSON(file, 'second', { createOnly: true })).rejects.toMatchObject({ code: 'EEXIST' });
  await atomicJSON(join(folder, 'new.json'), 'new', { createOnly: true });
  expect(readFileSync(file, 'utf8')).toBe('"first"');
  expect(readdirSync(folder).sort()).toEqual(['new.json', 'state.json']);
});

test('a power cut takes either the new content or nothing', async () => {
  const folder = temporaryFolder();
  const taken = await watchFlushes(folder);
  const beforePublish = () => expect(taken()).toEqual([expect.stringMatching(/^state\.json\.\w+\.tmp is gone$/)]);
  await atomicJSON(join(folder, 'state.json'), 'new', { beforePublish });
  expect(taken()).toEqual([]);
});

test.runIf(process.platform === 'linux')('a folder that its system never flushes is no failure', () =>
  syncFolder('/proc'),
);
