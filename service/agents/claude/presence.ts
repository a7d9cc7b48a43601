import { mkdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseJSON } from '../../../app/lib/domain/json.js';
import { linesOf } from '../../../app/lib/host/lines.js';

type Status = 'idle' | 'busy' | 'waiting';

/**
 * What others can see of a running Claude Code: a file that tells what it does, which stays behind if it is killed, and
 * a socket that takes messages.
 */
export async function appear(folder: string, sessionId: string, hear: (message: string) => void) {
  const { pid } = process;
  // A short path: the system cuts longer ones.
  const inbox = join(tmpdir(), `claude-${pid}.sock`);
  const file = join(folder, `${pid}.json`);
  await mkdir(folder, { recursive: true });

  /** It never answers, and passes over whatever it doesn't take. */
  const server = createServer((socket) => {
    linesOf(socket.on('error', () => {})).on('data', (line: string) => {
      const { type, session_id, message } = parseJSON(line) ?? {};
      if (type === 'user' && session_id === sessionId) hear(message.content);
    });
  });
  await rm(inbox, { force: true });
  await new Promise<void>((listening) => server.listen(inbox, listening));

  const tell = (status: Status) =>
    writeFile(
      file,
      JSON.stringify({ pid, sessionId, messagingSocketPath: inbox, status, statusUpdatedAt: Date.now() }),
    );
  await tell('idle');
  return {
    inbox,
    tell,
    async leave(): Promise<void> {
      server.close();
      await rm(file);
    },
  };
}
