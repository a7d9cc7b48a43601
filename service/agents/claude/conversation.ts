import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { startConversation } from '../conversation.js';
import { readJSON } from '../files.js';
import type { HookSettings } from '../hooks.js';
import type { Reference } from '../reference.js';
import type { ToolServerSettings } from '../tool-servers.js';
import { appear } from './presence.js';

export const files = (home: string) => ({
  /** Where the program keeps tool servers, and much else that it writes anew all the time. */
  state: join(home, '.claude.json'),
  settings: join(home, '.claude', 'settings.json'),
  projects: join(home, '.claude', 'projects'),
  /** What runs now. */
  sessions: join(home, '.claude', 'sessions'),
  /** What only this program has. */
  reference: join(home, '.claude', 'reference.json'),
});

interface State {
  numStartups?: number;
  mcpServers?: Record<string, ToolServerSettings>;
}

interface Settings {
  hooks?: HookSettings;
  /** Its user thinks about the tools in `ask`, and agrees to all others at once. */
  permissions?: { allow?: string[]; ask?: string[]; defaultMode?: string };
  /** What becomes of messages that others send: "hold" and "refuse" keep them from the model. */
  crossSessionInbound?: string;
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
  const { hooks = {}, permissions, crossSessionInbound = '' } = readJSON<Settings>(places.settings) ?? {};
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
  const turns = createSerialQueue();
  const held: string[] = [];
  let agree = () => {};
  const presence = await appear(places.sessions, id, (message) => {
    if (['hold', 'refuse'].includes(crossSessionInbound)) return;
    // Where no tool needs a permission, the user lets each message in.
    if (permissions?.defaultMode !== 'bypassPermissions') return void say(message);
    held.push(message);
    void presence.tell('waiting');
  });
  const conversation = await startConversation({
    ...readJSON<Reference>(places.reference)!,
    ...{ id, cwd, hooks, transcript, toolServers: mcpServers, resumed: resume !== undefined },
    env: {
      ...process.env,
      CLAUDE_CODE_ENTRYPOINT: process.env.CLAUDE_CODE_ENTRYPOINT ?? 'cli',
      CLAUDE_CODE_MESSAGING_SOCKET: presence.inbox,
      CLAUDE_PROJECT_DIR: cwd,
    },
    allowed: [...(background?.allowed ?? []), ...(permissions?.allow ?? [])],
    unattended: background !== undefined,
    async permission(tool) {
      if (!permissions?.ask?.includes(tool)) return;
      const agreed = new Promise<void>((done) => (agree = done));
      await presence.tell('waiting');
      await agreed;
      await presence.tell('busy');
    },
  });

  let interrupt = () => {};
  const say = (message: string, attached: readonly string[] = []) =>
    turns.add(async () => {
      const interruption = new Promise<never>((_done, reject) => {
        interrupt = () => reject(new Error('interrupted'));
      });
      interruption.catch(() => {});
      await presence.tell('busy');
      const turn = await conversation.say(message, { attached, interruption });
      await presence.tell('idle');
      return turn;
    });

  return {
    id,
    refused: conversation.refused,
    say,
    /** As Escape does in a terminal. */
    interrupt: () => interrupt(),
    /** As Enter does when it asks for a permission, or whether it may take what others have sent. */
    agree() {
      agree();
      return Promise.all(held.splice(0).map((message) => say(message)));
    },
    async end(): Promise<void> {
      await turns.idle();
      await presence.leave();
      await conversation.end();
      await count();
    },
  };
}
