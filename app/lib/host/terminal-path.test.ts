import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startedWith } from '../../../test/support/processes.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { terminalPath } from './terminal-path.js';

const node = '/home/ann/.nvm/bin';
const finds = `export PATH="${node}:$PATH"`;

test.each([
  ['prints before and after', `echo "<Welcome>"; trap 'echo "<Bye>"; exit 1' EXIT; ${finds}`, node],
  ['starts what stays', `sleep 1000 & ${finds}`, node],
  ['asks', `read -p "Shall I?" answer; ${finds}`, node],
  ['gives way to another shell', 'exec bash --norc', undefined],
  ['never gets on', '(trap "" TERM; sleep 1000); sleep 1000', undefined],
])('a shell that %s tells its search path or nothing, and leaves no process', async (_name, script, first) => {
  const home = temporaryFolder();
  writeFileSync(join(home, '.bash_profile'), '. ~/.bashrc');
  writeFileSync(join(home, '.bashrc'), `[[ $- = *i* ]] || return\n${script}\n`);
  const environment = { HOME: home, PATH: '/usr/bin:/bin' };
  const options = { shell: '/bin/bash', environment, timeout: first ? 60_000 : 1000, signal: AbortSignal.any([]) };
  const path = await terminalPath(options);
  expect(path?.split(':')[0]).toBe(first);
  await expect.poll(() => startedWith(`HOME=${home}`)).toEqual([]);
});

test('a shell that is given up can remove its lock, for which every later one would wait', async () => {
  const home = temporaryFolder();
  const lock = join(home, 'lock');
  writeFileSync(join(home, '.profile'), `bash -c 'trap "rm ~/lock" EXIT; touch ~/lock; sleep 1000'`);
  const given = new AbortController();
  const options = { shell: '/bin/sh', environment: { HOME: home, PATH: '/usr/bin:/bin' }, timeout: 60_000 };
  const path = terminalPath({ ...options, signal: given.signal });
  await expect.poll(() => existsSync(lock)).toBe(true);
  given.abort();
  expect(await path).toBeUndefined();
  await expect.poll(() => existsSync(lock)).toBe(false);
});

test('of the link that fnm makes for each shell, the folder behind it is told', async () => {
  const home = temporaryFolder();
  for (const folder of ['v22/bin', 'fnm_multishells']) mkdirSync(join(home, folder), { recursive: true });
  symlinkSync(join(home, 'v22'), join(home, 'fnm_multishells/1'));
  writeFileSync(join(home, '.profile'), 'PATH=~/fnm_multishells/1/bin');
  const options = { shell: '/bin/sh', environment: { HOME: home }, timeout: 60_000, signal: AbortSignal.any([]) };
  expect(await terminalPath(options)).toBe(join(home, 'v22/bin'));
});
