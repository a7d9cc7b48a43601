import { spawn } from 'node:child_process';

interface Dependencies {
  command: string[];
  /** A starter that ends with the application, such as `npm start`, does it itself. */
  askStarter?: (message: { startAgain: string[] }) => boolean;
}

/** The pipe closes when this process is gone, whatever ended it. */
const script = 'read -r _; exec "$@"';

export function startAgainAfterExit({ command, askStarter = toParent }: Dependencies): void {
  if (askStarter({ startAgain: command })) return;
  const child = spawn('/bin/sh', ['-c', script, 'tavirn-relaunch', ...command], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  child.on('error', (error) => console.error(`Tavirn could not arrange its new start: ${error.message}`));
  child.unref();
  // Without a free descriptor there are no streams either.
  if (child.pid === undefined) return;
  child.stdin.on('error', () => {});
  (child.stdin as unknown as { unref(): void }).unref();
}

function toParent(message: object): boolean {
  if (!process.send || !process.connected) return false;
  process.send(message);
  return true;
}
