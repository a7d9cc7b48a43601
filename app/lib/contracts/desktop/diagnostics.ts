export interface LogQuery {
  /** From 0. */
  page?: number;
  level?: string;
  module?: string;
  task?: string;
  exactTask?: boolean;
  /** Dates; the whole day `to` is included, in UTC. */
  from?: string;
  to?: string;
}

/** One line of the activity log. Whoever reads it trusts none of its members. */
export type LogRecord = Record<string, unknown>;

export interface LogPage {
  /** Newest first. */
  items: LogRecord[];
  /** Of all pages. */
  total: number;
  pageBytes: number;
  bytes: number;
  /** Names this very page for an export. */
  pageToken: string;
}

export type LogExport = { ok: true; bytes: number } | { canceled: true };
