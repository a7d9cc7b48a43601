/*
 * Plays the application's window on standard input and output: it reads a message or command a
 * line and prints JSON lines. Each project loads the plugins anew into its own hooks and tools and
 * has one queue, which typed messages and the plugins' prompts share. A turn runs the hooks,
 * follows the script from the reference file and records the result. Sessions live in one JSON
 * file each, which is read again for every change, so the files are the only state that projects
 * share.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { linesOf } from '../../../app/lib/host/lines.js';
import { readJSON } from '../files.js';
import type { Reference } from '../reference.js';
import { followScript, postThrough, type Turn } from '../script.js';

interface Session {
  id: string;
  location: { directory: string };
  parentID?: string;
  time: { created: number; busy?: number; idle?: number };
}

interface Message {
  id: string;
  type: 'user' | 'assistant' | 'idle';
  text?: string;
  finish?: string;
  outcome?: 'succeeded' | 'interrupted';
}

interface Prompt {
  sessionID: string;
  id: string;
  text: string;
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
/**
 * Read anew each time, so a changed script counts from the next turn on. The version given to
 * plugins is the one from when their project was opened.
 */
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
    // Holds the prompts of all sessions of this project, so a busy session also delays the others.
    const waiting: Prompt[] = [];
    /** The work that is under way. */
    let current: Prompt | undefined;

    function note(sessionID: string, time: Partial<Session['time']>, ...news: Omit<Message, 'id'>[]) {
      const { session, messages } = read(sessionID)!;
      // An id that the message brings wins over the new one. Prompts keep theirs that way, which
      // is how a repeated prompt is recognised later.
      const added = news.map((message) => ({ id: newID('msg'), ...message }));
      write({ ...session, time: { ...session.time, ...time } }, [...messages, ...added]);
    }

    async function answer({ sessionID, text }: Prompt): Promise<Turn> {
      const system: ContextEvent['system'] = [];
      // The hooks run in turn and share `system`, so a later one sees what earlier ones added.
      // What stands there at the end becomes the turn's `added`.
      for (const hook of hooks) await hook({ tools: [...tools.keys()], sessionID, system });
      const steps = await followScript(reference().script, text, {
        async callTool(name, input) {
          const tool = tools.get(name);
          if (!tool) throw new Error(`there is no tool ${name}`);
          // Tools answer with JSON as text; parsed, its members can fill the names in later steps
          // of the script.
          return JSON.parse((await tool.execute(input, { sessionID })).content);
        },
        post: (reply) => postThrough(reference().service, reply),
      });
      return { message: text, added: system.map((part) => part.text), steps };
    }

    /** One message after another. Only then is the session idle. */
    async function work() {
      // The loop that is running will take the new prompt from the queue itself.
      if (current) return;
      for (let next = waiting.shift(); next; next = waiting.shift()) {
        current = next;
        const { id, sessionID, text } = next;
        // With the clock at 1000 throughout, a new session is created at 1000, busy at 1001 and
        // idle at 1002, so even a turn within one millisecond keeps its order.
        note(sessionID, { busy: Date.now() + 1 }, { id, type: 'user', text } as Message);
        const turn = await answer(next);
        // An interruption has cleared `current`, and a newer loop may have set it since. This turn
        // then leaves no assistant message and no line, and `current` belongs to the other loop.
        if (current !== next) return;
        // With two prompts queued for one session, the first ends with an assistant message only,
        // and the idle mark follows the second.
        const isLast = !waiting.some((message) => message.sessionID === sessionID);
        note(sessionID, {}, { type: 'assistant', finish: 'stop' });
        if (isLast) note(sessionID, { idle: Date.now() + 2 }, { type: 'idle', outcome: 'succeeded' });
        say({ id: sessionID, ...turn });
      }
      current = undefined;
    }

    const context = {
      app: { name: 'desktop', version: reference().version },
      location: { directory },
      session: {
        get: async ({ sessionID }: { sessionID: string }) => read(sessionID)?.session,
        context: async ({ sessionID }: { sessionID: string }) => read(sessionID)?.messages,
        async prompt(message: Prompt) {
          const { id, sessionID } = message;
          // The session must exist. A prompt goes from the queue into the stored messages without
          // an await between, so a repeated id is found in one or the other and dropped.
          const isKnown = [...waiting, ...read(sessionID)!.messages].some((known) => known.id === id);
          if (!isKnown) waiting.push(message);
          // Not awaited: the prompt resolves once it is queued, and the window can read an
          // interruption while the turn goes on.
          void work();
        },
        // The event's name isn't looked at; every handler runs before each turn.
        hook: (_event: string, handler: (event: ContextEvent) => Promise<void>) => hooks.push(handler),
      },
      tool: {
        transform: (change: (editor: object) => void) => change({ add: (tool: Tool) => tools.set(tool.name, tool) }),
      },
    };
    const plugins = join(home, 'plugins');
    const endings: ((() => Promise<void>) | undefined)[] = [];
    for (const name of existsSync(plugins) ? readdirSync(plugins) : []) {
      if (!/\.[jt]s$/.test(name)) continue;
      // A second project gets the same module from the import cache, but `setup` runs again with
      // that project's context.
      const { default: plugin } = (await import(pathToFileURL(join(plugins, name)).href)) as {
        default: { id: string; setup(given: object): Promise<(() => Promise<void>) | undefined> };
      };
      endings.push(await plugin.setup(context));
    }
    return {
      begin(parentID?: string): string {
        const session = { id: newID('ses'), location: { directory }, parentID, time: { created: Date.now() } };
        // Written at once, because prompts and notes expect to find the file.
        write(session, []);
        return session.id;
      },
      prompt: context.session.prompt,
      /** What waits behind it goes on waiting, until there is more. */
      interrupt() {
        // Needs a turn under way. Clearing `current` is what makes its loop give up when the
        // answer arrives.
        note(current!.sessionID, { idle: Date.now() + 2 }, { type: 'idle', outcome: 'interrupted' });
        current = undefined;
      },
      async close() {
        for (const end of endings) await end?.();
      },
    };
  }

  // The newest project comes first and gets the input; earlier ones stay open until the input
  // ends.
  const projects = [await openProject(process.cwd())];
  let id = projects[0]!.begin();
  // Whoever opened the terminal reads the session's id from this first line.
  say({ id });
  for await (const line of linesOf(process.stdin)) {
    const [command, folder = ''] = line.split(' ');
    if (command === '/project') projects.unshift(await openProject(folder));
    if (['/project', '/new', '/subtask'].includes(command!)) {
      id = projects[0]!.begin(command === '/subtask' ? id : undefined);
      say({ id });
    } else if (command === '/interrupt') {
      projects[0]!.interrupt();
      say({ id });
    } else await projects[0]!.prompt({ sessionID: id, id: newID('msg'), text: line });
  }
  for (const project of projects) await project.close();
  process.exit();
}
