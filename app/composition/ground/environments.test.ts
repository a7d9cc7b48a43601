import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createEnvironments } from './environments.js';

test.each([
  ['a menu', false, {}, /^\/opt.*:\/nvm\/bin:\/usr\/bin:\/inherited$/],
  ['a terminal', true, {}, /^\/opt.*:\/inherited$/],
  ['a test', false, { TAVIRN_AGENT_PATH: '/chosen' }, /^\/chosen$/],
])('an application that %s has started finds agents where the user does', async (_starter, inTerminal, more, path) => {
  const home = temporaryFolder();
  writeFileSync(join(home, '.profile'), 'PATH=/nvm/bin:/usr/bin');
  const environment = { HOME: home, PATH: '/usr/bin:/inherited', SHELL: '/bin/sh', ...more };
  const surroundings = { platform: process.platform, architecture: 'x64', args: [], environment, home, inTerminal };
  const environments = createEnvironments({ packaged: false, surroundings, profile: () => null });
  expect(await environments.searchPath()).toMatch(path);
  expect(environments.agentEnv().PATH).toMatch(path);
});

test('what a terminal with fnm gave is found after the next start of the computer too', async () => {
  const home = temporaryFolder();
  for (const name of ['v22/bin', 'fnm_multishells']) mkdirSync(join(home, name), { recursive: true });
  symlinkSync(join(home, 'v22'), join(home, 'fnm_multishells/1'));
  const environment = { PATH: join(home, 'fnm_multishells/1/bin') };
  const surroundings = { platform: process.platform, architecture: 'x64', args: [], environment, home, inTerminal: true };
  const environments = createEnvironments({ packaged: false, surroundings, profile: () => null });
  expect((await environments.searchPath()).split(':')).toContain(join(home, 'v22/bin'));
});
