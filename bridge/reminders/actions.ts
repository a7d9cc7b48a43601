import { Failure } from '../../app/lib/contracts/failure.js';
import type { ReminderCredential, ReminderTarget } from '../../app/lib/contracts/reception/reminders.js';
import { providerOf } from '../../app/lib/domain/reception/reminder-rules.js';
import { readApplicationMetadata } from '../../app/lib/host/application-files.js';
import { atomicJSON } from '../../app/lib/host/files.js';
import { readNotice } from '../../app/lib/host/reception/notices.js';
import { applicationFolder } from '../place.js';
import { markDue } from './due.js';
import { createPlatform } from './platform.js';
import { pump } from './pump.js';
import { send, testMessage } from './sender.js';

interface Input {
  dir: string;
  target: ReminderTarget;
  /** By target id. */
  credentials: Record<string, ReminderCredential>;
  mobile: string;
  email: string;
  cursor: string;
  event: string;
  outcome: 'retry' | 'ack' | 'fail';
}

/** Tests put a platform of their own in the place of the real one. */
const packaged = readApplicationMetadata(applicationFolder).tavirnDistribution !== undefined;
export const origin = (packaged ? undefined : process.env.REMINDER_PLATFORM) || undefined;

async function signedIn({ target, credentials }: Input) {
  const credential = credentials[target.id];
  if (!credential || !('secret' in credential)) throw new Failure('notification_credentials_missing');
  const platform = createPlatform({ provider: providerOf(target), origin });
  return { platform, token: await platform.login(target.appId ?? '', credential.secret) };
}

/** The user knows better what became of a message, or wants it sent again. */
async function resolve({ dir, event, target, outcome }: Input): Promise<void> {
  const notice = readNotice(dir, event);
  const delivery = notice?.deliveries.find((one) => one.target.id === target.id);
  if (!notice || !delivery) throw new Failure('invalid_notification_delivery');
  const results = { retry: 'pending', ack: 'sent', fail: 'failed' };
  const error = outcome === 'fail' ? 'notification_confirmed_not_sent' : '';
  Object.assign(delivery, { status: results[outcome], error, updated: Math.floor(Date.now() / 1000) });
  await atomicJSON(`${dir}/${event}.json`, notice);
  if (outcome === 'retry') await markDue(dir, event);
}

export const actions: Record<string, (input: any) => Promise<unknown>> = {
  async verify(input: Input) {
    const { platform, token } = await signedIn(input);
    await platform.checkBot(token);
  },
  async lookup(input: Input) {
    const { platform, token } = await signedIn(input);
    return { id: await platform.findPerson(token, input) };
  },
  async groups(input: Input) {
    const { platform, token } = await signedIn(input);
    return platform.groups(token, input.cursor);
  },
  async test({ target, credentials }: Input) {
    await send(target, credentials[target.id], testMessage(target), `test-${Date.now()}`, origin);
  },
  resolve,
  pump({ dir, credentials }: Input) {
    let closed = false;
    const started = performance.now();
    // Our standard input ends when the desktop wants us to; after 30 s it ends us.
    process.stdin.once('end', () => (closed = true)).resume();
    const stopped = () => closed || performance.now() - started > 15_000;
    return pump({ folder: dir, credentials, stopped, origin }).finally(() => process.stdin.destroy());
  },
};
