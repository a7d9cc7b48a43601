import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { executable } from '../../../test/support/executables.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { createEnvironments } from './environments.js';

function started(environment: NodeJS.ProcessEnv, inTerminal = false) {
  const home = temporaryFolder();
  const given = { HOME: home, PATH: '/usr/bin:/inherited', SHELL: '/bin/sh', ...environment };
  const surroundings = { platform: process.platform, architecture: 'x64', args: [], home, inTerminal };
  const state = { profile: null as Pick<ProfileView, 'integration'> | null, time: 0 };
  const environments = createEnvironments({
    packaged: false,
    surroundings: { ...surroundings, environment: given },
    profile: () => state.profile as ProfileView | null,
    quitRequested: () => false,
    now: () => state.time,
  });
  return { ...environments, home, state };
}

test.each([
  ['a menu', false, {}, /^\/opt.*:\/nvm\/bin:\/usr\/bin:\/inherited$/],
  ['a terminal', true, {}, /^\/opt.*[^m]\/bin:\/usr\/bin:\/inherited$/],
  ['a test', false, { TAVIRN_AGENT_PATH: '/chosen' }, /^\/chosen$/],
])('an application that %s has started finds agents where the user does', async (_starter, inTerminal, more, path) => {
  const { home, searchPath, agentEnv } = started(more, inTerminal);
  writeFileSync(join(home, '.profile'), 'PATH=/nvm/bin:/usr/bin');
  expect(await searchPath()).toMatch(path);
  expect(agentEnv().PATH).toMatch(path);
});

test('what a terminal with fnm gave is found after the next start of the computer too', async () => {
  const folder = temporaryFolder();
  for (const name of ['v22/bin', 'fnm_multishells']) mkdirSync(join(folder, name), { recursive: true });
  symlinkSync(join(folder, 'v22'), join(folder, 'fnm_multishells/1'));
  const { searchPath } = started({ PATH: join(folder, 'fnm_multishells/1/bin') }, true);
  expect((await searchPath()).split(':')).toContain(join(folder, 'v22/bin'));
});

test('a shell that never answers is asked again by whoever looks for agents, but not for ever', async () => {
  const folder = temporaryFolder();
  const [asked, works] = [join(folder, 'asked'), join(folder, 'works')];
  const shell = executable(
    join(folder, 'shell'),
    `echo >>${asked}; [ ! -e ${works} ] || PATH=/nvm/bin:$PATH exec /bin/sh -c "$2"`,
  );
  const times = () => (existsSync(asked) ? readFileSync(asked, 'utf8').length : 0);
  const { state, shellAnswer, searchPath, agentEnv } = started({ SHELL: shell });
  expect(shellAnswer()).toBeUndefined();
  state.profile = { integration: { installed: true } };
  await Promise.all([shellAnswer(), shellAnswer()]);
  expect(shellAnswer()).toBeUndefined();
  expect(times()).toBe(1);
  await shellAnswer(2);
  expect(shellAnswer(2)).toBeUndefined();
  expect(times()).toBe(2);

  // One look for agents.
  for (let count = 0; count < 2; count++) await searchPath();
  expect(times()).toBe(3);
  writeFileSync(works, '');
  state.time += 61_000;
  await Promise.all([searchPath(), searchPath(), shellAnswer()]);
  expect(agentEnv().PATH).toContain('/nvm/bin');
  await searchPath();
  expect(times()).toBe(4);
});

test('a quit ends the question, which is asked again if the quit fails', async () => {
  const { home, state, shellAnswer, interrupt, agentEnv } = started({});
  const profile = join(home, '.profile');
  writeFileSync(profile, 'touch ~/waits; sleep 1000');
  state.profile = { integration: { installed: true } };
  const answer = shellAnswer();
  await expect.poll(() => existsSync(join(home, 'waits'))).toBe(true);
  writeFileSync(profile, 'PATH=/nvm/bin:/usr/bin');
  interrupt();
  await answer;
  await shellAnswer();
  expect(agentEnv().PATH).toContain('/nvm/bin');
});
