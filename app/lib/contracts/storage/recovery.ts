/** Why this computer can't use its data. */
export interface StorageTrouble {
  error: string;
  /** Where the account's history or its bindings lie, if they are damaged: they can be set aside, and new ones begun. */
  damagedHistory?: string;
}

export interface RecoverStorage {
  /** What is damaged stays beside what is new. */
  beginAnew?: boolean;
}
