import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import {
  checkCollaborationSignals,
  checkGithubSignals,
  isAttachmentID,
  isSignalID,
} from '../../domain/reception/signal-rules.js';
import { statement, transaction } from '../storage/index.js';
import { githubConversation, insertSignal, isVisible, readInbox, withInbox, writeInbox } from './signal-file.js';

/**
 * What came for this device, each piece stored once and never deleted: clearing the history only hides it,
 * so that the same id offered again stays known.
 */
export function signalDatabaseFile(folder: string, partition: string): string {
  return join(folder, 'data', `signals-${partition}.sqlite`);
}

/** How many signals were new. Those whose artifact is bound also get a delivery, which the Bridge works off. */
export function captureGithubSignals(
  file: string,
  items: unknown,
  localBinding: (item: SignalRecord) => string = () => '',
): number {
  const signals = checkGithubSignals(items);
  return writeInbox(file, (db) => {
    statement(db, 'INSERT INTO source_connection VALUES (?, ?) ON CONFLICT DO NOTHING').run('github', 'github');
    const enable = 'INSERT INTO consumer_subscription VALUES (?, 1) ON CONFLICT DO UPDATE SET enabled = 1';
    statement(db, enable).run(githubConversation);
    let added = 0;
    for (const item of signals) {
      const addressed = (item.topic === 'comment' || item.topic === 'pull_request') && item.github_message;
      const binding = addressed && item.object ? localBinding(item) : '';
      if (!insertSignal(db, 'github', binding ? { ...item, local_binding_id: binding } : item)) continue;
      added++;
      if (!binding) continue;
      statement(db, `INSERT INTO consumer_delivery VALUES (?, ?, 'pending')`).run(item.id, githubConversation);
    }
    return added;
  });
}

/** How many signals were new. Screenshots of browser marks are data URLs by signal id. */
export function captureCollaborationSignals(
  file: string,
  items: unknown,
  screenshots: ReadonlyMap<string, string> = new Map(),
): number {
  const signals = checkCollaborationSignals(items);
  return writeInbox(file, (db) => {
    const added = signals.filter((item) => insertSignal(db, sourceOf(item), item)).length;
    for (const { id, provider, attachment_id } of signals) {
      const screenshot = provider === 'browser' && attachment_id ? screenshots.get(id) : undefined;
      if (screenshot !== undefined) saveScreenshot(db, id, attachment_id as string, screenshot);
    }
    return added;
  });
}

const singleSources = new Set(['browser', 'google', 'websub', 'gmail', 'share']);
const sourceOf = ({ provider, instance }: SignalRecord) =>
  singleSources.has(provider) ? provider : `${provider}:${instance}`;

const picture = /^data:(image\/(?:png|jpeg|webp|gif));base64,([A-Za-z0-9+/]+=*)$/;
const largestPicture = 1024 * 1024;

function saveScreenshot(db: Database, signal: string, attachment: string, dataURL: string) {
  const [, mime, text = ''] = picture.exec(dataURL) ?? [];
  const bytes = Buffer.from(text, 'base64');
  if (!mime || bytes.length === 0 || bytes.length > largestPicture) throw new Failure('image_unavailable');
  const insert = `INSERT INTO browser_screenshot SELECT id, ?, ?, ? FROM signal
    WHERE id = ? AND source_id = 'browser' AND json_extract(payload, '$.attachment_id') = ? AND ${isVisible}
    ON CONFLICT DO NOTHING`;
  statement(db, insert).run(attachment, mime, bytes, signal, attachment);
}

/** Adds what another inbox of this computer holds. Its deliveries stay behind: they were meant for another identity. */
export function takeOverSignals(file: string, former: string): void {
  if (!existsSync(former)) return;
  withInbox(former, () => undefined);
  withInbox(file, (db) => {
    statement(db, 'ATTACH ? AS former').run(former);
    transaction(db, () => {
      for (const table of ['source_connection', 'signal', 'browser_screenshot', 'notification_collection']) {
        statement(db, `INSERT INTO ${table} SELECT * FROM former.${table} WHERE TRUE ON CONFLICT DO NOTHING`).run();
      }
    });
  });
}

/** The visible signal with this id, or null. */
export function readSignalEvent(file: string, id: string): SignalRecord | null {
  if (!isSignalID(id)) return null;
  return readInbox(file, null, (db) => {
    const row = statement(db, `SELECT payload FROM signal WHERE id = ? AND ${isVisible}`).get(id);
    return row ? (JSON.parse(row.payload as string) as SignalRecord) : null;
  });
}

/** A data URL, or the empty text. */
export function readBrowserMarkScreenshot(file: string, signal: string, attachment: string): string {
  if (!isSignalID(signal) || !isAttachmentID(attachment)) return '';
  return readInbox(file, '', (db) => {
    const saved = `SELECT mime, bytes FROM browser_screenshot JOIN signal ON signal.id = signal_id
      WHERE signal_id = ? AND attachment_id = ? AND ${isVisible}`;
    const row = statement<string[], { mime: string; bytes: Buffer }>(db, saved).get(signal, attachment);
    return row ? `data:${row.mime};base64,${row.bytes.toString('base64')}` : '';
  });
}

/** Hides every signal. What still waits for its delivery can keep the content that the delivery needs. */
export function clearSignalHistory(file: string, { preservePending = false } = {}): void {
  if (!existsSync(file)) return;
  writeInbox(file, (db) => {
    db.exec('DELETE FROM browser_screenshot');
    const waiting = `id IN (SELECT signal_id FROM consumer_delivery WHERE status IN ('pending', 'uncertain'))`;
    if (preservePending) {
      db.exec(`UPDATE signal SET payload = CASE WHEN ${waiting}
        THEN json_set(payload, '$.hidden', json('true')) ELSE '{"hidden":true}' END`);
    } else {
      db.exec(`UPDATE signal SET payload = '{"hidden":true}';
        DELETE FROM consumer_delivery;
        UPDATE consumer_subscription SET enabled = 0;`);
    }
  });
}
