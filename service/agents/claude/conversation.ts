import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { startConversation } from '../conversation.js';
import { readJSON } from '../files.js';
import type { HookSettings } from '../hooks.js';
import type { Reference } from '../reference.js';
import type { ToolServerSettings } from '../tool-servers.js';

export const files = (home: string) => ({
  /** Where the program keeps tool servers, and much else that it writes anew all the time. */
  state: join(home, '.claude.json'),
  settings: join(home, '.claude', 'settings.json'),
  projects: join(home, '.claude', 'projects'),
  /** What only this program has. */
  reference: join(home, '.claude', 'reference.json'),
});

interface State {
  numStartups?: number;
  mcpServers?: Record<string, ToolServerSettings>;
}

interface Settings {
  hooks?: HookSettings;
  permissions?: { allow?: string[] };
}

interface Options {
  home: string;
  /** An earlier conversation that goes on. */
  resume?: string;
  /** Without its user, it may use these tools and those that the settings allow. */
  background?: { allowed: string[] };
}

/** One conversation in one process. */
export async function openConversation({ home, resume, background }: Options) {
  const places = files(home);
  const { hooks = {}, permissions } = readJSON<Settings>(places.settings) ?? {};
  const id = resume ?? randomUUID();
  const cwd = process.cwd();
  const transcript = join(places.projects, cwd.replace(/[^a-zA-Z\d]/g, '-'), `${id}.jsonl`);
  if (resume && !existsSync(transcript)) throw new Error(`No conversation found with session ID: ${resume}`);

  /** Reads everything, changes its own part, and writes everything, as if nobody else did. */
  async function count(): Promise<State> {
    const state = readJSON<State>(places.state) ?? {};
    const next = { ...state, numStartups: (state.numStartups ?? 0) + 1 };
    await atomicJSON(places.state, next);
    return next;
  }

  const { mcpServers = {} } = await count();
  const conversation = await startConversation({
    ...readJSON<Reference>(places.reference)!,
    ...{ id, cwd, hooks, transcript, toolServers: mcpServers, resumed: resume !== undefined },
    env: { ...process.env, CLAUDE_CODE_ENTRYPOINT: process.env.CLAUDE_CODE_ENTRYPOINT ?? 'cli' },
    allowed: [...(background?.allowed ?? []), ...(permissions?.allow ?? [])],
    unattended: background !== undefined,
  });
  return {
    ...conversation,
    async end(): Promise<void> {
      await conversation.end();
      await count();
    },
  };
}
