import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { readJSON } from '../files.js';
import type { Reference } from '../reference.js';
import { followScript, postThrough, type Turn } from '../script.js';

interface Session {
  id: string;
  directory: string;
  parentID?: string;
  time: { created: number; busy?: number; idle?: number };
}

interface Message {
  id: string;
  role: 'user' | 'assistant';
  parentID?: string;
  parts?: { type: string; text: string }[];
  finish?: string;
}

interface Tool {
  name: string;
  execute(input: object, about: { sessionID: string }): Promise<{ content: string }>;
}

/** With the session's id; without a turn, one has begun. */
export type Answer = { id: string } & Partial<Turn>;

interface ContextEvent {
  tools: string[];
  sessionID: string;
  system: { text: string }[];
}

const home = process.env.OPENCODE_CONFIG_DIR || join(homedir(), '.config/opencode');
const reference = () => readJSON<Reference>(join(home, 'reference.json'))!;

if (process.argv[2] === '--version') console.log(reference().version);
else await run();

/** The application's window. A message a line, for the session that is open. */
async function run() {
  const storage = join(home, 'sessions');
  mkdirSync(storage, { recursive: true });
  const fileOf = (id: string) => join(storage, `${id}.json`);
  const read = (id: string) => readJSON<{ session: Session; messages: Message[] }>(fileOf(id));
  const write = (session: Session, messages: Message[]) =>
    writeFileSync(fileOf(session.id), JSON.stringify({ session, messages }));
  const say = (answer: Answer) => console.log(JSON.stringify(answer));
  const newID = (kind: string) => `${kind}_${randomBytes(8).toString('hex')}`;

  async function openProject(directory: string) {
    const tools = new Map<string, Tool>();
    const hooks: ((event: ContextEvent) => Promise<void>)[] = [];
    let queue = Promise.resolve();

    async function work(sessionID: string, message: Message) {
      const { session } = read(sessionID)!;
      const system: ContextEvent['system'] = [];
      const change = (time: Partial<Session['time']>, answer: Message[] = []) =>
        write({ ...session, time: { ...session.time, ...time } }, [...read(sessionID)!.messages, ...answer]);
      change({ busy: Date.now() });
      for (const hook of hooks) await hook({ tools: [...tools.keys()], sessionID, system });
      const text = message.parts![0]!.text;
      const steps = await followScript(reference().script, text, {
        async callTool(name, input) {
          const tool = tools.get(name);
          if (!tool) throw new Error(`there is no tool ${name}`);
          return JSON.parse((await tool.execute(input, { sessionID })).content);
        },
        post: (reply) => postThrough(reference().service, reply),
      });
      change({ idle: Date.now() + 1 }, [{ id: newID('msg'), role: 'assistant', parentID: message.id, finish: 'stop' }]);
      say({ id: sessionID, message: text, added: system.map((part) => part.text), steps });
    }

    const context = {
      app: { name: 'desktop', version: reference().version },
      location: { directory },
      session: {
        get: async ({ sessionID }: { sessionID: string }) => read(sessionID)?.session,
        context: async ({ sessionID }: { sessionID: string }) => read(sessionID)?.messages,
        async prompt({
          sessionID,
          messageID,
          parts,
        }: {
          sessionID: string;
          messageID: string;
          parts: Message['parts'];
        }) {
          const { session, messages } = read(sessionID)!;
          const message: Message = { id: messageID, role: 'user', parts };
          write({ ...session, time: { ...session.time, busy: Date.now() + 1 } }, [...messages, message]);
          queue = queue.then(() => work(sessionID, message));
        },
        hook: (_event: string, handler: (event: ContextEvent) => Promise<void>) => hooks.push(handler),
      },
      tool: {
        transform: (change: (editor: object) => void) => change({ add: (tool: Tool) => tools.set(tool.name, tool) }),
      },
    };
    const plugins = join(home, 'plugins');
    const endings: ((() => Promise<void>) | undefined)[] = [];
    for (const name of existsSync(plugins) ? readdirSync(plugins) : []) {
      const plugin = (await import(pathToFileURL(join(plugins, name)).href)) as {
        default(given: object): Promise<(() => Promise<void>) | undefined>;
      };
      endings.push(await plugin.default(context));
    }
    return {
      begin(parentID?: string): string {
        const session = { id: newID('ses'), directory, parentID, time: { created: Date.now() } };
        write(session, []);
        return session.id;
      },
      prompt: context.session.prompt,
      async close() {
        for (const end of endings) await end?.();
      },
    };
  }

  const projects = [await openProject(process.cwd())];
  let id = projects[0]!.begin();
  say({ id });
  for await (const line of createInterface({ input: process.stdin })) {
    const [command, folder = ''] = line.split(' ');
    if (command === '/project') projects.unshift(await openProject(folder));
    if (['/project', '/new', '/subtask'].includes(command!)) {
      id = projects[0]!.begin(command === '/subtask' ? id : undefined);
      say({ id });
    } else await projects[0]!.prompt({ sessionID: id, messageID: newID('msg'), parts: [{ type: 'text', text: line }] });
  }
  for (const project of projects) await project.close();
  process.exit();
}
