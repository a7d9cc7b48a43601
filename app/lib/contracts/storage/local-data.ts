/** What this computer keeps for the account. */
export interface LocalData {
  path: string;
  bytes: number;
  /** The part of the activity log. */
  logBytes: number;
  formatVersion: 2;
}
