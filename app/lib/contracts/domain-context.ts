import type { ProfileView } from './profile.js';

/** The fence of one operation on the account's local stores. */
export interface DomainContext {
  readonly owner: Pick<
    ProfileView,
    'baseURL' | 'spaceId' | 'accountId' | 'deviceId' | 'integration' | 'openClawPaused' | 'runtimes'
  >;
  readonly statePath: string;
  readonly device: string;
  /** The folder name of the device's journals. */
  readonly partition: string;
  readonly revision: number;
  /** This process is sending the account's reminders. */
  readonly senderActive: boolean;
  assertCurrent(): void;
  /** Settles the deletion of a binding with the running Bridge. */
  fence(binding: string): Promise<unknown>;
}
