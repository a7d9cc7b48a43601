import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Header {
  id: string;
  createdAt: number;
  origin?: 'subagent';
  isSeeded?: boolean;
  parentSession?: string;
}

export interface Entry {
  type: string;
  data: object;
}

/** The conversations of one profile, each a file of lines: its header, then what happened. */
export function createLogs(profile: string) {
  const folder = join(profile, 'sessions');
  const fileOf = (id: string) => join(folder, `${id}.jsonl`);
  const exists = (id: string) => existsSync(fileOf(id));

  return {
    exists,
    create(header: Header): void {
      mkdirSync(folder, { recursive: true });
      writeFileSync(fileOf(header.id), `${JSON.stringify(header)}\n`);
    },
    append: (id: string, entries: Entry[]): void =>
      appendFileSync(fileOf(id), entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')),
    read(id: string): { header: Header; events: Entry[] } {
      const [header, ...events] = readFileSync(fileOf(id), 'utf8').trim().split('\n');
      return { header: JSON.parse(header!) as Header, events: events.map((line) => JSON.parse(line) as Entry) };
    },
  };
}

export type Logs = ReturnType<typeof createLogs>;
