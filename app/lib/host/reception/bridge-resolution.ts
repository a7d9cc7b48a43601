import { randomUUID } from 'node:crypto';
import type { Duplex } from 'node:stream';
import type { ResolutionAnswer, ResolutionRequest } from '../../contracts/bridge.js';
import { Failure } from '../../contracts/failure.js';
import { systemTimers, type Timers } from '../../contracts/time.js';
import { parseJSON } from '../../domain/json.js';
import { linesOf } from '../lines.js';

const answerLimit = 30_000;

export type Resolve = (task: string, action: ResolutionRequest['action']) => Promise<{ ok: true }>;

/** Asks the running Bridge over its control channel, one question at a time. */
export function receiverResolutions(channel: Duplex | null | undefined, timers: Timers = systemTimers): Resolve {
  let pending: { request: string; settle(error: string): void } | undefined;
  const unanswered = () => pending?.settle('resolution_status_unavailable');

  if (channel) {
    channel.on('error', unanswered);
    channel.on('close', unanswered);
    const lines = linesOf(channel);
    lines.on('data', (line: string) => {
      const answer: Partial<ResolutionAnswer> | null | undefined = parseJSON(line);
      if (answer?.request === pending?.request && typeof answer?.error === 'string') pending?.settle(answer.error);
    });
    lines.on('end', unanswered);
  }

  return (task, action) =>
    new Promise((resolve, reject) => {
      if (pending) return reject(new Failure('resolution_receiver_busy'));
      if (!channel?.writable) return reject(new Failure('resolution_channel_unavailable'));
      const request = randomUUID();
      const timer = timers.setTimeout(unanswered, answerLimit);
      pending = {
        request,
        settle(error) {
          pending = undefined;
          timers.clearTimeout(timer);
          if (error) reject(new Failure(error));
          else resolve({ ok: true });
        },
      };
      const question: ResolutionRequest = { request, task, action };
      channel.write(`${JSON.stringify(question)}\n`, (failed) => {
        if (failed && pending?.request === request) unanswered();
      });
    });
}
