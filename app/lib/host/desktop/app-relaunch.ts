import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { ShellApp } from '../../../shell/shell.js';

/** Starts the application once the parent has ended, and with it its single-instance lock. Gives up after 30 seconds. */
const reopenScript = `
parent=$1
shift
attempts=0
while kill -0 "$parent" 2>/dev/null; do
  attempts=$((attempts + 1))
  [ "$attempts" -lt 300 ] || exit 1
  sleep 0.1
done
exec "$@"
`;

const focusArgument = '--credential-reopen';
const debuggerSwitch = /^--(inspect(-brk|-wait|-port)?|remote-debugging-(pipe|port))(=|$)/;

interface RelaunchOptions {
  platform?: NodeJS.Platform;
  /** Those after the executable. */
  args?: readonly string[];
  pid?: number;
}

/** Resolves when it is arranged that the application starts again after this process has ended. */
export async function scheduleAppRelaunch(
  app: Pick<ShellApp, 'executable' | 'startAgainAfterExit'>,
  { platform = process.platform, args = process.argv.slice(1), pid = process.pid }: RelaunchOptions = {},
): Promise<void> {
  if (platform !== 'darwin') {
    app.startAgainAfterExit();
    return;
  }
  const kept = args.filter((arg) => arg !== focusArgument && !arg.startsWith('-psn_') && !debuggerSwitch.test(arg));
  const command = [String(pid), app.executable, ...kept, focusArgument];
  const child = spawn('/bin/sh', ['-c', reopenScript, 'tavirn-reopen', ...command], {
    detached: true,
    stdio: 'ignore',
  });
  await once(child, 'spawn');
  child.unref();
}
