import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runHooks, type HookSettings } from './hooks.js';
import type { Reference } from './reference.js';
import { followScript, ModelFailure, postThrough, type Turn } from './script.js';
import { startToolServer, type ToolServerSettings } from './tool-servers.js';

interface Options extends Reference {
  id: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
  hooks: HookSettings;
  toolServers: Record<string, ToolServerSettings>;
  /** Where its turns are kept. */
  transcript: string;
  resumed: boolean;
  /** Tools that need no permission. */
  allowed: readonly string[];
  /** Nobody is there to give one. */
  unattended?: boolean;
  /** Resolves when its user gives one. Who isn't asked here agrees to everything. */
  permission?(tool: string): Promise<void>;
}

interface SayOptions {
  attached?: readonly string[];
  /** Rejects when the user wants no more of the turn. */
  interruption?: Promise<never>;
}

/** One conversation of an agent that has command hooks and tool servers, from its start to its end. */
export async function startConversation(options: Options) {
  const { id, cwd, env, hooks, transcript, service, script, allowed, unattended } = options;
  const servers = await Promise.all(
    Object.entries(options.toolServers).map(async ([name, settings]) => ({
      name,
      ...(await startToolServer(settings, env)),
    })),
  );
  const hook = (hook_event_name: string, facts: object = {}) =>
    runHooks(hooks, { hook_event_name, session_id: id, cwd, transcript_path: transcript, ...facts }, env);
  const atStart = await hook('SessionStart', { source: options.resumed ? 'resume' : 'startup' });

  const refused = new Set<string>();
  async function askFor(tool_name: string) {
    if (allowed.includes(tool_name)) return;
    const given = unattended ? undefined : options.permission?.(tool_name);
    await hook('PermissionRequest', { tool_name });
    if (!unattended) return given;
    refused.add(tool_name);
    throw new Error(`${tool_name} needs a permission that nobody can give here`);
  }

  async function callTool(name: string, input: Record<string, unknown>): Promise<unknown> {
    const server = servers.find(({ tools }) => tools.includes(name));
    if (!server) throw new Error(`there is no tool ${name}`);
    const tool_name = `mcp__${server.name}__${name}`;
    await hook('PreToolUse', { tool_name, tool_input: input });
    await askFor(tool_name);
    return server.callTool(name, input);
  }

  return {
    id,
    /** Tools that were asked for in vain. */
    refused,
    /** `attached` goes before the model with the message. No hook hears of a turn that was interrupted. */
    async say(message: string, { attached = [], interruption }: SayOptions = {}): Promise<Turn> {
      const added = [...attached, ...atStart.splice(0), ...(await hook('UserPromptSubmit', { prompt: message }))];
      const turn: Turn = { message, added, steps: [] };
      const work = followScript(script, message, {
        callTool,
        async post(reply) {
          await askFor('Bash');
          return postThrough(service, reply);
        },
      });
      try {
        turn.steps = await (interruption ? Promise.race([work, interruption]) : work);
      } catch (error) {
        if (error instanceof ModelFailure) await hook('StopFailure', { error: error.message });
        return turn;
      }
      mkdirSync(dirname(transcript), { recursive: true });
      appendFileSync(transcript, `${JSON.stringify(turn)}\n`);
      await hook('Stop');
      return turn;
    },
    async end(): Promise<void> {
      await hook('SessionEnd', { reason: 'other' });
      await Promise.all(servers.map((server) => server.stop()));
    },
  };
}

export type Conversation = Awaited<ReturnType<typeof startConversation>>;

/** The turns of a conversation, in whichever folder below this one it was held. */
export function readTranscript(folder: string, id: string): Turn[] | undefined {
  const folders = existsSync(folder) ? ['', ...readdirSync(folder)] : [];
  const file = folders.map((name) => join(folder, name, `${id}.jsonl`)).find((path) => existsSync(path));
  const lines = file && readFileSync(file, 'utf8').split('\n').filter(Boolean);
  return lines ? lines.map((line) => JSON.parse(line) as Turn) : undefined;
}
