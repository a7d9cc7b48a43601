import { Failure } from '../../../contracts/failure.js';
import type { HostAnswer } from '../hosted/transport.js';

/** Everything that is asked of OpenCode's sessions. */

export const openCodeVersions = ['2.4.0', '2.4.2'];

interface OpenCodeSession {
  id: string;
  directory: string;
  parentID?: string;
  /** Milliseconds. `busy` and `idle`: when it last became so. */
  time: { created: number; busy?: number; idle?: number };
}

interface OpenCodeMessage {
  id: string;
  role: 'user' | 'assistant';
  /** The message that it answers. */
  parentID?: string;
  /** Why the model stopped; "tool-calls" to go on in another message. */
  finish?: string;
  error?: unknown;
}

export interface OpenCodeSessions {
  get(input: { sessionID: string }): Promise<OpenCodeSession | undefined>;
  context(input: { sessionID: string }): Promise<unknown>;
  /** Resolves when the message is queued. */
  prompt(input: { sessionID: string; messageID: string; parts: object[] }): Promise<unknown>;
}

export const messageIdOf = (reference: string): string => `msg_tavirn${reference}`;

/** Fails unless it is a conversation of its own in that project. */
export async function openCodeRoot(sessions: OpenCodeSessions, id: string, directory: string) {
  const session = await sessions.get({ sessionID: id });
  const isRoot = session?.id === id && !session.parentID && session.directory === directory;
  if (!isRoot) throw new Failure('original_session_not_found');
  return session;
}

export async function messagesOf(sessions: OpenCodeSessions, id: string): Promise<OpenCodeMessage[]> {
  const messages = await sessions.context({ sessionID: id });
  if (!Array.isArray(messages)) throw new Failure('runtime_observer_unavailable');
  return messages as OpenCodeMessage[];
}

/** Callers see to it that one comes after the other. */
export async function enqueueOpenCode(
  sessions: OpenCodeSessions,
  id: string,
  reference: string,
  text: string,
): Promise<HostAnswer> {
  const messageID = messageIdOf(reference);
  const messages = await messagesOf(sessions, id);
  if (messages.some((message) => message.id === messageID)) return openCodeOutcome(messages, messageID);
  await sessions.prompt({ sessionID: id, messageID, parts: [{ type: 'text', text }] });
  return { status: 'pending' };
}

export function openCodeOutcome(messages: readonly OpenCodeMessage[], id: string): HostAnswer {
  if (messages.filter((message) => message.id === id).length !== 1) return { status: 'unknown' };
  const last = messages.filter(({ role, parentID }) => role === 'assistant' && parentID === id).at(-1);
  if (last?.error) return { status: 'error', error: 'runtime_execution_failed' };
  return { status: last?.finish && last.finish !== 'tool-calls' ? 'ok' : 'pending' };
}
