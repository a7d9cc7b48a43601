/*
 * Runs a child Node process for each read or store, so a wait for the user keeps this event loop
 * free and `stop` can end it by killing the child. The secret goes in as Base64 through stdin, and
 * JSON comes back on stdout. A failed start, a non-zero exit or unreadable output rejects with the
 * same failure code.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { Failure } from '../../lib/contracts/failure.js';

/** Entries of the system's keyring. Each call may wait for the user to unlock it. */
export interface Keyring {
  read(name: string): Promise<Buffer | null>;
  /** Resolves with what the keyring holds afterwards. */
  store(name: string, secret: Buffer): Promise<Buffer | null>;
  /** Gives up whatever still waits. */
  stop(): void;
}

export function createKeyring(node = process.execPath): Keyring {
  const running = new Set<ChildProcess>();
  const program = fileURLToPath(new URL('./keyring-process.mjs', import.meta.url));

  async function ask(name: string, secret: string): Promise<Buffer | null> {
    const child = spawn(node, [program, name], { stdio: ['pipe', 'pipe', 'pipe'] });
    // "close" comes after both output streams have ended, so the JSON is complete; "exit" could
    // come earlier. A child killed by `stop` gives null here, which counts as a failure.
    const ended = new Promise<number | null>((done, fail) => child.on('error', fail).on('close', done));
    running.add(child);
    const output = { stdout: '', stderr: '' };
    // Without a free descriptor there are no streams either.
    if (child.pid !== undefined) {
      child.stdout.setEncoding('utf8').on('data', (text: string) => (output.stdout += text));
      child.stderr.setEncoding('utf8').on('data', (text: string) => (output.stderr += text));
      // A child that ends before it has read its input raises EPIPE here, which would be an
      // uncaught exception without a listener.
      child.stdin.on('error', () => {});
      child.stdin.end(secret);
    }
    try {
      const code = await ended;
      // "TypeError [ERR_X]: no bus" on a line of stderr gives "no bus".
      if (code !== 0)
        throw new Error(/^\w*Error(?: \[\w+\])?: (.*)$/m.exec(output.stderr)?.[1] ?? 'the keyring gave no answer');
      const answer = JSON.parse(output.stdout) as { secret: string | null };
      return answer.secret === null ? null : Buffer.from(answer.secret, 'base64');
    } catch (cause) {
      throw new Failure('system_keychain_unavailable', { cause });
    } finally {
      running.delete(child);
    }
  }

  return {
    read: (name) => ask(name, ''),
    store: (name, secret) => ask(name, secret.toString('base64')),
    stop() {
      for (const child of running) child.kill();
    },
  };
}
