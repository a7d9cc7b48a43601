import { execFile } from 'node:child_process';
import { constants } from 'node:fs';
import { lstat, open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { NotificationReader, SystemNotificationRecord } from '../../../contracts/reception/signals.js';
import { decodeArchive } from '../../../domain/sources/notifications/keyed-archive.js';
import { notificationRecord } from '../../../domain/sources/notifications/notifications.js';
import { parsePropertyList } from '../../../domain/sources/notifications/property-list.js';
import { unlessMissing } from '../../files.js';

/** What an archive says of a notification, unchecked. Texts of people aren't among it. */
interface Row {
  app: unknown;
  nativeId: unknown;
  /** Unix seconds. */
  time: number;
}

const name = 'DeliveredNotifications.plist';
const limits = { members: 64, archive: 2 * 1024 * 1024, output: 8 * 1024 * 1024, time: 2500, rows: 2000, cached: 64 };

/** By path, the one read first in front. */
const parsed = new Map<string, { version: string; rows: Row[] }>();

/** The notifications that an iPhone mirrors to this Mac. */
export async function readPhoneNotifications(
  directory: string,
  { apps, since = Date.now() / 1000 }: Parameters<NotificationReader>[0] = {},
  /** Turns any property list on its standard input into XML. */
  converter = '/usr/bin/plutil',
): Promise<{ records: SystemNotificationRecord[] }> {
  if (!(await lstat(directory)).isDirectory()) throw new Failure('notification_store_format');
  const records: SystemNotificationRecord[] = [];
  for (const member of await members(directory)) {
    const place = ['iphone', [...member, name].join('/')];
    for (const row of await readArchive(join(directory, ...member, name), converter)) {
      const record = notificationRecord({ place, ...row }, Date.now());
      if (record && record.time >= since && (apps?.includes(record.app) ?? true)) records.push(record);
    }
  }
  return { records };
}

async function members(directory: string): Promise<[group: string, member: string][]> {
  const found: [string, string][] = [];
  for (const group of await folders(directory)) {
    for (const member of await folders(join(directory, group))) found.push([group, member]);
    if (found.length > limits.members) throw new Failure('notification_store_limit');
  }
  return found;
}

const folders = async (path: string) =>
  (await readdir(path, { withFileTypes: true })).filter((entry) => entry.isDirectory()).map((entry) => entry.name);

async function readArchive(path: string, converter: string): Promise<Row[]> {
  const file = await unlessMissing(open(path, constants.O_RDONLY | constants.O_NOFOLLOW));
  if (!file) return [];
  try {
    const info = await file.stat();
    if (!info.isFile() || info.size > limits.archive) throw new Failure('notification_store_limit');
    const version = JSON.stringify([info.ino, info.mtimeMs, info.ctimeMs, info.size]);
    const known = parsed.get(path);
    if (known?.version === version) return known.rows;

    const content = Buffer.alloc(info.size + 1);
    const { bytesRead } = await file.read(content, 0, content.length, 0);
    if (bytesRead !== info.size || bytesRead === 0) throw new Failure('notification_store_format');
    const rows = rowsOf(decodeArchive(parsePropertyList(await convert(converter, content.subarray(0, bytesRead)))));
    parsed.set(path, { version, rows });
    if (parsed.size > limits.cached) parsed.delete(parsed.keys().next().value!);
    return rows;
  } finally {
    await file.close();
  }
}

const convert = (converter: string, content: Buffer) =>
  new Promise<string>((done, failed) => {
    const options = { timeout: limits.time, maxBuffer: limits.output, killSignal: 'SIGKILL', env: {} } as const;
    const child = execFile(converter, ['-convert', 'xml1', '-o', '-', '-'], options, (error, output) => {
      if (error) failed(new Failure('notification_store_format', { cause: error }));
      else done(output);
    });
    // It may end without reading everything, or not begin; the call above tells.
    child.stdin?.on('error', () => {}).end(content);
  });

function rowsOf(archive: unknown): Row[] {
  if (archive === null) return [];
  if (!Array.isArray(archive)) throw new Failure('notification_store_format');
  if (archive.length > limits.rows) throw new Failure('notification_store_limit');
  return archive.map((row) => {
    const details = row?.EventBehavior?.eventDetails;
    const date: unknown = row?.AppNotificationCreationDate;
    return {
      app: details?.bundleIdentifier,
      nativeId: row?.AppNotificationIdentifier ?? details?.identifier,
      time: (date instanceof Date ? date.getTime() : typeof date === 'string' ? Date.parse(date) : NaN) / 1000,
    };
  });
}
