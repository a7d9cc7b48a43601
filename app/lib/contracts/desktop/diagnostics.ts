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

/** One line of the activity log. */
export interface LogRecord {
  /** ISO 8601 in UTC. */
  time?: string;
  level?: string;
  module?: string;
  message?: string;
  task_id?: string;
  stage?: string;
  status?: string;
  target?: string;
  error?: string;
  connection_error?: string;
  [detail: string]: unknown;
}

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
