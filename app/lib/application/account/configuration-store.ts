import { Failure } from '../../contracts/failure.js';
import type { ProfilePatch, ProfileView } from '../../contracts/profile.js';
import { createSerialQueue } from '../../domain/serial-queue.js';

interface Dependencies {
  read: () => ProfileView;
  /** Stores the record and makes it the current one, unless the guard fails just before. */
  persist: (value: ProfileView, guard?: () => void) => Promise<void>;
  checkWritable: () => void;
}

/** Applies patches one after another, each to the newest record. */
export function createConfigurationStore({ read, persist, checkWritable }: Dependencies) {
  const queue = createSerialQueue();
  return {
    update: (change: ProfilePatch, guard?: () => void): Promise<void> =>
      queue.add(async () => {
        checkWritable();
        guard?.();
        const value: unknown = change(read());
        if (value instanceof Promise) value.catch(() => {});
        if (typeof value !== 'object' || value === null || value instanceof Promise) {
          throw new Failure('invalid_configuration_update');
        }
        await persist(value as ProfileView, guard);
      }),
    drain: () => queue.idle(),
  };
}
