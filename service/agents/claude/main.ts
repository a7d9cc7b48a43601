import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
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
  const turn = await conversation.say(await text(process.stdin));
  await conversation.end();
  const permission_denials = [...conversation.refused].map((tool_name) => ({ tool_name }));
  const result = { type: 'result', is_error: false, session_id: conversation.id, permission_denials };
  console.log(JSON.stringify({ ...result, result: JSON.stringify(turn.steps) }));
}

/** A message a line, until there are no more. */
async function converse() {
  const conversation = await openConversation({ home: homedir(), resume });
  console.log(JSON.stringify({ id: conversation.id }));
  for await (const line of createInterface({ input: process.stdin })) {
    console.log(JSON.stringify(await conversation.say(line)));
  }
  await conversation.end();
}
