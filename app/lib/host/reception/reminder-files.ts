/*
 * Keeps the reminder policy, the sealed credentials and the notices in a folder that the caller
 * names on each call. A damaged policy is set aside and a damaged notice skipped, and both then
 * count as absent. Credentials are stricter: one that is there but can't be opened, or belongs
 * elsewhere, is a `Failure`. Each is encrypted together with its target's id and its folder, and
 * reading compares both.
 */
import { statSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type {
  ReminderCredential,
  ReminderPolicy,
  ReminderProfile,
  ReminderTarget,
} from '../../contracts/reception/reminders.js';
import { inTurns } from '../../domain/pace.js';
import { checkedPolicy, emptyPolicy, ownApp, providerOf } from '../../domain/reception/reminder-rules.js';
import { createFileMemory } from '../file-memory.js';
import { atomicJSON, logSetAside, setDamagedAside, unlessDamaged, unlessMissing } from '../files.js';
import { readNotice, readPrivateJSON, type Notice } from './notices.js';
import { createPace } from '../pace.js';

interface Dependencies {
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(sealed: Uint8Array): Promise<string>;
  log: Log;
}

const policyFile = (folder: string) => join(folder, 'policy.json');
/**
 * Without a `credentialRef`, or with an empty one, the target's own id names the file.
 */
const credentialFile = (folder: string, { credentialRef, id }: Pick<ReminderTarget, 'credentialRef' | 'id'>) =>
  join(folder, 'credentials', `${credentialRef || id}.json`);
/**
 * Leaves out `policy.json`, which lies in the same folder. The captured part is the key that
 * `readNotice` takes.
 */
const noticeName = /^([0-9a-f]{64})\.json$/;

/** The reminder folder of one account and device. The Bridge reads the policy there, and writes the notices. */
export function createReminderFiles({ encrypt, decrypt, log }: Dependencies) {
  const rememberedPolicy = createFileMemory<ReminderPolicy | null>();
  const writePolicy = (folder: string, policy: ReminderPolicy) => atomicJSON(policyFile(folder), policy);

  return {
    readPolicy(folder: string): ReminderPolicy | null {
      const file = policyFile(folder);
      return rememberedPolicy([file], '', () => {
        const policy = unlessDamaged(() => readPrivateJSON(file));
        // Null stands for damaged content, undefined for a missing file. A missing policy is
        // simply none, and nothing is set aside or logged for it.
        if (policy === null && setDamagedAside(file)) {
          logSetAside(log, file);
          return null;
        }
        return policy === undefined ? null : checkedPolicy(policy);
      });
    },
    writePolicy,
    /** Those of the account's earlier device ids on this computer, the one with the latest settings first. */
    async formerFolders(folder: string): Promise<string[]> {
      // The folders of the other device ids lie beside this one, under the same parent.
      const place = dirname(folder);
      const entries = (await unlessMissing(readdir(place, { withFileTypes: true }))) ?? [];
      const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(place, name));
      const others = folders.filter((other) => other !== folder);
      // A folder without a policy file counts as 0 and so comes after those that have one.
      const saved = (other: string) => statSync(policyFile(other), { throwIfNoEntry: false })?.mtimeMs ?? 0;
      return others.sort((one, other) => saved(other) - saved(one));
    },

    /** Null when there is none. */
    async readCredential(
      folder: string,
      profile: ReminderProfile,
      target: ReminderTarget,
    ): Promise<ReminderCredential | null> {
      // Such a target uses an app from the profile, so its secret comes from there and no
      // credential file is read.
      if (target.kind === 'existing') {
        const app = ownApp(profile, providerOf(target), target.appId);
        return app ? { secret: app.secret } : null;
      }
      const file = readPrivateJSON(credentialFile(folder, target)) as { version?: number; encrypted?: unknown } | null;
      if (file === undefined) return null;
      try {
        // Stays inside the `try`, because a file that holds just `null` throws here and should
        // give the same failure as one that can't be decrypted.
        const sealed = Buffer.from(String(file!.encrypted), 'base64');
        const { id, dir, credential } = JSON.parse(await decrypt(sealed)) as Record<string, unknown>;
        // Any mismatch falls through to the failure below, which has no cause because nothing
        // threw.
        if (file!.version === 1 && id === target.id && dir === folder) return credential as ReminderCredential;
      } catch (cause) {
        throw new Failure('notification_credentials_unavailable', { cause });
      }
      throw new Failure('notification_credentials_unavailable');
    },
    async writeCredential(folder: string, target: ReminderTarget, credential: ReminderCredential): Promise<void> {
      // Copied to another target or folder, it would send in somebody else's name.
      const sealed = await encrypt(JSON.stringify({ id: target.id, dir: folder, credential }));
      const content = { version: 1, encrypted: Buffer.from(sealed).toString('base64') };
      await atomicJSON(credentialFile(folder, target), content);
    },
    async deleteCredential(folder: string, target: ReminderTarget): Promise<void> {
      try {
        // With `force`, a file that is already gone counts as deleted. Other errors, such as a
        // refused permission, become the failure.
        await rm(credentialFile(folder, target), { force: true });
      } catch (cause) {
        throw new Failure('notification_credentials_clear_failed', { cause });
      }
    },

    async reset(folder: string): Promise<void> {
      // The policy goes first. In the other order, a failure between the steps would leave the old
      // policy in force with its credentials already gone.
      await writePolicy(folder, emptyPolicy());
      await rm(join(folder, 'credentials'), { recursive: true, force: true });
    },

    async notices(folder: string): Promise<Notice[]> {
      // A missing folder gives no names and hence no notices. Any other error in listing it is
      // reported as a failure, so it can't pass for an empty folder.
      const names = await unlessMissing(readdir(folder)).catch((cause: unknown) => {
        throw new Failure('invalid_notification_storage', { cause });
      });
      const notices: Notice[] = [];
      await inTurns(names ?? [], createPace(), (name) => {
        const [, key] = noticeName.exec(name) ?? [];
        const notice = key ? unlessDamaged(() => readNotice(folder, key)) : null;
        if (notice) notices.push(notice);
      });
      return notices;
    },
  };
}

export type ReminderFiles = ReturnType<typeof createReminderFiles>;
