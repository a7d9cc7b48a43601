import { Failure } from '../../app/lib/contracts/failure.js';
import { prepareNetwork } from '../../app/lib/infrastructure/network.js';

/**
 * Reminders, without the account's key: all that a command needs is in its input. The desktop starts the pump every few
 * seconds, so whatever isn't needed isn't read.
 */
export async function command([action = '']: string[]): Promise<void> {
  const input = JSON.parse(process.env.TAVIRN_NOTIFICATION_INPUT ?? 'null') as Record<string, any> | null;
  if (!input) throw new Failure('invalid_notification_input');
  if (action === 'pump') {
    const { hasDueNotices } = await import('../reminders/due.js');
    if (!(await hasDueNotices(input.dir as string))) return answer({});
  }
  await prepareNetwork();
  const { actions } = await import('../reminders/actions.js');
  if (!Object.hasOwn(actions, action)) throw new Failure('invalid_notification_action');
  answer((await actions[action]!(input)) ?? {});
}

const answer = (value: unknown) => void process.stdout.write(`${JSON.stringify(value)}\n`);
