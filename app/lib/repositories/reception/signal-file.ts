import { existsSync } from 'node:fs';
import type { Database } from 'better-sqlite3';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import { openDomainFile, statement, transaction } from '../storage/index.js';
import { mend, type Contents } from '../storage/mending.js';

/** The consumer that hands feedback on a bound artifact to the conversation which made it. */
export const githubConversation = 'github_conversation';

/** Both this application and the Bridge work with these tables; the Bridge completes the deliveries. */
const schema = `
CREATE TABLE IF NOT EXISTS source_connection (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS signal (
  id TEXT PRIMARY KEY,
  source_id TEXT NOT NULL REFERENCES source_connection(id),
  received_at INTEGER NOT NULL,
  payload TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS notification_collection (
  provider TEXT PRIMARY KEY,
  settings TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS browser_screenshot (
  signal_id TEXT PRIMARY KEY REFERENCES signal(id) ON DELETE CASCADE,
  attachment_id TEXT NOT NULL,
  mime TEXT NOT NULL,
  bytes BLOB NOT NULL
);
CREATE INDEX IF NOT EXISTS signal_order ON signal(received_at DESC, id DESC);
CREATE TABLE IF NOT EXISTS consumer_subscription (
  id TEXT PRIMARY KEY,
  enabled INTEGER NOT NULL CHECK (enabled IN (0, 1))
);
CREATE TABLE IF NOT EXISTS consumer_delivery (
  signal_id TEXT NOT NULL REFERENCES signal(id),
  consumer_id TEXT NOT NULL REFERENCES consumer_subscription(id),
  status TEXT NOT NULL CHECK (status IN ('pending', 'uncertain', 'sent', 'failed')),
  PRIMARY KEY (signal_id, consumer_id)
);`;

const contents: Contents = {
  prepare: (db) => void db.exec(schema),
  tables: {
    source_connection: 'TRUE',
    signal: 'json_valid(payload)',
    notification_collection: 'json_valid(settings)',
    browser_screenshot: 'TRUE',
    consumer_subscription: 'TRUE',
    consumer_delivery: 'TRUE',
  },
};

/** Before anybody works with it. */
export const mendInbox = (file: string): void => mend(file, contents);

/** In SQL: the history was not cleared since the signal came. */
export const isVisible = `json_extract(signal.payload, '$.hidden') IS NULL`;

export function withInbox<Result>(file: string, run: (db: Database) => Result): Result {
  const db = openDomainFile(file);
  try {
    db.exec(schema);
    return run(db);
  } finally {
    db.close();
  }
}

export function writeInbox<Result>(file: string, run: (db: Database) => Result): Result {
  return withInbox(file, (db) => transaction(db, () => run(db)));
}

/** Leaves a missing inbox missing. */
export function readInbox<Result>(file: string, missing: Result, run: (db: Database) => Result): Result {
  return file && existsSync(file) ? withInbox(file, run) : missing;
}

/** False when the signal is known already: it then stays as it is, hidden or not. */
export function insertSignal(db: Database, source: string, signal: SignalRecord): boolean {
  statement(db, 'INSERT INTO source_connection VALUES (?, ?) ON CONFLICT DO NOTHING').run(source, signal.provider);
  const insert = statement(db, 'INSERT INTO signal VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING');
  return insert.run(signal.id, source, signal.received_at, JSON.stringify(signal)).changes === 1;
}
