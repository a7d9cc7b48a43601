/*
 * Checks that an application started with a bare PATH still finds a program that only the user's
 * shell profile adds. A first run sets up the conversation and receiving; then the agent's
 * launcher is made to need that program, and a comment has to reach the conversation after the
 * restart.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { connectedOpenClaw } from '../support/agents/application.js';
import { executable } from '../support/executables.js';

test('started by the desktop, it receives with a Node.js that only the shell of its user knows', async () => {
  const { service, home, openclaw, application, startAgain } = await connectedOpenClaw();
  const chat = await openclaw.open({ name: 'garden' });
  const url = 'https://github.com/ann/garden/pull/7';
  await openclaw.say(chat, `Look after ${url}`);
  await application.tavirn.start();
  await application.quit();

  // A wrapper that passes its arguments to /bin/sh, so the launcher works as before once env finds
  // it.
  executable(join(home, '.nvm/bin/nvm-node'), 'exec /bin/sh "$@"');
  writeFileSync(join(home, '.profile'), 'PATH=~/.nvm/bin:$PATH');
  const launcher = readFileSync(openclaw.launcher, 'utf8');
  writeFileSync(openclaw.launcher, launcher.replace('/bin/sh', '/usr/bin/env nvm-node'));

  await startAgain({ HOME: home, PATH: '/usr/bin:/bin', SHELL: '/bin/sh', TAVIRN_AGENT_PATH: '' });
  service.control.comment({ url, text: 'Please water the roses.', author: 'bob' });
  await expect.poll(async () => (await openclaw.transcript(chat)).at(-1)!.message).toContain('water the roses');
});
