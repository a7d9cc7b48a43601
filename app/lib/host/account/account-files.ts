/*
 * Keeps the profile in service.json as a sealed envelope, and offers the backups, the migration
 * and the retained credentials of accounts along with it. A read goes from the file through a
 * version check to the opening, which races against a cancel and, on macOS, a time limit. The
 * controller of that wait is shared state, through which readingKeychain and cancelRead reach a
 * read in progress. The root is asked for anew whenever a path is built.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { Profile, ProfileView } from '../../contracts/profile.js';
import { systemTimers, type TimerHandle, type Timers } from '../../contracts/time.js';
import { atomicFile, atomicJSON } from '../files.js';
import { assertSecureStorage, openJSON, sealJSON, type SecureEnvelope, type SecureStorage } from '../secure-storage.js';
import { migrateAccountStorage } from './account-storage.js';
import { createLocalCredentials } from './local-credentials.js';

interface Dependencies {
  root: () => string;
  secureStorage: SecureStorage;
  /** Returns the account's files and signals to a first setup. */
  reset: (profile: ProfileView) => Promise<void>;
  log: Log;
  platform?: NodeJS.Platform;
  timers?: Timers;
  /** Milliseconds that the macOS keychain has for an answer. Elsewhere a quit is the only end of the wait. */
  readTimeout?: number;
}

export type AccountFiles = ReturnType<typeof createAccountFiles>;

/** The stored profile and what each account keeps beside it. */
export function createAccountFiles({
  root,
  secureStorage,
  reset,
  log,
  platform = process.platform,
  timers = systemTimers,
  readTimeout = 15_000,
}: Dependencies) {
  // Belongs to the latest read that is waiting to be opened; undefined while none is.
  let reading: AbortController | undefined;
  const file = () => join(root(), 'service.json');
  const available = () => assertSecureStorage(secureStorage, platform);

  // Rejects with the error of the file system, such as ENOENT, if nothing is stored. It doesn't
  // write the profile back itself: rewrite tells the caller to persist it.
  async function read(): Promise<{ profile: Profile; rewrite: boolean }> {
    const text = await readFile(file(), 'utf8');
    const envelope = JSON.parse(text) as SecureEnvelope | null;
    // A file that holds just null parses as well; the optional chaining makes it an unsupported
    // version instead of a TypeError.
    if (envelope?.version !== 1 && envelope?.version !== 2) throw new Failure('unsupported_data_version');
    const { value, sealAgain } = await openUnlessCancelled(envelope);
    // Comes after the opening, so an envelope that can't be opened doesn't replace an earlier
    // backup.
    if (envelope.version === 1) await atomicFile(`${file()}.v1.backup`, text);
    return { profile: value as Profile, rewrite: sealAgain || envelope.version === 1 };
  }

  async function open(envelope: SecureEnvelope, signal: AbortSignal) {
    await available();
    // The read may have been given up while availability was checked; it must not turn to the
    // keychain after that.
    signal.throwIfAborted();
    return openJSON(secureStorage, envelope);
  }

  /** The system may ask the user for a password first, or never answer. */
  async function openUnlessCancelled(envelope: SecureEnvelope) {
    const read = new AbortController();
    reading = read;
    let timer: TimerHandle | undefined;
    const givenUp = new Promise<never>((_, fail) => {
      if (platform === 'darwin') {
        timer = timers.setTimeout(() => fail(new Failure('system_keychain_unavailable')), readTimeout);
      }
      read.signal.addEventListener('abort', () => fail(read.signal.reason as Error));
    });
    try {
      // The race ends the wait, not the work: an opening already under way goes on, and its
      // outcome is dropped.
      return await Promise.race([open(envelope, read.signal), givenUp]);
    } finally {
      if (timer) timers.clearTimeout(timer);
      // A later read may have put its own controller here. Clearing that one would leave the later
      // read out of reach for cancelRead.
      if (reading === read) reading = undefined;
      // Stops an opening that hasn't passed its check yet. After a success this rejects givenUp
      // too, which goes unnoticed because the race already handles it.
      read.abort();
    }
  }

  return {
    available,
    read,
    /** The guard runs last before the file is replaced. */
    async persist(profile: ProfileView, guard?: () => void): Promise<void> {
      await available();
      const envelope = await sealJSON(secureStorage, 2, profile);
      await atomicJSON(file(), envelope, { beforePublish: guard });
    },
    /** Keeps the first copy only. */
    async backupSelf(): Promise<void> {
      const backup = `${file()}.self.backup`;
      if (!existsSync(backup)) await atomicFile(backup, await readFile(file()));
    },
    migrate: (profile: ProfileView, accountId: string) => migrateAccountStorage(root(), profile, accountId),
    reset,
    readingKeychain: () => reading !== undefined,
    // The failure given as the reason is what the waiting read rejects with. Without a wait
    // nothing happens.
    cancelRead: () => reading?.abort(new Failure('application_is_quitting')),
    retained: createLocalCredentials({ root, secureStorage, available, log }),
  };
}
