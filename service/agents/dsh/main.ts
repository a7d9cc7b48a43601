import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parse } from 'yaml';
import { linesOf } from '../../../app/lib/host/lines.js';
import { readJSON } from '../files.js';
import type { Reference } from '../reference.js';
import type { Turn } from '../script.js';
import { createAgents, type Agent } from './agents.js';
import { createLogs } from './log.js';

interface Tool {
  name: string;
  output: { schema: object; render(input: object, value: unknown): { text: string }[] };
  execute(input: object, about: { agent: Agent }): Promise<unknown>;
}

interface Assembly {
  sections: { text: string }[];
}
type Hook = (value: unknown, about: { session: Agent['session'] }, next: () => Promise<Assembly>) => Promise<Assembly>;

const [command = ''] = process.argv.slice(2);
const isDesktop = process.env.DSH_APPLICATION === '1';

if (command === '--version') console.log(`dsh ${isDesktop ? '0.2.2-rc.5' : '0.2.3-alpha.2'}`);
else if (command === 'web' || command === 'desktop') await run(command);
else process.exitCode = 64;

/** A message a line, for one conversation; "/new", "/close" and the like are for the program itself. */
async function run(kind: 'web' | 'desktop') {
  const home = process.env.DSH_HOME || join(homedir(), '.dsh');
  const profile = join(home, 'profiles', kind);
  mkdirSync(profile, { recursive: true });
  writeFileSync(join(profile, 'lock'), String(process.pid));

  const logs = createLogs(profile);
  const tools = new Map<string, Tool>();
  const hooks: Hook[] = [];
  const disposers: (() => Promise<void>)[] = [];
  const archived = new Set<string>();
  const say = (value: object) => console.log(JSON.stringify(value));

  const agents = createAgents({
    logs,
    reference: () => readJSON<Reference>(join(home, 'reference.json'))!,
    async prompt(session) {
      let assemble = () => Promise.resolve<Assembly>({ sections: [] });
      for (const hook of hooks) {
        const next = assemble;
        assemble = () => hook(undefined, { session }, next);
      }
      return (await assemble()).sections.map(({ text }) => text);
    },
    skill(name) {
      const file = join(home, 'skills', name, 'SKILL.md');
      return existsSync(file) ? readFileSync(file, 'utf8') : undefined;
    },
    async callTool(name, input, agent) {
      const tool = tools.get(name);
      if (!tool) throw new Error(`there is no tool ${name}`);
      return JSON.parse(tool.output.render(input, await tool.execute(input, { agent }))[0]!.text);
    },
    ended: (id: string, turn: Turn) => say({ id, ...turn }),
  });

  const server = createServer((_request, response) => response.end('DeepSeek Harness'));
  await new Promise<void>((done) => server.listen(0, process.env.DSH_HOST ?? '127.0.0.1', done));
  const { address, port } = server.address() as AddressInfo;

  const context = {
    tools: {
      register(tool: Tool) {
        if (!tool.output.schema) throw new Error(`${tool.name} has no schema for its output`);
        tools.set(tool.name, tool);
      },
    },
    agents,
    sessions: {
      async flush({ save }: Agent['session']) {
        save();
        return true;
      },
    },
    sessionPersistence: {
      stat: async (id: string) => logs.exists(id),
      async open(id: string) {
        const { header, events } = logs.read(id);
        return { header, read: async () => ({ events }), close: async () => {} };
      },
    },
    workspaceRegistry: { archivedSessionIds: archived },
    webServer: { getOrigin: () => `http://${address}:${port}` },
    systemPrompt: { getSectionOrder: () => 900 },
    on: (_event: string, hook: Hook) => hooks.push(hook),
    effect: (setup: () => () => Promise<void>) => disposers.push(setup()),
  };
  // One that can't be loaded, or fails, ends the whole program.
  for (const name of pluginsIn(join(profile, 'cordis.patch.yml'))) {
    const plugin = (await import(pathToFileURL(join(profile, name)).href)) as {
      inject?: (keyof typeof context)[];
      apply(services: object): Promise<void>;
    };
    const { on, effect } = context;
    const asked = Object.fromEntries((plugin.inject ?? []).map((service) => [service, context[service]]));
    await plugin.apply({ ...asked, on, effect });
  }

  let agent = agents.create();
  say({ id: agent.id });
  const commands: Record<string, () => void> = {
    '/new': () => (agent = agents.create()),
    '/subagent': () => (agent = agents.create({ origin: 'subagent', parentSession: agent.id })),
    '/archive': () => archived.add(agent.id),
    '/close': () => agents.close(agent.id),
  };
  for await (const line of linesOf(process.stdin)) {
    if (commands[line]) {
      commands[line]();
      say({ id: agent.id });
    } else agent.followup({ id: randomUUID(), content: [{ type: 'text', text: line }] });
  }
  for (const dispose of disposers) await dispose();
  rmSync(join(profile, 'lock'), { force: true });
  process.exit();
}

/** The list of patches is the user's, as far as it names plugins. */
function pluginsIn(patches: string): string[] {
  if (!existsSync(patches)) writeFileSync(patches, '# Your own patches for this profile.\n[]\n');
  const list: unknown = parse(readFileSync(patches, 'utf8'));
  if (!Array.isArray(list)) throw new Error(`${patches} must be a list`);
  return list.flatMap(({ insert = [] }: { insert?: { name: string }[] }) => insert.map(({ name }) => name));
}
