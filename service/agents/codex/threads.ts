import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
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
  skills: join(home, 'skills'),
  socket: join(home, 'app-server-control', 'app-server-control.sock'),
  /** What only this program has. */
  reference: join(home, 'reference.json'),
});

export type ToolServers = Record<string, ToolServerSettings>;

export const isStored = (home: string, id: string) => readTranscript(files(home).sessions, id) !== undefined;

/** One conversation, in the process of a terminal or in the app server. */
export async function openThread(
  home: string,
  { resume, cwd = process.cwd(), permission }: { resume?: string; cwd?: string; permission?(): Promise<void> } = {},
) {
  const places = files(home);
  const id = resume ?? randomUUID();
  const conversation = await startConversation({
    ...readJSON<Reference>(places.reference)!,
    ...{ id, cwd, env: process.env, resumed: resume !== undefined, allowed: [], permission },
    hooks: readJSON<{ hooks?: HookSettings }>(places.hooks)?.hooks ?? {},
    toolServers: readJSON<ToolServers>(places.toolServers) ?? {},
    transcript: join(places.sessions, `${id}.jsonl`),
  });

  /** What the model is told besides: the instructions of each skill that a message names, and to use each plugin. */
  function mentionsIn(message: string): string[] {
    const skills = [...message.matchAll(/\$([\w-]+)/g)].map(([, name]) => join(places.skills, name!, 'SKILL.md'));
    const plugins = [...message.matchAll(/\[@[^\]]+\]\(plugin:\/\/([\w-]+)/g)].map(
      ([, name]) => `Use the plugin ${name}.`,
    );
    return [...skills.filter((file) => existsSync(file)).map((file) => readFileSync(file, 'utf8')), ...plugins];
  }

  return {
    ...conversation,
    say: (message: string, interruption?: Promise<never>) =>
      conversation.say(message, { attached: mentionsIn(message), interruption }),
  };
}

export type Thread = Awaited<ReturnType<typeof openThread>>;
