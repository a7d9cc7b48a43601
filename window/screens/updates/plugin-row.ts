/** What the user has just seen happen to a plugin: a check, an error or the version that was installed. */
export type Result =
  { state: 'checking' | 'checked' } | { state: 'failed'; error: string } | { state: 'installed'; version: string };

/** A plugin that Tavirn put into an agent, and what can be done about it now. */
export interface PluginRow {
  /** Of the installation, or "openclaw". */
  id: string;
  result?: Result;
  /** Stands in the dialog. */
  shown: boolean;
  /** Reason enough to call the user. */
  calls: boolean;
  updatable: boolean;
  /** Whether there is news can be asked again. */
  checkable: boolean;
  check(isCurrent: () => boolean): Promise<void>;
  /** Gives what the status can't tell yet. */
  update(isCurrent: () => boolean): Promise<Result | undefined>;
}

export interface Progress {
  results: ReadonlyMap<string, Result>;
  /** The run is at this plugin. */
  isUpdating(id: string): boolean;
}
