import { expect, test } from 'vitest';
import { createAgentCommands } from './runtime-host.js';

test('what one agent is started with leaves the homes of others as they are', async () => {
  const run = createAgentCommands(() => ({ HERMES_HOME: '/hermes' }), 'CODEX_HOME');
  expect((await run('/usr/bin/env', [], '/codex')).stdout.trim().split('\n').sort()).toEqual([
    'CODEX_HOME=/codex',
    'HERMES_HOME=/hermes',
  ]);
});
