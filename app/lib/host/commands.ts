import { spawn } from 'node:child_process';
import { basename } from 'node:path';
import { systemCode } from '../contracts/failure.js';
import { environmentFor } from './processes.js';

interface CommandOptions {
  env: NodeJS.ProcessEnv;
  /** Milliseconds. */
  timeout: number;
  /** Bytes of each of the two outputs. */
  maxOutput: number;
  /** Ends it early, as its limit does. */
  signal?: AbortSignal;
  /** It ends as with a terminal that is closed: it can clean up, and what it has left in the background goes too. */
  hangUp?: boolean;
}

export interface CommandOutput {
  stdout: string;
  stderr: string;
}

export type RunCommand = (
  executable: string,
  args: readonly string[],
  options: CommandOptions,
) => Promise<CommandOutput>;

interface CommandOutcome extends Partial<CommandOutput> {
  /** The system's code when the command couldn't start. */
  code?: string;
  exitCode?: number;
  timedOut?: boolean;
  tooLong?: boolean;
  cause?: unknown;
}

/** Its message is no code and holds no output: whoever expects a failure looks at these. */
export class CommandError extends Error implements CommandOutput {
  override readonly name = 'CommandError';
  readonly code?: string;
  readonly exitCode?: number;
  readonly timedOut: boolean;
  readonly tooLong: boolean;
  readonly stdout: string;
  readonly stderr: string;

  constructor(executable: string, outcome: CommandOutcome) {
    super(`Command ${basename(executable)} failed`, { cause: outcome.cause });
    this.code = outcome.code;
    this.exitCode = outcome.exitCode;
    this.timedOut = outcome.timedOut ?? false;
    this.tooLong = outcome.tooLong ?? false;
    this.stdout = outcome.stdout ?? '';
    this.stderr = outcome.stderr ?? '';
  }
}

/** Milliseconds for what a program has written but nobody has read when it ends. */
const lastWords = 1000;
/** And for cleaning up. */
const cleaning = 2000;

/**
 * Runs a program without a shell. At its limit everything that it started ends with it: a launcher's child would go on
 * writing.
 */
export const runCommand: RunCommand = (executable, args, options) =>
  new Promise((resolve, reject) => {
    const { env, timeout, maxOutput, signal: given, hangUp } = options;
    const child = spawn(executable, args, {
      env: environmentFor(executable, env),
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    child.on('error', (cause) => reject(new CommandError(executable, { code: systemCode(cause), cause })));
    // Without a free descriptor there are no streams either.
    if (child.pid === undefined) return;
    let ended: Pick<CommandOutcome, 'timedOut' | 'tooLong'> | undefined;
    const stopListening = () => {
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const signalAll = (signal: NodeJS.Signals) => {
      try {
        process.kill(-child.pid!, signal);
      } catch {
        // All have ended meanwhile.
      }
    };
    const end = (reason: typeof ended) => {
      if (!hangUp) signalAll('SIGKILL');
      else if (!ended) {
        signalAll('SIGHUP');
        setTimeout(signalAll, cleaning, 'SIGKILL').unref();
      }
      ended ??= reason;
      // Whoever left the group could hold them open.
      stopListening();
    };
    const collect = (stream: NodeJS.ReadableStream) => {
      const chunks: Buffer[] = [];
      let bytes = 0;
      stream.on('data', (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes > maxOutput) end({ tooLong: true });
        else chunks.push(chunk);
      });
      return () => Buffer.concat(chunks).toString('utf8');
    };
    const stdout = collect(child.stdout);
    const stderr = collect(child.stderr);
    const giveUp = () => end({ timedOut: true });
    let limit = setTimeout(giveUp, timeout);
    given?.addEventListener('abort', giveUp, { once: true });
    if (given?.aborted) giveUp();

    child.on('exit', () => {
      clearTimeout(limit);
      if (hangUp && !ended) signalAll('SIGHUP');
      given?.removeEventListener('abort', giveUp);
      // What it has started to stay, such as a server, may hold on to its outputs. Whoever was busy reads them first.
      limit = setTimeout(() => setImmediate(stopListening), lastWords);
    });
    child.on('close', (exitCode, signal) => {
      clearTimeout(limit);
      const output = { stdout: stdout(), stderr: stderr() };
      if (exitCode === 0 && !ended) return resolve(output);
      const killed = signal === 'SIGKILL' && !ended;
      reject(new CommandError(executable, { ...output, exitCode: exitCode ?? undefined, timedOut: killed, ...ended }));
    });
  });
