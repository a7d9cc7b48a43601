import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { createSerialQueue } from '../../../app/lib/domain/serial-queue.js';
import { openConversation } from './conversation.js';

const { values } = parseArgs({
  options: {
    version: { type: 'boolean' },
    resume: { type: 'string' },
    print: { type: 'boolean' },
    'output-format': { type: 'string' },
    allowedTools: { type: 'string' },
  },
});
const { resume } = values;

if (values.version) console.log('2.1.3 (Claude Code)');
else if (values.print) await answerOnce();
else await converse();

/** One message without its user. */
async function answerOnce() {
  const allowed = values.allowedTools?.split(',') ?? [];
  const conversation = await openConversation({ home: homedir(), resume, background: { allowed } });
  const message = await text(process.stdin);
  const turn = await conversation.say(message, mentionedIn(message));
  await conversation.end();
  const permission_denials = [...conversation.refused].map((tool_name) => ({ tool_name }));
  const result = { type: 'result', is_error: false, session_id: conversation.id, permission_denials };
  console.log(JSON.stringify({ ...result, result: JSON.stringify(turn.steps) }));
}

/** A message a line, until there are no more. In the desktop application, others may send some as well. */
async function converse() {
  const turns = createSerialQueue();
  const inbox = process.env.CLAUDE_CODE_MESSAGING_SOCKET;
  const conversation = await openConversation({ home: homedir(), resume });
  const server = createServer((socket) => {
    createInterface({ input: socket.on('error', () => {}) }).on('line', (line) => {
      const { session, text: message } = JSON.parse(line) as { session: string; text: string };
      const accepted = session === conversation.id;
      if (accepted) void turns.add(() => conversation.say(message));
      socket.end(`${JSON.stringify({ accepted })}\n`);
    });
  });
  if (inbox) await new Promise<void>((listening) => server.listen(inbox, listening));
  console.log(JSON.stringify({ id: conversation.id }));
  for await (const line of createInterface({ input: process.stdin })) {
    console.log(JSON.stringify(await turns.add(() => conversation.say(line, mentionedIn(line)))));
  }
  server.close();
  await conversation.end();
}

/** The files that a prompt names after an "@". Nobody is asked before they are read. */
function mentionedIn(prompt: string): string[] {
  const paths = [...prompt.matchAll(/(?<=^|\s)@(?:"([^"]+)"|(\S+))/g)].map(([, quoted, plain]) => quoted ?? plain!);
  const files = paths.map((path) => resolve(path.replace(/^~(?=\/)/, homedir())));
  return files.filter((file) => existsSync(file)).map((file) => readFileSync(file, 'utf8'));
}
