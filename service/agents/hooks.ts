import { spawn } from 'node:child_process';
import { once } from 'node:events';

/** As agents keep them in their settings: for each event groups of commands. */
export type HookSettings = Record<string, { matcher?: string; hooks?: { command: string }[] }[]>;

export interface HookEvent {
  hook_event_name: string;
  session_id: string;
  tool_name?: string;
  [fact: string]: unknown;
}

/** Runs every command for an event. Gives what they add to the conversation. */
export async function runHooks(settings: HookSettings, event: HookEvent, env: NodeJS.ProcessEnv): Promise<string[]> {
  const { hook_event_name: name, tool_name = '' } = event;
  const groups = (settings[name] ?? []).filter(({ matcher = '' }) => new RegExp(matcher).test(tool_name));
  const results = await Promise.all(groups.flatMap(({ hooks = [] }) => hooks.map((hook) => runHook(hook, event, env))));
  const refused = results.find(({ code }) => code === 2);
  if (refused && name === 'PreToolUse') throw new Error(refused.errors.trim());
  return results.map(({ output }) => additionIn(output)).filter((addition) => addition !== '');
}

/** Real agents end a hook that takes too long. Here that would only say how busy the computer is. */
async function runHook({ command }: { command: string }, event: HookEvent, env: NodeJS.ProcessEnv) {
  const child = spawn('/bin/sh', ['-c', command], { env });
  const heard = { output: '', errors: '' };
  child.stdout.setEncoding('utf8').on('data', (text: string) => (heard.output += text));
  child.stderr.setEncoding('utf8').on('data', (text: string) => (heard.errors += text));
  // It needn't read its event.
  child.stdin.on('error', () => {}).end(JSON.stringify(event));
  const [code] = (await once(child, 'close')) as [number | null];
  return { code, ...heard };
}

function additionIn(output: string): string {
  if (!output.startsWith('{')) return '';
  return JSON.parse(output).hookSpecificOutput?.additionalContext ?? '';
}
