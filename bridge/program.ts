import { codeOf, isCode } from '../app/lib/contracts/failure.js';

interface Command {
  /** Works for the account whose bridge.json comes first: -config <file>. */
  configured?: boolean;
  load(): Promise<{ command: (args: string[], file: string) => Promise<void> | void }>;
}

/** Each is read only when it is asked for. */
const commands = new Map<string, Command>([
  ['version', { load: () => import('./commands/version.js') }],
  ['run', { configured: true, load: () => import('./commands/run.js') }],
  ['check-session', { configured: true, load: () => import('./commands/check-session.js') }],
  ['register', { configured: true, load: () => import('./commands/register.js') }],
  ['resolve', { configured: true, load: () => import('./commands/resolve.js') }],
  ['delete-relationship', { configured: true, load: () => import('./commands/delete-relationship.js') }],
  ['notifications', { load: () => import('./commands/notifications.js') }],
  ['feishu', { load: () => import('./commands/feishu.js') }],
]);

/** The process ends with what this leaves in its exit code. */
export async function perform(args: string[]): Promise<void> {
  const configured = args[0] === '-config';
  const file = configured ? (args[1] ?? '') : '';
  const [name = '', ...rest] = configured ? args.slice(2) : args;
  const known = commands.get(name);
  try {
    if (!known || Boolean(known.configured) !== configured) return fail('invalid_bridge_arguments');
    const { command } = await known.load();
    await command(rest, file);
  } catch (error) {
    fail(codeOf(error));
  }
}

/** One code and nothing else: the desktop shows it, and details could hold secrets. */
function fail(code: string): void {
  process.stderr.write(`${isCode(code) ? code : 'bridge_operation_failed'}\n`);
  // Whatever else may still be going on.
  process.exit(1);
}
