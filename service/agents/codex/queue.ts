import { join } from 'node:path';
import { change, isAlive, readJSON } from '../files.js';
import { files } from './threads.js';

interface Held {
  pid: number;
  messages: string[];
}

/** A terminal may hold its conversation itself. Whoever has a message for it then leaves it in a file. */
export function queueOf(home: string, id: string) {
  const file = join(files(home).sessions, `${id}.queue.json`);
  return {
    hold: () => change<Held>(file, () => ({ pid: process.pid, messages: [] })),
    isHeld: () => isAlive(readJSON<Held>(file)?.pid ?? 0),
    add: (message: string) =>
      change<Held>(file, (held) => ({ pid: 0, ...held, messages: [...(held?.messages ?? []), message] })),
    async take(): Promise<string[]> {
      let taken: string[] = [];
      if (readJSON<Held>(file)?.messages.length) {
        await change<Held>(file, (held) => {
          taken = held!.messages;
          return { ...held!, messages: [] };
        });
      }
      return taken;
    },
  };
}
