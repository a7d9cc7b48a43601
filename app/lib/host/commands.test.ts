/*
 * Runs small shell scripts through `runCommand` to check how it reports success, a limit, a
 * signal, an exit code, too much output or a missing program, and what becomes of the processes
 * that a script started.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withoutDescriptors } from '../../../test/support/descriptors.js';
import { executable, withOwnNode } from '../../../test/support/executables.js';
import { isRunning } from '../../../test/support/processes.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { runCommand } from './commands.js';

/**
 * The endless loop below has to pass the 1000 of `maxOutput` well before the ten seconds are over,
 * or it would count as timed out.
 */
const options = { env: process.env, timeout: 10_000, maxOutput: 1000 };

test.each<[string, () => object]>([
  ['at its limit', () => ({ timeout: 1000 })],
  ['when asked', () => ({ timeout: 600_000, signal: AbortSignal.timeout(1000) })],
])('%s a command ends with everything that it started', async (_name, limits) => {
  const folder = temporaryFolder();
  // The script notes the id of its background `sleep`, so the test can tell whether that one ended
  // too and not just the shell.
  const launcher = executable(join(folder, 'launcher'), `sleep 30 &\necho $! >${folder}/started\nsleep 30`);
  await expect(runCommand(launcher, [], { ...options, ...limits() })).rejects.toMatchObject({ timedOut: true });
  const started = Number(readFileSync(join(folder, 'started'), 'utf8'));
  // Polled, because the process may vanish a little after the promise is rejected.
  await expect.poll(() => isRunning(started)).toBe(false);
});

test('what a command leaves running stays, and nobody waits for it', async () => {
  const folder = temporaryFolder();
  // The subshell inherits the output and holds it open for 2.5 seconds, longer than the limit of
  // 2. Waiting for the output to close would therefore end in a timeout.
  const starter = executable(join(folder, 'starter'), `(sleep 2.5; touch ${folder}/late) &\necho started`);
  const output = await runCommand(starter, [], { ...options, timeout: 2000 });
  expect(output).toEqual({ stdout: 'started\n', stderr: '' });
  await expect.poll(() => existsSync(join(folder, 'late'))).toBe(true);
});

// The last case kills itself: an end by SIGKILL is reported as `timedOut` even though the limit
// wasn't reached.
test.each([
  ['echo text; echo problem >&2; exit 3', { exitCode: 3, stdout: 'text\n', stderr: 'problem\n', timedOut: false }],
  ['while true; do echo 0123456789; done', { tooLong: true, timedOut: false }],
  ['kill -9 $$', { timedOut: true }],
])('tells how "%s" failed', async (script, expected) => {
  const command = executable(join(temporaryFolder(), 'command'), script);
  await expect(runCommand(command, [], options)).rejects.toMatchObject(expected);
});

test('a program is run by the Node.js that it was installed with', async () => {
  const program = withOwnNode(join(temporaryFolder(), 'agent'), 'echo its own');
  expect((await runCommand(program, [], options)).stdout).toBe('its own\n');
});

test('tells that there is no such program', async () => {
  await expect(runCommand('/nowhere/program', [], options)).rejects.toMatchObject({ code: 'ENOENT' });
});

// The lack of descriptors has to arrive as a rejection of this one call.
test.runIf(process.platform === 'linux')('without a free descriptor a command fails, and nothing else', async () => {
  await expect(withoutDescriptors(() => runCommand('/bin/true', [], options))).rejects.toMatchObject({
    code: 'EMFILE',
  });
});
