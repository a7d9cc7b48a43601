import { fstatSync } from 'node:fs';
import { Socket } from 'node:net';
import type { ResolutionAnswer, ResolutionRequest } from '../../app/lib/contracts/bridge.js';
import { codeOf, Failure, isCode } from '../../app/lib/contracts/failure.js';
import { parseJSON } from '../../app/lib/domain/json.js';
import { linesOf } from '../../app/lib/host/lines.js';

interface Dependencies {
  /** Settles a request, or fails with the code for the answer. */
  settle(request: ResolutionRequest): Promise<void> | void;
  /** The desktop is gone. */
  closed(): void;
}

/** The pipe on which the desktop asks, one JSON object a line. Its end means that the desktop has ended. */
export function openDesktopChannel({ settle, closed }: Dependencies, descriptor = 3): void {
  const socket = new Socket({ fd: checked(descriptor), readable: true, writable: true });
  socket.on('error', () => {}).once('close', closed);
  socket.once('end', () => socket.destroy());

  async function answer(line: string): Promise<void> {
    const request = parsed(line);
    if (!request) return;
    const failure = await Promise.resolve(request)
      .then(settle)
      .then(() => '', codeOf);
    const error = !failure || isCode(failure) ? failure : 'resolution_write_failed';
    if (request.action === 'review-wake') return;
    socket.write(`${JSON.stringify({ request: request.request, error } satisfies ResolutionAnswer)}\n`);
  }
  linesOf(socket).on('data', (line: string) => void answer(line));
}

/** Without the desktop's pipe the number may belong to something of Node's own. */
function checked(descriptor: number): number {
  try {
    const info = fstatSync(descriptor);
    if (info.isSocket() || info.isFIFO()) return descriptor;
  } catch {
    // Not open at all.
  }
  throw new Failure('desktop_control_missing');
}

function parsed(line: string): ResolutionRequest | undefined {
  const value = parseJSON(line) as Partial<ResolutionRequest> | null | undefined;
  const texts = [value?.request, value?.task, value?.action];
  return texts.every((text) => typeof text === 'string') ? (value as ResolutionRequest) : undefined;
}
