import { existsSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { change } from '../files.js';
import { commandsOf, Refusal, type Command } from './commands.js';
import { files, ownHost, type Host } from './state.js';

/** What a test lets happen to the next commands that begin with `command`. */
export interface Fault {
  command: string;
  /** Milliseconds that it waits before its work. */
  before?: number;
  /** Doesn't do its work. */
  idle?: boolean;
  /** Milliseconds that it waits after its work. */
  after?: number;
  /** Printed in place of its own output. */
  output?: string;
  error?: string;
  exit?: number;
  /** How often: once if nothing is said. */
  times?: number;
}

/** Gives the exit status. */
export async function runCommand(state: string, args: string[]): Promise<number> {
  const fault = await nextFault(state, args);
  await wait(state, fault.before);
  const result = fault.idle ? { output: '', error: '', exit: 0 } : await perform(state, ownHost(), args);
  await wait(state, fault.after);
  const { output, error, exit } = { ...result, ...fault };
  if (output) process.stdout.write(`${output}\n`);
  if (error) process.stderr.write(`${error}\n`);
  return exit;
}

async function perform(state: string, host: Host, args: string[]) {
  try {
    return { output: await outputOf(state, host, args), error: '', exit: 0 };
  } catch (error) {
    const { output, stream } = error instanceof Refusal ? error : new Refusal((error as Error).message);
    return stream === 'stdout' ? { output, error: '', exit: 1 } : { output: '', error: output, exit: 1 };
  }
}

async function outputOf(state: string, host: Host, args: string[]): Promise<string> {
  if (args[0] === '--version') return `OpenClaw ${host.version}`;
  const commands = commandsOf(state, host);
  const name = Object.keys(commands).find((known) => known === args.slice(0, known.split(' ').length).join(' '));
  if (args.includes('--help') || !args.length)
    return name ? helpOf(name, commands[name]!) : overview(commands, args[0]);
  if (!name) throw new Refusal(`error: unknown command '${args.join(' ')}'`);
  const { options = {}, run } = commands[name]!;
  const given = args.slice(name.split(' ').length);
  const { values, positionals } = parseArgs({ args: given, options, allowPositionals: true });
  return run(positionals, values);
}

const column = (text: string) => `  ${text.padEnd(34)}`;

const helpOf = (name: string, { usage = '', summary, options = {} }: Command) =>
  [
    `Usage: openclaw ${name} ${usage} [options]`,
    `\n${summary}\n\nOptions:`,
    ...Object.entries(options).map(([option, { type, summary: about }]) => {
      return column(`--${option}${type === 'string' ? ' <value>' : ''}`) + about;
    }),
    `${column('-h, --help')}Show this help`,
  ].join('\n');

function overview(commands: Record<string, Command>, group = '') {
  const inside = group && !group.startsWith('-') ? `${group} ` : '';
  const known = Object.entries(commands).filter(([name]) => name.startsWith(inside));
  const lines = known.map(([name, { usage = '', summary }]) => {
    return column(`${name.slice(inside.length)} ${usage}`) + summary;
  });
  return [`Usage: openclaw ${inside}<command>`, '\nCommands:', ...lines].join('\n');
}

async function nextFault(state: string, args: string[]): Promise<Partial<Fault>> {
  const file = files(state).faults;
  if (!existsSync(file)) return {};
  const words = args.join(' ');
  const isHelp = (text: string) => text.endsWith('--help');
  let found: Fault | undefined;
  await change<Fault[]>(file, (faults = []) => {
    found = faults.find(({ command }) => words.startsWith(command) && isHelp(words) === isHelp(command));
    const rest = faults.map((fault) => (fault === found ? { ...fault, times: (fault.times ?? 1) - 1 } : fault));
    return rest.filter(({ times = 1 }) => times > 0);
  });
  return found ?? {};
}

/** Ends with the state folder, so that a command that hangs for a test doesn't outlive it. */
async function wait(state: string, duration = 0): Promise<void> {
  for (const end = Date.now() + duration; Date.now() < end;) {
    await pause(Math.min(100, end - Date.now()));
    if (!existsSync(state)) process.exit(1);
  }
}
