import { codeOf } from '../../app/lib/contracts/failure.js';
import type { ReminderCredential, ReminderPolicy } from '../../app/lib/contracts/reception/reminders.js';
import { atomicJSON, setDamagedAside, unlessDamaged } from '../../app/lib/host/files.js';
import { readNotice } from '../../app/lib/host/reception/notices.js';
import { dueNotices, markDone } from './due.js';
import { readPolicy, type ReminderNotice } from './notice.js';
import { reminder, send } from './sender.js';

interface Dependencies {
  folder: string;
  credentials: Readonly<Record<string, ReminderCredential | undefined>>;
  /** Asked between two messages. */
  stopped(): boolean;
  origin?: string;
}

type Delivery = ReminderNotice['deliveries'][number];

/** Messages that surely haven't left: their time comes again. */
const passing = new Set(['network_unavailable', 'rate_limited']);

/**
 * Sends what is due. Each message is marked before it leaves, so that a crash leaves it in doubt, never sent twice.
 * Gives the names of damaged files that it set aside.
 */
export async function pump({ folder, credentials, stopped, origin }: Dependencies): Promise<{ damaged: string[] }> {
  const policy = readPolicy(folder);
  const damaged: string[] = [];
  for (const key of await dueNotices(folder)) {
    const notice = unlessDamaged(() => readNotice(folder, key)) as ReminderNotice | null;
    if (!notice && setDamagedAside(`${folder}/${key}.json`)) damaged.push(`${key}.json`);
    if (notice && !(await deliver(notice))) break;
    await markDone(folder, key);
  }
  return { damaged };

  /** False when the rest has to wait. */
  async function deliver(notice: ReminderNotice): Promise<boolean> {
    const write = async (delivery: Delivery, status: string, error = '') => {
      Object.assign(delivery, { status, error, updated: Math.floor(Date.now() / 1000) });
      await atomicJSON(`${folder}/${notice.key}.json`, notice);
    };
    for (const delivery of notice.deliveries) {
      // Its sender ended in the middle.
      if (delivery.status === 'running') await write(delivery, 'uncertain');
      if (delivery.status !== 'pending') continue;
      if (stopped()) return false;
      await write(delivery, 'running');
      const error = await attempt(notice, delivery, policy);
      if (passing.has(error)) {
        await write(delivery, 'pending', error);
        return false;
      }
      await write(delivery, error ? (error.endsWith('_outcome_unknown') ? 'uncertain' : 'failed') : 'sent', error);
    }
    return true;
  }

  /** Gives the code of what went wrong. */
  async function attempt(
    notice: ReminderNotice,
    { target: { id } }: Delivery,
    policy: ReminderPolicy,
  ): Promise<string> {
    const target = policy.targets.find((one) => one.id === id);
    if (!target) return 'notification_target_removed';
    const reference = `${notice.key.slice(0, 24)}-${id.slice(0, 24)}`;
    return send(target, credentials[id], reminder(notice, target, policy), reference, origin).then(() => '', codeOf);
  }
}
