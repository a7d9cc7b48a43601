/** Why this computer can't use its data. */
export interface StorageTrouble {
  error: string;
  /** The folder of the account's history, if that is damaged: it can be set aside, and a new one begun. */
  damagedHistory?: string;
}

export interface RecoverStorage {
  /** What is damaged of the history stays beside the new one. */
  beginAnew?: boolean;
}
