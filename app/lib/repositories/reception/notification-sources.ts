import type { Database } from 'better-sqlite3';
import { Failure } from '../../contracts/failure.js';
import {
  notificationPlatforms,
  type NotificationPlatform,
  type SystemNotificationRecord,
} from '../../contracts/reception/signals.js';
import { isHex } from '../../domain/ids.js';
import { statement } from '../storage/index.js';
import { insertSignal, withInbox, writeInbox } from './signal-file.js';

/** How the notifications of one device are collected. Times are Unix seconds with a fraction. */
interface NotificationConfig {
  enabled: boolean;
  /** Settings of older versions list applications in its place. */
  allApps?: boolean;
  apps: string[];
  /** When it was last switched: what came earlier is never stored. */
  since: number;
  /** Up to where the notifications of this Mac have been read. */
  cursor: number;
  rowid: number;
  /** Tells reads that began before a switch from those that began after it. */
  revision: number;
}

const initial: NotificationConfig = { enabled: false, apps: [], since: 0, cursor: 0, rowid: 0, revision: 0 };

export function readNotificationConfig(file: string, provider: string): NotificationConfig {
  checkProvider(provider);
  return withInbox(file, (db) => read(db, provider));
}

export function configureSystemNotifications(
  file: string,
  provider: string,
  enabled: boolean,
  now = Date.now,
): NotificationConfig {
  checkProvider(provider);
  if (typeof enabled !== 'boolean') throw new Failure('invalid_notification_settings');
  return writeInbox(file, (db) => {
    const config = read(db, provider);
    if (enabled === config.enabled && (!enabled || config.allApps === true)) return config;
    const time = now() / 1000;
    const everything = enabled && { allApps: true, apps: [] };
    const revision = config.revision + 1;
    return save(db, provider, { ...config, ...everything, enabled, since: time, cursor: time, rowid: 0, revision });
  });
}

/** How many were new. A read that began before the source was switched counts for nothing. */
export function captureSystemNotifications(
  file: string,
  provider: string,
  revision: number,
  records: readonly SystemNotificationRecord[],
  now = Date.now,
): number {
  checkProvider(provider);
  return writeInbox(file, (db) => {
    const config = read(db, provider);
    if (!config.enabled || config.revision !== revision) return 0;
    const received_at = Math.floor(now() / 1000);
    const added = records.filter(
      ({ id, app, time }) =>
        (config.allApps || config.apps.includes(app)) &&
        /^[\w.-]{1,255}$/.test(app) &&
        isHex(id, 64) &&
        Number.isFinite(time) &&
        time >= config.since &&
        insertSignal(db, provider, {
          id: id.slice(0, 32),
          provider,
          intake: 'inbox',
          topic: 'notification',
          event: 'device.notification',
          object_kind: 'application',
          title: app,
          received_at,
          occurred_at: Math.floor(time),
        }),
    );
    const last = provider === 'mac-notifications' && records.at(-1);
    if (last) save(db, provider, { ...config, cursor: last.time, rowid: last.rowid ?? 0 });
    return added.length;
  });
}

function checkProvider(provider: string): asserts provider is NotificationPlatform {
  const known = (notificationPlatforms as readonly string[]).includes(provider);
  if (!known) throw new Failure('invalid_notification_source');
}

function read(db: Database, provider: string): NotificationConfig {
  const row = statement(db, 'SELECT settings FROM notification_collection WHERE provider = ?').get(provider);
  return row ? (JSON.parse(row.settings as string) as NotificationConfig) : { ...initial, apps: [] };
}

function save(db: Database, provider: string, config: NotificationConfig): NotificationConfig {
  const upsert =
    'INSERT INTO notification_collection VALUES (?, ?) ON CONFLICT DO UPDATE SET settings = excluded.settings';
  statement(db, upsert).run(provider, JSON.stringify(config));
  return config;
}
