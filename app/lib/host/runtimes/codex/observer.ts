import { Failure } from '../../../contracts/failure.js';
import { isLoaded, readThread, withCodexControl } from './control.js';

/**
 * Where a conversation of Codex lives: the desktop application's are in the app server, those of terminals are not.
 * A helper's conversation can't be found again, so nothing is bound to it.
 */
export async function observeThread(socket: string, threadId: string): Promise<'cli' | 'desktop'> {
  const thread = await withCodexControl(socket, (control) => readThread(control, threadId), 1000).catch(() => null);
  if (thread?.parentThreadId) throw new Failure('codex_primary_thread_required');
  return thread && isLoaded(thread) ? 'desktop' : 'cli';
}
