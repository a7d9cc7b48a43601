import { mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { executable } from '../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { runCommand } from '../commands.js';
import { createConnectionScan } from './connection-scan.js';
import { createLocalAgents } from './local-agents.js';

function computer() {
  const home = temporaryFolder();
  const at = (...path: string[]) => join(home, ...path);
  const environment = { PATH: process.env.PATH };
  const agents = createLocalAgents({ run: runCommand, platform: 'darwin', home, environment });
  return { at, scan: createConnectionScan({ agents, searchPath: async () => at('bin'), home }) };
}

test('saved installations stand for themselves, wherever their executable has gone', async () => {
  const { at, scan } = computer();
  const installation = (instanceId: string, codexSocket: string, binary = at('bin/codex')) => ({
    runtime: 'codex',
    instanceId,
    home: at('.codex'),
    codexSocket,
    profile: 'default',
    connections: { cli: { binary } },
  });
  mkdirSync(at('.codex'));
  executable(at('apart/codex'), 'echo 1.0.0');
  expect(await scan('codex', [])).toEqual([]);
  expect(await scan('codex', [installation('one', 'a', at('apart/codex'))])).toMatchObject([
    { kind: 'cli', instanceId: 'one', binary: at('apart/codex') },
  ]);

  executable(at('bin/codex'), 'echo 2.0.0');
  const [found] = await scan('codex', []);
  expect(found).toMatchObject({ kind: 'cli', version: '2.0.0', home: at('.codex') });
  expect((await scan('codex', []))[0]!.id).toBe(found!.id);
  renameSync(at('apart'), at('gone'));
  const saved = await scan('codex', [installation('one', 'a', at('apart/codex')), installation('two', 'b')]);
  expect(saved).toMatchObject([
    { instanceId: 'one', codexSocket: 'a', binary: at('bin/codex'), version: '2.0.0' },
    { instanceId: 'two', codexSocket: 'b' },
  ]);
  expect(new Set([found!.id, ...saved.map(({ id }) => id)]).size).toBe(3);
});

test('a program is asked once, however many installations have it', async () => {
  const { at, scan } = computer();
  executable(at('apart/codex'), `echo asked >> '${at('asked')}'; echo 1.0.0`);
  const connections = { cli: { binary: at('apart/codex') } };
  const installations = ['one', 'two', 'three'].map((instanceId) => ({ runtime: 'codex', instanceId, connections }));
  expect(await scan('codex', installations)).toHaveLength(3);
  expect(readFileSync(at('asked'), 'utf8')).toBe('asked\n');
});

test('Hermes is found once for each of its configured profiles', async () => {
  const { at, scan } = computer();
  const profile = (name: string) => {
    mkdirSync(at('.hermes/profiles', name), { recursive: true });
    return at('.hermes/profiles', name, 'config.yaml');
  };
  writeFileSync(profile('work'), '');
  writeFileSync(profile('no name'), '');
  symlinkSync(at('.hermes/profiles/work/config.yaml'), profile('linked'));
  profile('empty');
  writeFileSync(at('.hermes/config.yaml'), '');
  const asked = `if [ "$1" = config ]; then echo '${at('.hermes/config.yaml')}'; else echo 1.0.0; fi`;
  executable(at('bin/hermes'), asked);

  const found = await scan('hermes', []);
  const each = [{ profile: '' }, { profile: 'work', home: at('.hermes/profiles/work') }];
  expect(found).toMatchObject([...each, ...each]);
  expect(found.map(({ kind }) => kind)).toEqual(['cli', 'cli', 'gateway', 'gateway']);
});
