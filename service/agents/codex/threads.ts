import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { readTranscript, startConversation } from '../conversation.js';
import { readJSON } from '../files.js';
import type { HookSettings } from '../hooks.js';
import type { Reference } from '../reference.js';
import type { ToolServerSettings } from '../tool-servers.js';

export const files = (home: string) => ({
  hooks: join(home, 'hooks.json'),
  toolServers: join(home, 'servers.json'),
  sessions: join(home, 'sessions'),
  socket: join(home, 'app-server-control', 'app-server-control.sock'),
  /** What only this program has. */
  reference: join(home, 'reference.json'),
});

export type ToolServers = Record<string, ToolServerSettings>;

export const isStored = (home: string, id: string) => readTranscript(files(home).sessions, id) !== undefined;

/** One conversation, in the process of a terminal or in the app server. */
export function openThread(home: string, resume?: string) {
  const places = files(home);
  const id = resume ?? randomUUID();
  return startConversation({
    ...readJSON<Reference>(places.reference)!,
    ...{ id, cwd: process.cwd(), env: process.env, resumed: resume !== undefined, allowed: [] },
    hooks: readJSON<{ hooks?: HookSettings }>(places.hooks)?.hooks ?? {},
    toolServers: readJSON<ToolServers>(places.toolServers) ?? {},
    transcript: join(places.sessions, `${id}.jsonl`),
  });
}
