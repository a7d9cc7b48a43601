import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { claudeInstallation } from '../../../test/support/agents/installations.js';

const ownCall = { hook_event_name: 'PreToolUse', tool_name: 'mcp__tavirn__tavirn_origin' };
const conversation = { session_id: 'one', cwd: '/garden/build' };
const stop = { hook_event_name: 'Stop', ...conversation };

test('a hook stops nothing but a call that nobody could answer', async () => {
  const { install } = await claudeInstallation();
  const { hookCommand = '', root = '' } = await install();
  async function run(entryPoint: string, event: object | string, command = hookCommand) {
    const child = spawn('/bin/sh', ['-c', command], {
      env: { PATH: process.env.PATH, CLAUDE_CODE_ENTRYPOINT: entryPoint, CLAUDE_PROJECT_DIR: '/garden' },
    });
    child.stdin.on('error', () => {}).end(typeof event === 'string' ? event : JSON.stringify(event));
    const [output, errors, [code]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')]);
    return [code, errors.trim(), output];
  }
  const elsewhere = hookCommand.replace('connection.json', 'none.json');
  const outcomes = await Promise.all([
    run('cli', stop),
    run('cli', ownCall),
    run('cli', { ...ownCall, ...conversation, tool_input: { action: 'bind', url: 7 } }),
    run('cli', 'no JSON'),
    run('cli', { ...ownCall, session_id: 'one' }, elsewhere),
    run('claude-desktop-3p', ownCall),
    run('claude-desktop-3p', stop),
    run('claude-desktop', { ...ownCall, session_id: 'one' }),
    run('claude-desktop', `{"a":"${'x'.repeat(1_048_576)}"}`),
  ]);
  expect(outcomes).toEqual([
    [0, '', ''],
    [2, 'runtime_identity_unavailable', ''],
    [2, 'runtime_invocation_invalid: url has to be a text of up to 2048 characters', ''],
    [0, 'tavirn_runtime_hook_unavailable', ''],
    [2, 'tavirn_runtime_hook_unavailable', ''],
    [2, 'claude_desktop_inbox_unavailable', ''],
    [0, 'claude_desktop_inbox_unavailable', ''],
    [2, 'claude_desktop_inbox_unavailable', ''],
    [0, 'runtime_hook_input_limit', ''],
  ]);
  const sessions = join(root, 'sessions');
  const [name = '', ...others] = readdirSync(sessions);
  expect(others).toEqual([]);
  // Not where the agent's shell has gone.
  expect(JSON.parse(readFileSync(join(sessions, name), 'utf8'))).toMatchObject({ cwd: '/garden' });
});
