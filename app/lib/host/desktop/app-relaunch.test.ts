import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { scheduleAppRelaunch } from './app-relaunch.js';

afterEach(() => vi.unstubAllEnvs());

function script(file: string, text: string) {
  writeFileSync(file, `#!/bin/sh\n${text}\n`);
  chmodSync(file, 0o755);
  return file;
}

it('starts the application again on macOS once the old process has ended, with its own arguments', async () => {
  const folder = temporaryFolder();
  const waits = join(folder, 'waits');
  const started = join(folder, 'started');
  // The arguments go to a second file that is then renamed, so `started` never exists half written
  // when the poll below sees it.
  const executable = script(
    join(folder, 'the application'),
    `printf '%s\\n' "$@" >'${started}.new'; mv '${started}.new' '${started}'`,
  );
  // Tells each time that the script has found the parent alive.
  script(join(folder, 'sleep'), `echo wait >>'${waits}'; PATH=/usr/bin:/bin exec sleep 0.01`);
  // Put first, the folder's `sleep` is found before the system's. That script sets its own PATH,
  // or it would start itself again.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);

  const parent = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
  await once(parent, 'spawn');
  // A second reading by a shell would change the quotes and `$HOME` or lose the empty argument.
  const own = ['--profile', `it's "mine" $HOME`, '', '--inspector'];
  const dropped = ['--inspect=127.0.0.1:9229', '--remote-debugging-port', '-psn_0_12345', '--credential-reopen'];
  await scheduleAppRelaunch(
    { executable, startAgainAfterExit: () => expect.unreachable() },
    { platform: 'darwin', args: [...dropped, ...own], pid: parent.pid },
  );
  // Three lines with their line ends split into four parts, so this waits for at least three
  // rounds of the loop.
  await expect.poll(() => readFileSync(waits, 'utf8').split('\n').length).toBeGreaterThan(3);
  expect(existsSync(started)).toBe(false);
  parent.kill();
  await expect.poll(() => existsSync(started)).toBe(true);
  expect(readFileSync(started, 'utf8')).toBe([...own, '--credential-reopen', ''].join('\n'));
});

it('leaves it to the shell elsewhere', async () => {
  const startAgainAfterExit = vi.fn();
  await scheduleAppRelaunch({ executable: '/missing', startAgainAfterExit }, { platform: 'linux' });
  expect(startAgainAfterExit).toHaveBeenCalledOnce();
});
