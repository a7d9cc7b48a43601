import { codeOf, Failure } from '../../lib/contracts/failure.js';

/** What the runtime reports. Every member may be anything. */
export type HookEvent = Record<string, unknown>;

export const ownTool = /^mcp__tavirn__tavirn_(origin|reply)$/;

const longestInput = 1_048_576;
/** The reason behind it is for the model. */
const ownCode = /^(?:claude_desktop|codex|runtime)_[a-z_]+(?:: [\w ,]+)?$/;

/**
 * Handles the event on standard input. A failure stops nothing but a call of our own tools, which nobody could answer
 * without it.
 */
export async function runHook(handle: (event: HookEvent) => Promise<object | undefined>): Promise<void> {
  let event: HookEvent | undefined;
  try {
    event = JSON.parse(await readInput()) as HookEvent;
    const answer = await handle(event);
    if (answer) process.stdout.write(JSON.stringify(answer));
  } catch (error) {
    const code = codeOf(error);
    process.stderr.write(`${ownCode.test(code) ? code : 'tavirn_runtime_hook_unavailable'}\n`);
    const ownCall = event?.hook_event_name === 'PreToolUse' && ownTool.test(String(event.tool_name));
    if (ownCall) process.exitCode = 2;
  }
}

async function readInput(): Promise<string> {
  let text = '';
  for await (const part of process.stdin.setEncoding('utf8') as AsyncIterable<string>) {
    text += part;
    if (text.length > longestInput) throw new Failure('runtime_hook_input_limit');
  }
  return text;
}
