import { systemCode } from '../../../contracts/failure.js';
import type { ReminderPolicy, ReminderProfile } from '../../../contracts/reception/reminders.js';
import type { ReminderFiles } from '../../../host/reception/reminder-files.js';

/**
 * After a lost keyring or a revoked route this computer has another device id, and reminders another folder. What the
 * user had set up goes on there. Null when there was nothing.
 */
export async function takeOverReminders(
  files: ReminderFiles,
  folder: string,
  profile: ReminderProfile,
  guard: () => void,
): Promise<ReminderPolicy | null> {
  for (const former of await files.formerFolders(folder)) {
    const policy = await unlessUnreadable(async () => files.readPolicy(former));
    if (!policy?.targets.length) continue;
    for (const target of policy.targets.filter(({ kind }) => kind !== 'existing')) {
      // The window says so where one can't be opened any more.
      const credential = await unlessUnreadable(() => files.readCredential(former, profile, target));
      guard();
      if (credential) await files.writeCredential(folder, target, credential);
    }
    guard();
    await files.writePolicy(folder, policy);
    await files.reset(former);
    return policy;
  }
  return null;
}

/** These tell of the computer, not of the file. */
const passing = new Set(['EMFILE', 'ENFILE', 'EIO']);

async function unlessUnreadable<Result>(read: () => Promise<Result>): Promise<Result | null> {
  try {
    return await read();
  } catch (error) {
    for (let cause = error; cause instanceof Error; cause = cause.cause) {
      if (passing.has(systemCode(cause) ?? '')) throw error;
    }
    return null;
  }
}
