import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { Failure, systemCode } from '../../lib/contracts/failure.js';
import { parseJSON } from '../../lib/domain/json.js';
import { linesOf } from '../../lib/host/lines.js';

interface Dependencies {
  /** The command line of the helper program. */
  command: [string, ...string[]];
  environment: NodeJS.ProcessEnv;
  now(): number;
  heard(event: HelperEvent): void;
  /** A new helper runs in place of one that died, and knows nothing yet. */
  replaced(): void;
  /** It died too often, or, where the desktop can't carry it, never started. */
  lost(how: 'too-often' | 'never-started'): void;
}

export type HelperEvent = { event: string; from?: string } & Record<string, any>;

type Message = HelperEvent & { answer?: number; value?: unknown; failure?: string };

const restarts = 3;
const restartWindow = 60_000;

/** The process that owns window, tray and dialogs: one command or event a line. */
export function createHelper(deps: Dependencies) {
  const waiting = new Map<number, { done(value: any): void; failed(error: Error): void }>();
  let child: ChildProcess | undefined;
  let asked = 0;
  let stopped = false;
  let worked = false;
  let deaths: number[] = [];

  function start(): void {
    const [program, ...args] = deps.command;
    worked = false;
    // In a group of its own: an interrupt from the terminal is Node's to handle.
    const started = spawn(program, args, {
      env: deps.environment,
      stdio: ['pipe', 2, 2, 'pipe'],
      detached: true,
    });
    child = started;
    started.on('error', (error) => {
      // That says nothing about the desktop. There are no streams then either.
      worked ||= systemCode(error) === 'EMFILE';
      ended(started);
    });
    started.on('exit', () => ended(started));
    if (started.pid === undefined) return;
    started.stdin!.on('error', () => {});
    linesOf(started.stdio[3] as Readable).on('data', hear);
  }

  function hear(line: string): void {
    const message: Message | undefined = parseJSON(line);
    // A helper that dies leaves half a line behind.
    if (!message) return;
    if (message.event === 'started') worked = true;
    if (message.answer === undefined) return deps.heard(message);
    const request = waiting.get(message.answer);
    waiting.delete(message.answer);
    if (message.failure === undefined) request?.done(message.value);
    else request?.failed(new Failure(message.failure));
  }

  function ended(which: ChildProcess): void {
    if (child !== which) return;
    child = undefined;
    for (const request of waiting.values()) request.failed(new Failure('desktop_helper_ended'));
    waiting.clear();
    if (stopped) return;
    deaths = [...deaths.filter((time) => time > deps.now() - restartWindow), deps.now()];
    if (!worked) return deps.lost('never-started');
    if (deaths.length > restarts) return deps.lost('too-often');
    start();
    deps.replaced();
  }

  /** Without a helper there is nothing to change; a new one is told everything anyway. */
  function write(message: object): boolean {
    return child?.stdin?.write(`${JSON.stringify(message)}\n`) !== undefined;
  }

  return {
    /** Also after it was lost: whoever opens a window gives it another chance. */
    start(): void {
      if (child || stopped) return;
      const again = deaths.length > 0;
      deaths = [];
      start();
      if (again) deps.replaced();
    },
    tell: (to: string, run: string, input?: unknown) => void write({ to, run, with: input }),
    ask: (to: string, run: string, input?: unknown): Promise<any> =>
      new Promise((done, failed) => {
        waiting.set(++asked, { done, failed });
        if (write({ to, run, with: input, ask: asked })) return;
        waiting.delete(asked);
        failed(new Failure('desktop_helper_ended'));
      }),
    stop(): void {
      stopped = true;
      child?.stdin?.end();
    },
  };
}

export type Helper = ReturnType<typeof createHelper>;
