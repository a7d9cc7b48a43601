import type { Database } from 'better-sqlite3';

export interface Progress {
  phase: string;
  domain?: string;
  /** How much of the file is done, from 0 to 1. */
  share?: number;
}

export interface GateOptions {
  /** Recorded with every migration; the application's own version when absent. */
  applicationVersion?: string;
  /** Reads and checks every record and reference. */
  verify?: boolean;
  onProgress?: (progress: Progress) => void;
}

export interface GateContext {
  readonly statePath: string;
  /** The coordination file; it is closed with the gate. */
  readonly control: Database;
  readonly namespace_id: string;
}
