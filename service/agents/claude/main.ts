/*
 * Acts as the `claude` command: it tells its version, answers one prompt from standard input, or
 * holds a conversation line by line. The last two open a conversation in the user's home, pass it
 * each prompt along with the contents of the files it mentions, and end it when the input does.
 * What comes back is printed as JSON for the calling program to read.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { readJSON } from '../files.js';
import { shown, typed } from '../typed.js';
import { files, openConversation } from './conversation.js';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    version: { type: 'boolean' },
    resume: { type: 'string' },
    print: { type: 'boolean' },
    verbose: { type: 'boolean' },
    'output-format': { type: 'string' },
    allowedTools: { type: 'string' },
  },
});
const { resume } = values;
/**
 * Has to stand above the branches below: they wait for `converse` at the top level, so a constant
 * further down would not be set yet when it runs.
 */
const escapeKey = '\u001b';

if (values.version) console.log('2.1.3 (Claude Code)');
else if (values.print) await answerOnce();
else await converse();

/** One message without its user. */
async function answerOnce() {
  const allowed = values.allowedTools?.split(',') ?? [];
  const conversation = await openConversation({ home: homedir(), resume, background: { allowed } });
  const message = await text(process.stdin);
  // The text of the files goes along beside the message, which itself stays as it was typed.
  const turn = await conversation.say(message, mentionedIn(message));
  await conversation.end();
  const permission_denials = [...conversation.refused].map((tool_name) => ({ tool_name }));
  const result = { type: 'result', is_error: false, session_id: conversation.id, permission_denials };
  report([
    { type: 'assistant', message: turn.steps },
    { ...result, result: JSON.stringify(turn.steps) },
  ]);
}

/** What a run without its user has to say: the result, or, if the user likes it verbose, everything. */
function report(events: object[]) {
  if (values['output-format'] === 'stream-json') {
    if (!values.verbose) throw new Error('stream-json takes --verbose');
    for (const event of events) console.log(JSON.stringify(event));
  } else {
    const { verbose } = readJSON<{ verbose?: boolean }>(files(homedir()).state) ?? {};
    // The result is the last event, so a caller gets either one object or, if the user's state
    // says verbose, an array that ends with it.
    console.log(JSON.stringify(verbose ? events : events.at(-1)));
  }
}

/** Each line gets one back: a message, Escape, or Enter alone, which agrees to what it asks. */
async function converse() {
  const conversation = await openConversation({ home: homedir(), resume });
  console.log(JSON.stringify({ id: conversation.id }));
  async function answer(line: string) {
    if (line === escapeKey) return conversation.interrupt();
    return line ? conversation.say(line, mentionedIn(line)) : conversation.agree();
  }
  // The loop doesn't wait for an answer before it reads on. Otherwise Escape or Enter could not
  // reach a turn that is still running or waits for a permission.
  const answers: Promise<void>[] = [];
  for await (const line of typed(positionals)) {
    answers.push(answer(line).then((made) => console.log(shown(made ?? null))));
  }
  await Promise.all(answers);
  await conversation.end();
}

/** The files that a prompt names after an "@". Nobody is asked before they are read. */
function mentionedIn(prompt: string): string[] {
  // `see @"my notes.md" and @~/a.txt` gives `my notes.md` and `~/a.txt`. In `me@example` nothing
  // matches, since the "@" must follow a space or begin the prompt.
  const paths = [...prompt.matchAll(/(?<=^|\s)@(?:"([^"]+)"|(\S+))/g)].map(([, quoted, plain]) => quoted ?? plain!);
  const files = paths.map((path) => resolve(path.replace(/^~(?=\/)/, homedir())));
  // A path that doesn't exist is passed over and remains plain text in the prompt.
  return files.filter((file) => existsSync(file)).map((file) => readFileSync(file, 'utf8'));
}
