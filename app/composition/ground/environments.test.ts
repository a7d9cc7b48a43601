import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createEnvironments } from './environments.js';

test.each([
  ['a menu', false, {}, /^\/opt.*:\/nvm\/bin$/],
  ['a terminal', true, {}, /^\/opt.*:\/inherited$/],
  ['a test', false, { TAVIRN_AGENT_PATH: '/chosen' }, /^\/chosen$/],
])('an application that %s has started finds agents where the user does', async (_starter, inTerminal, more, path) => {
  const home = temporaryFolder();
  writeFileSync(join(home, '.profile'), 'PATH=/nvm/bin');
  const environment = { HOME: home, PATH: '/usr/bin:/inherited', SHELL: '/bin/sh', ...more };
  const surroundings = { platform: process.platform, architecture: 'x64', args: [], environment, home, inTerminal };
  const environments = createEnvironments({ packaged: false, surroundings, profile: () => null });
  expect(await environments.searchPath()).toMatch(path);
  expect(environments.agentEnv().PATH).toMatch(path);
});
