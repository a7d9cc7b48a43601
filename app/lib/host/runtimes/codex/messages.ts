import { Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import { isLoaded, readThread, withCodexControl, type CodexControl, type CodexThread } from './control.js';

export interface QueuedMessage {
  /** Set once Codex has taken it. */
  turn?: string;
  /** A conversation from a terminal was opened for it. */
  resumed: boolean;
}

/** Codex may have to read a long conversation first. */
const resumeLimit = 30_000;

export const withControlOf = <Result>(
  { codexSocket = '' }: Manifest,
  work: (control: CodexControl) => Promise<Result>,
): Promise<Result> => withCodexControl(codexSocket, work);

/** Fails unless the app server knows the conversation and may take messages for it. */
export async function reachThread(control: CodexControl, kind: string, id: string): Promise<CodexThread> {
  const thread = await readThread(control, id).catch((cause) => {
    throw new Failure('original_session_unavailable', { cause });
  });
  if (thread.parentThreadId) throw new Failure('codex_primary_thread_required');
  // The application shows it only where it has it open.
  if (kind === 'desktop' && !isLoaded(thread)) throw new Failure('codex_desktop_thread_not_loaded');
  return thread;
}

/**
 * Queues a message, also while the conversation works on another one, and doesn't wait for its turn. A failure says
 * that Codex surely never got it; without an answer, nobody knows.
 */
export async function queueMessage(manifest: Manifest, kind: string, id: string, text: string): Promise<QueuedMessage> {
  return withControlOf(manifest, async (control) => {
    const resumed = !isLoaded(await reachThread(control, kind, id));
    if (resumed) {
      await control.call('thread/resume', { threadId: id }, resumeLimit).catch((cause) => {
        throw new Failure('codex_resume_failed', { cause });
      });
    }
    try {
      const { turn } = await control.call('turn/start', { threadId: id, input: [{ type: 'text', text }] });
      return { turn: turn.id, resumed };
    } catch (error) {
      if (error instanceof Failure) return { resumed };
      throw new Failure('original_session_unavailable', { cause: error });
    }
  });
}

/** For the echo of a connection check. `code` is 0 when Codex has taken the message. */
export async function queueCodexMessage(manifest: Manifest, kind: string, threadId: string, text: string) {
  const { turn } = await queueMessage(manifest, kind, threadId, text);
  return { code: turn ? 0 : 1 };
}
