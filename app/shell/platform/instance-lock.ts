import { spawnSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { fileURLToPath } from 'node:url';
import { Failure } from '../../lib/contracts/failure.js';
import { parseJSON } from '../../lib/domain/json.js';

const longestMessage = 4 * 1024 * 1024;

/** Of the holder to a later start, which its messenger hands on as exit codes. */
const answers = { taken: 0, ending: 2 };

interface Dependencies {
  dataFolder: () => string;
  /** What a later start hands over. */
  args: string[];
  /** Raised in the holder for each later start. True: the holder is ending, and that start may take its place. */
  secondInstance: (args: string[]) => boolean;
  node?: string;
  /** How long a later start tries to reach a holder that doesn't answer, in milliseconds. */
  patience?: number;
}

/**
 * One running application for each data folder. The lock lies on the folder itself: the system frees it with the
 * process, however that ends, so there is nothing stale to judge. The socket beside it only carries the arguments.
 */
export function createInstanceLock(deps: Dependencies) {
  const { node = process.execPath, patience = 10_000 } = deps;
  let folder: number | undefined;
  let server: Server | undefined;

  async function take(): Promise<'taken' | 'handed-over' | 'unanswered'> {
    if (server) return 'taken';
    mkdirSync(deps.dataFolder(), { recursive: true, mode: 0o700 });
    const descriptor = (folder = openSync(deps.dataFolder(), 'r'));
    let heard = Date.now();
    while (!locked(descriptor)) {
      const answer = handOver(descriptor);
      const given = answer === answers.taken;
      if (given || Date.now() - heard > patience) {
        closeSync(descriptor);
        folder = undefined;
        return given ? 'handed-over' : 'unanswered';
      }
      if (answer !== answers.ending) continue;
      // It may have long work to finish.
      heard = Date.now();
      await new Promise((next) => setTimeout(next, 300));
    }
    listen(descriptor);
    return 'taken';
  }

  /** Through the open folder, since an address of a socket may have 107 bytes at most. */
  const socketIn = (descriptor: number) => `/proc/self/fd/${descriptor}/instance.sock`;

  function listen(descriptor: number): void {
    const path = socketIn(descriptor);
    rmSync(path, { force: true });
    server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = '';
      socket.setEncoding('utf8');
      socket.on('error', () => {});
      socket.on('data', (part: string) => {
        text += part;
        if (text.length > longestMessage) socket.destroy();
      });
      socket.on('end', () => {
        const args = readMessage(text);
        socket.end(args ? String(deps.secondInstance(args) ? answers.ending : answers.taken) : '');
      });
    });
    // A full disk may refuse the socket. The lock holds without it; a later start just can't reach this one.
    server.on('error', () => {});
    server.listen(path);
    server.unref();
  }

  /** Gives one of the `answers`, if the holder does. */
  function handOver(descriptor: number): number | null {
    const program = fileURLToPath(new URL('./instance-message.mjs', import.meta.url));
    const sent = spawnSync(node, [program, socketIn(3)], {
      input: JSON.stringify(deps.args),
      stdio: ['pipe', 'ignore', 'ignore', descriptor],
      timeout: patience,
    });
    return sent.status;
  }

  return {
    take,
    release(): void {
      // Removes the socket too, while the lock still holds.
      server?.close();
      server = undefined;
      if (folder !== undefined) closeSync(folder);
      folder = undefined;
    },
  };
}

/** The lock belongs to the open folder, which the short-lived `flock` shares with this process. */
function locked(descriptor: number): boolean {
  const result = spawnSync('flock', ['--nonblock', '--exclusive', '3'], {
    stdio: ['ignore', 'ignore', 'pipe', descriptor],
  });
  if (result.status === 0) return true;
  if (result.status === 1) return false;
  throw new Failure('instance_lock_unavailable', { cause: result.error ?? new Error(result.stderr.toString().trim()) });
}

function readMessage(text: string): string[] | null {
  const value: unknown = parseJSON(text);
  return Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : null;
}
