import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { readJSON } from '../openclaw/state.js';
import { runHooks, type HookSettings } from '../hooks.js';
import { followScript, postThrough, type Scenario, type TakenStep } from '../script.js';
import { startToolServer, type ToolServerSettings } from '../tool-servers.js';

export const files = (home: string) => ({
  /** Where the program keeps tool servers, and much else that it writes anew all the time. */
  state: join(home, '.claude.json'),
  settings: join(home, '.claude', 'settings.json'),
  projects: join(home, '.claude', 'projects'),
  /** What only this program has. */
  host: join(home, '.claude', 'reference.json'),
});

export interface Host {
  /** The local service, which stands for the platforms. */
  service: string;
  script: Scenario[];
}

export interface Turn {
  message: string;
  /** What hooks added. */
  added: string[];
  steps: TakenStep[];
}

interface Options {
  home: string;
  /** An earlier conversation that goes on. */
  resume?: string;
  /** Nobody is there to be asked, so only these tools may be used without a rule in the settings. */
  background?: { allowed: string[] };
}

interface State {
  numStartups?: number;
  mcpServers?: Record<string, ToolServerSettings>;
}

interface Settings {
  hooks?: HookSettings;
  permissions?: { allow?: string[] };
}

/** The transcript of a conversation, wherever it was held. */
export function transcriptFile(home: string, id: string): string | undefined {
  const { projects } = files(home);
  const folders = existsSync(projects) ? readdirSync(projects) : [];
  return folders.map((folder) => join(projects, folder, `${id}.jsonl`)).find((file) => existsSync(file));
}

export const readTranscript = (file: string): Turn[] =>
  readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as Turn);

/** One conversation in one process, from its start to its end. */
export async function openConversation({ home, resume, background }: Options) {
  const places = files(home);
  const { service, script } = readJSON<Host>(places.host)!;
  const { hooks = {}, permissions } = readJSON<Settings>(places.settings) ?? {};
  const id = resume ?? randomUUID();
  const project = join(places.projects, process.cwd().replace(/[^a-zA-Z\d]/g, '-'));
  const transcript = join(project, `${id}.jsonl`);
  if (resume && !existsSync(transcript)) throw new Error(`No conversation found with session ID: ${resume}`);

  /** Reads everything, changes its own part, and writes everything, as if nobody else did. */
  async function count(): Promise<State> {
    const state = readJSON<State>(places.state) ?? {};
    const next = { ...state, numStartups: (state.numStartups ?? 0) + 1 };
    await atomicJSON(places.state, next);
    return next;
  }

  const env = { ...process.env, CLAUDE_CODE_ENTRYPOINT: process.env.CLAUDE_CODE_ENTRYPOINT ?? 'cli' };
  const { mcpServers = {} } = await count();
  const servers = await Promise.all(
    Object.entries(mcpServers).map(async ([name, settings]) => ({ name, ...(await startToolServer(settings, env)) })),
  );
  const hook = (hook_event_name: string, facts: object = {}) =>
    runHooks(hooks, { hook_event_name, session_id: id, cwd: process.cwd(), transcript_path: transcript, ...facts }, env);
  const atStart = await hook('SessionStart', { source: resume ? 'resume' : 'startup' });

  const refused = new Set<string>();
  function askFor(tool: string) {
    if (!background || [...background.allowed, ...(permissions?.allow ?? [])].includes(tool)) return;
    refused.add(tool);
    throw new Error(`${tool} needs a permission that nobody can give here`);
  }

  async function callTool(name: string, input: Record<string, unknown>): Promise<unknown> {
    const server = servers.find(({ tools }) => tools.includes(name));
    if (!server) throw new Error(`there is no tool ${name}`);
    const tool_name = `mcp__${server.name}__${name}`;
    await hook('PreToolUse', { tool_name, tool_input: input });
    askFor(tool_name);
    return server.callTool(name, input);
  }

  return {
    id,
    /** Tools that were asked for in vain. */
    refused,
    async say(message: string): Promise<Turn> {
      const added = [...atStart.splice(0), ...(await hook('UserPromptSubmit', { prompt: message }))];
      const steps = await followScript(script, message, {
        callTool,
        async post(reply) {
          askFor('Bash');
          return postThrough(service, reply);
        },
      });
      const turn = { message, added, steps };
      mkdirSync(dirname(transcript), { recursive: true });
      appendFileSync(transcript, `${JSON.stringify(turn)}\n`);
      await hook('Stop');
      return turn;
    },
    async end(): Promise<void> {
      await hook('SessionEnd', { reason: 'other' });
      await Promise.all(servers.map((server) => server.stop()));
      await count();
    },
  };
}
