import { randomUUID } from 'node:crypto';
import type { Reference } from '../reference.js';
import { followScript, postThrough, type Turn } from '../script.js';
import type { Entry, Header, Logs } from './log.js';

export interface Message {
  id: string;
  content: { type: string; text: string }[];
}

interface Needs {
  logs: Logs;
  reference(): Reference;
  prompt(session: Agent['session']): Promise<string[]>;
  /** The instructions of a skill that the user has. */
  skill(name: string): string | undefined;
  callTool(name: string, input: object, agent: Agent): Promise<unknown>;
  /** Somebody may be looking. */
  ended(id: string, turn: Turn): void;
}

export interface Agent {
  id: string;
  session: { header: Header; save(): void };
  followup(message: Message): void;
}

/** The conversations that are open. Each works on one message after another. */
export function createAgents({ logs, reference, prompt, skill, callTool, ended }: Needs) {
  const live = new Map<string, Agent>();

  function open(header: Header): Agent {
    const { id } = header;
    const inbox: Message[] = [];
    const unsaved: Entry[] = [];
    let turns = logs.read(id).events.filter(({ type }) => type === 'turn/start').length;
    let working = false;
    const note = (type: string, data: object) => void unsaved.push({ type, data });
    const save = () => logs.append(id, unsaved.splice(0));

    async function work(): Promise<void> {
      if (working) return;
      working = true;
      for (let message = inbox.shift(); message; message = inbox.shift()) {
        const turn = ++turns;
        note('agent/inbox/spliced', { target: 'next-turn', start: 0, removedCount: 1, inserted: [] });
        save();
        // As long as the model takes to come.
        await new Promise((done) => setTimeout(done, 20));
        note('turn/start', { turn });
        note('user/message', { id: message.id });
        save();
        const text = message.content[0]!.text;
        const { service, script } = reference();
        const steps = await followScript(script, text, {
          callTool: (name, input) => callTool(name, input, agent),
          post: (reply) => postThrough(service, reply),
        });
        const named = [...text.matchAll(/(?<!\S)\/([\w-]+)/g)].flatMap(([, name]) => skill(name!) ?? []);
        const done = { message: text, added: [...(await prompt(agent.session)), ...named], steps };
        note('turn/end', { turn, reason: { kind: 'completed' } });
        save();
        ended(id, done);
      }
      working = false;
    }

    const agent: Agent = {
      id,
      session: { header, save },
      followup(message: Message): void {
        note('agent/inbox/spliced', { target: 'next-turn', start: inbox.length, inserted: [{ id: message.id }] });
        inbox.push(message);
        void work();
      },
    };
    live.set(id, agent);
    return agent;
  }

  return {
    get: (id: string) => live.get(id),
    open,
    create(facts: Partial<Header> = {}): Agent {
      const header = { id: randomUUID(), createdAt: Date.now(), ...facts };
      logs.create(header);
      return open(header);
    },
    close: (id: string) => live.delete(id),
  };
}
