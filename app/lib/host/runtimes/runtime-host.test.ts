/*
 * Runs real programs through `createAgentCommands` to check that the home variable is added beside
 * another agent's variable, and that an executable no longer at its path is found by its name in
 * `PATH`.
 */
import { expect, test } from 'vitest';
import { createAgentCommands } from './runtime-host.js';

test('what one agent is started with leaves the homes of others as they are', async () => {
  const run = createAgentCommands(() => ({ HERMES_HOME: '/hermes' }), 'CODEX_HOME');
  expect((await run('/usr/bin/env', [], '/codex')).stdout.trim().split('\n').sort()).toEqual([
    'CODEX_HOME=/codex',
    'HERMES_HOME=/hermes',
  ]);
});

test('runs a program that was moved to another folder of the search path', async () => {
  const run = createAgentCommands(() => ({ PATH: '/usr/bin:/bin' }), 'CODEX_HOME');
  expect((await run('/moved/echo', ['Hello'], '/codex')).stdout).toBe('Hello\n');
});
