/*
 * Starts the receiver program as a child and turns its output into records and diagnostics for the
 * caller's handlers. Standard output and standard error share one line reader, while wake lines
 * and questions about resolutions travel over a separate two-way channel. The returned handle
 * works on that channel and on the child's end.
 */
import { spawn } from 'node:child_process';
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import type { Duplex, Readable } from 'node:stream';
import type { ReceiverRecord } from '../../contracts/bridge.js';
import { leadingCode } from '../../contracts/failure.js';
import type { Now } from '../../contracts/time.js';
import { normalizeReceiverRecord } from '../../domain/reception/receiver-record.js';
import { receiverResolutions, type Resolve } from './bridge-resolution.js';
import { drainChild } from './child-drain.js';

/**
 * Measured on text still without a line end. A line that grows from 131,000 to 131,500 characters
 * in the same chunk that ends it is still taken whole.
 */
const longestLine = 131_072;
const wakeLine = { request: 'review-wake', task: 'browser-review', action: 'review-wake' };

export interface ReceiverHandlers {
  record(record: ReceiverRecord): void;
  diagnostic(message: string, fields: Record<string, unknown>): void;
  error(failure: Error): void;
  /** Without code and signal it never began. */
  exit(code: number | null, signal: NodeJS.Signals | null): void;
}

/** The running Bridge. */
export interface BridgeHandle {
  wakeReviews(): void;
  confirmResolution: Resolve;
  drain(onWaiting?: () => void): Promise<void>;
  /** Lets it end at once, also while it drains. The next one finds the outcome of what agents still do. */
  dismiss(): void;
}

interface Dependencies {
  binary(): string;
  environment(): NodeJS.ProcessEnv;
  now: Now;
}

export function createReceiverProcessHost({ binary, environment, now }: Dependencies) {
  return {
    executable: () => access(binary(), constants.X_OK),

    launch(file: string, handlers: ReceiverHandlers): BridgeHandle {
      const child = spawn(binary(), ['-config', file, 'run', '--desktop-control'], {
        env: environment(),
        stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
      });
      child.on('error', (failure) => {
        handlers.error(failure);
        // Without a pid no `exit` event follows, so the end is reported here. With one, the error
        // may be a signal that couldn't be sent, and the real exit is still to come.
        if (child.pid === undefined) handlers.exit(null, null);
      });
      child.on('exit', handlers.exit);
      const read = createLineReader(handlers, now);
      // Without a free descriptor there are no streams either.
      for (const output of [child.stdout, child.stderr] as (Readable | undefined)[]) {
        output?.setEncoding('utf8').on('data', read);
      }
      // The fourth entry of `stdio` above, a pipe open in both directions.
      const channel = child.stdio?.[3] as Duplex | null | undefined;
      return {
        wakeReviews() {
          // After the channel has ended or been destroyed, a wake is dropped silently.
          if (channel?.writable) channel.write(`${JSON.stringify(wakeLine)}\n`);
        },
        confirmResolution: receiverResolutions(channel),
        drain: (onWaiting) => drainChild(child, onWaiting),
        dismiss: () => void channel?.destroy(),
      };
    },
  };
}

export type ReceiverProcessHost = ReturnType<typeof createReceiverProcessHost>;

/** Both streams feed it, each decoded on its own. What isn't a record leaves no more than its leading code. */
function createLineReader({ record, diagnostic }: ReceiverHandlers, now: Now) {
  let unfinished = '';

  function take(line: string) {
    let plain = line;
    try {
      const raw: unknown = JSON.parse(line);
      // From here on the line is known to be JSON. If it is refused as a record, no code is sought
      // in it. An error thrown by `record` ends in the same catch.
      plain = '';
      record(normalizeReceiverRecord(raw, now()));
    } catch {
      const code = leadingCode(plain);
      if (code) diagnostic(code, { level: 'error' });
      else diagnostic('接收进程返回了非结构化诊断', { level: 'info' });
    }
  }

  return (text: string) => {
    const lines = (unfinished + text).split('\n');
    // The last piece has no line end yet: 'a\nb' gives 'a' to `take` and keeps 'b' for the next
    // chunk.
    unfinished = lines.pop()!;
    lines.forEach(take);
    if (unfinished.length <= longestLine) return;
    unfinished = '';
    diagnostic('接收进程诊断超出长度限制，内容已省略', { truncated: true });
  };
}
