import { closeSync, constants, lstatSync, openSync } from 'node:fs';
import SQLite from 'better-sqlite3';
import { Failure } from '../../../contracts/failure.js';
import type { NotificationReader, SystemNotificationRecord } from '../../../contracts/reception/signals.js';
import { epochOffset } from '../../../domain/sources/notifications/keyed-archive.js';
import { notificationRecord } from '../../../domain/sources/notifications/notifications.js';

interface Row {
  rowid: number;
  identifier: string;
  uuid: string | Buffer | null;
  time: number;
}

const pageLength = 256;

/** Compares the very times that it gives: converted back and forth, some would come again and others never. */
const next = `
  SELECT record.rowid AS rowid, app.identifier AS identifier, record.uuid AS uuid,
    record.delivered_date + ${epochOffset}.0 AS time
  FROM record JOIN app ON app.app_id = record.app_id
  WHERE (record.delivered_date + ${epochOffset}.0, record.rowid) > (:since, :rowid)
    AND (:apps IS NULL OR app.identifier IN (SELECT value FROM json_each(:apps)))
  ORDER BY time, record.rowid LIMIT ${pageLength}`;

/** The next notifications that this Mac has delivered. The system's own database is only read. */
export async function readMacNotifications(
  file: string,
  { apps, since = Date.now() / 1000, rowid = 0 }: Parameters<NotificationReader>[0] = {},
): Promise<{ records: SystemNotificationRecord[] }> {
  if (!lstatSync(file).isFile()) throw new Failure('notification_store_format');
  // The database engine wouldn't say that a permission is missing.
  closeSync(openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW));
  const db = new SQLite(file, { readonly: true, fileMustExist: true, timeout: 500 });
  try {
    db.pragma('query_only = ON');
    if (apps?.length === 0) return { records: [] };
    const wanted = apps ? JSON.stringify(apps) : null;
    const query = db.prepare<[object], Row>(next);
    for (let last: Pick<Row, 'time' | 'rowid'> = { time: since, rowid }; ;) {
      const rows = query.all({ since: last.time, rowid: last.rowid, apps: wanted });
      const records = rows.flatMap((row) => recordOf(row) ?? []);
      if (records.length > 0 || rows.length < pageLength) return { records };
      last = rows.at(-1)!;
    }
  } finally {
    db.close();
  }
}

function recordOf({ rowid, identifier, uuid, time }: Row): SystemNotificationRecord | undefined {
  const nativeId = Buffer.isBuffer(uuid) ? uuid.toString('hex') : uuid;
  const record = notificationRecord({ place: ['mac'], app: identifier, nativeId, time }, Date.now());
  return record && { ...record, rowid };
}
