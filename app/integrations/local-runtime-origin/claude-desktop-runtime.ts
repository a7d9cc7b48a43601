import { isAbsolute } from 'node:path';
import { Failure } from '../../lib/contracts/failure.js';
import type { RuntimeConnectionConfig } from '../../lib/contracts/runtimes/installation.js';
import type { HookEvent } from './hook-run.js';
import { handleHook } from './hooks.js';

/** Conversations in Claude Desktop take messages through its socket. Without one, feedback couldn't come back. */
export async function handleDesktopClaudeHook(
  config: RuntimeConnectionConfig,
  event: HookEvent,
  inbox: string | undefined,
): Promise<object | undefined> {
  if (!inbox || !isAbsolute(inbox)) throw new Failure('claude_desktop_inbox_unavailable');
  return handleHook({ config, event, host: 'desktop', facts: { inbox } });
}
