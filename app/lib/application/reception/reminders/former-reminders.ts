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
    const policy = readable(() => files.readPolicy(former));
    if (!policy?.targets.length) continue;
    for (const target of policy.targets.filter(({ kind }) => kind !== 'existing')) {
      // The window says so where one can't be opened any more.
      const credential = await files.readCredential(former, profile, target).catch(() => null);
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

function readable(read: () => ReminderPolicy | null): ReminderPolicy | null {
  try {
    return read();
  } catch {
    return null;
  }
}
