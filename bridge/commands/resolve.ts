/*
 * Settles one task by hand, under the lock that `alone` takes. An option left out reaches
 * `resolveTask` as an empty string.
 */
import { parseArgs } from 'node:util';
import { resolveTask } from '../delivery/settlements.js';
import { alone } from './alone.js';

export async function command(args: string[], file: string): Promise<void> {
  const options = { task: { type: 'string' }, action: { type: 'string' } } as const;
  const { task = '', action = '' } = parseArgs({ args, options }).values;
  await alone(file, ({ ledger }) => resolveTask(ledger, task, action));
}
