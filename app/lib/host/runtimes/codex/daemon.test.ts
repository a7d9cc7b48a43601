import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { CommandError } from '../../commands.js';
import { codexDaemonFailure, defaultCodexSocket, ensureCodexControlSocket, prepareCodexDaemon } from './daemon.js';

const failure = (outcome: object) => new CommandError('codex', outcome);
const absent = failure({ stderr: 'Error: failed to connect to /x: No such file or directory' });
const answer = { socketPath: '/x', appServerVersion: '1.0.0' };

test.each([
  [failure({ timedOut: true }), 'codex_daemon_timeout'],
  [failure({ code: 'EACCES' }), 'codex_daemon_permission_denied'],
  [failure({ stderr: "error: unrecognized subcommand 'app-server'" }), 'codex_daemon_unsupported'],
  [failure({ stderr: 'warning: unknown command version\nfailed' }), 'codex_daemon_unavailable'],
  [absent, 'missing'],
  [new SyntaxError('no JSON'), 'codex_daemon_unavailable'],
])('%# is %s', (error, reason) => {
  expect(codexDaemonFailure(error)).toBe(reason);
});

/** Answers the probes in turn; the start in between takes what is given for it. */
function daemon(probes: unknown[], start: unknown = '') {
  const asked: string[] = [];
  const run = async (_executable: string, args: readonly string[]) => {
    asked.push(args.at(-1)!);
    const outcome = args.at(-1) === 'start' ? start : probes.shift();
    if (outcome instanceof Error) throw outcome;
    return { stdout: JSON.stringify(outcome), stderr: '' };
  };
  return { run, asked };
}

test('starts the daemon once, and believes what answers then', async () => {
  const slow = daemon([absent, answer], failure({ timedOut: true }));
  expect(await prepareCodexDaemon('/codex', '/home', undefined, slow.run)).toEqual(answer);
  expect(slow.asked).toEqual(['version', 'start', 'version']);

  const prepare = (socket: string | undefined, ...given: Parameters<typeof daemon>) =>
    prepareCodexDaemon('/codex', '/home', socket, daemon(...given).run);
  await expect(prepare(undefined, [absent, absent])).rejects.toThrow('codex_daemon_start_failed');
  await expect(prepare(undefined, [absent, absent], failure({ code: 'EPERM' }))).rejects.toThrow(
    'codex_daemon_permission_denied',
  );
  await expect(prepare(undefined, [failure({ timedOut: true })])).rejects.toThrow('codex_daemon_timeout');
  // The user's own is theirs to start.
  expect(await prepare('/other.sock', [absent])).toBeUndefined();
});

test('a connection needs a socket, and only its own daemon is started for it', async () => {
  const home = temporaryFolder();
  const codexSocket = defaultCodexSocket(home);
  const manifest = { runtime: 'codex', home, codexSocket, binary: '/codex' };
  mkdirSync(dirname(codexSocket));
  const server = createServer();
  onTestFinished(() => void server.close());
  const ensure = (change: object = {}, run = daemon([absent, answer]).run) =>
    ensureCodexControlSocket({ ...manifest, ...change }, 'cli', run);

  await expect(ensure({ codexSocket: 'relative' })).rejects.toThrow('codex_local_instance_required');
  await expect(ensure({ codexSocket: `${home}/other` })).rejects.toThrow('codex_connection_daemon_missing');
  await expect(ensure()).rejects.toThrow('codex_connection_daemon_missing');
  await ensure({}, async (_executable, args) => {
    if (args.at(-1) === 'start') await new Promise<void>((done) => server.listen(codexSocket, done));
    else if (!server.listening) throw absent;
    return { stdout: JSON.stringify(answer), stderr: '' };
  });
  writeFileSync(`${home}/file`, '');
  await expect(ensure({ codexSocket: `${home}/file` })).rejects.toThrow('codex_local_instance_required');
});
