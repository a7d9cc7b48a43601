/*
 * Runs the inbox against a SQLite file on disk. Signals go in through the capture functions and
 * come out either through the readers, which leave out hidden ones, or straight from the tables,
 * where hidden ones still show; this double view tells hiding from deleting. The groups for
 * clearing and paging capture their signals first, since a missing file simply reads as empty.
 */
import { existsSync, statSync } from 'node:fs';
import { beforeEach, describe, expect, test } from 'vitest';
import { githubComment, hex, mail, mark, pixel, share, workspaceComment } from '../../../../test/support/signals.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import {
  captureSystemNotifications,
  configureSystemNotifications,
  readNotificationConfig,
} from './notification-sources.js';
import { withInbox } from './signal-file.js';
import {
  captureCollaborationSignals,
  captureGithubSignals,
  clearSignalHistory,
  readBrowserMarkScreenshot,
  readSignalEvent,
  signalDatabaseFile,
} from './signal-inbox.js';
import { readSignalEvents, type SignalQuery } from './signal-pages.js';

let file: string;
// `readSignalEvents` keeps what it has sifted in a module variable until it is asked about another
// path. Two tests with one path would therefore pass rows and ids on to each other.
beforeEach(() => {
  file = signalDatabaseFile(temporaryFolder(), 'a'.repeat(64));
});

const rows = (table: string) => withInbox(file, (db) => db.prepare(`SELECT * FROM ${table}`).all());
const payload = (id: string) =>
  withInbox(file, (db) => db.prepare('SELECT payload FROM signal WHERE id = ?').pluck().get(id));

// Reading and clearing both stop at a missing file, so neither creates a database.
test('a signal is stored once and stays as it came', () => {
  expect(readSignalEvent(file, hex(1))).toBeNull();
  clearSignalHistory(file);
  expect(existsSync(file)).toBe(false);

  expect(captureGithubSignals(file, [githubComment(1)])).toBe(1);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const bound = () => 'binding';
  // Signal 1 comes again with another text and now has a binding, but its id is known: it is not
  // counted, keeps its first text and gets no delivery. So the count is 1 and the one delivery
  // belongs to signal 2.
  expect(captureGithubSignals(file, [{ ...githubComment(1), text: 'Later' }, githubComment(2)], bound)).toBe(1);
  expect(readSignalEvent(file, hex(1))).toEqual(githubComment(1));
  expect(readSignalEvent(file, hex(2))).toEqual({ ...githubComment(2), local_binding_id: 'binding' });
  expect(rows('consumer_delivery')).toEqual([
    { signal_id: hex(2), consumer_id: 'github_conversation', status: 'pending' },
  ]);
});

test('what was acknowledged outlives a power cut, also on a Mac', () => {
  const settings = ['synchronous', 'fullfsync'];
  // In SQLite, `synchronous` 3 is EXTRA, which also syncs the folder of the journal. `fullfsync`
  // makes macOS flush the cache of the drive, which a plain fsync there leaves out.
  const extra = 3;
  expect(withInbox(file, (db) => settings.map((name) => db.pragma(name, { simple: true })))).toEqual([extra, 1]);
});

test('one bad item keeps its whole page out', () => {
  const many = Array.from({ length: 21 }, (_, index) => githubComment(index));
  for (const page of [many, [githubComment(1), null], {}]) {
    expect(() => captureGithubSignals(file, page)).toThrow('invalid_github_signal_response');
  }
  expect(() => captureCollaborationSignals(file, [mail(1), githubComment(2)])).toThrow(
    'invalid_collaboration_signal_response',
  );
  // SVG is not among the accepted picture types. That shows only after both signals were inserted,
  // so the empty table below proves that the whole write is rolled back.
  const svg = new Map([[hex(1), 'data:image/svg+xml;base64,AAAA']]);
  expect(() => captureCollaborationSignals(file, [mail(2), mark(1)], svg)).toThrow('image_unavailable');
  expect(rows('signal')).toEqual([]);
});

test('a screenshot belongs to its mark, and the first one stays', () => {
  const shots = new Map([[hex(1), pixel]]);
  captureCollaborationSignals(file, [mark(1), mark(2, { attachment_id: null })], shots);
  // Only the MIME type differs, so a replaced picture would show in the data URL that is read
  // back.
  captureCollaborationSignals(file, [mark(1)], new Map([[hex(1), pixel.replace('png', 'gif')]]));
  expect(readBrowserMarkScreenshot(file, hex(1), 'a'.repeat(48))).toBe(pixel);
  expect(readBrowserMarkScreenshot(file, hex(1), 'b'.repeat(48))).toBe('');
  // The screenshot is still offered to the table for a known id. Its insert selects from visible
  // signals with the same attachment id, and the hidden payload has lost both, so no row results.
  clearSignalHistory(file);
  // The id is known, but nobody may see the mark any more.
  expect(captureCollaborationSignals(file, [mark(1)], shots)).toBe(0);
  expect(rows('browser_screenshot')).toEqual([]);
});

describe('clearing the history', () => {
  beforeEach(() => {
    captureGithubSignals(file, [githubComment(1), githubComment(2), githubComment(3)], () => 'binding');
    // Leaves one delivery in each state: 1 pending, 2 uncertain, 3 sent. The first two count as
    // waiting.
    withInbox(file, (db) =>
      db.exec(`UPDATE consumer_delivery SET status = 'uncertain' WHERE signal_id = '${hex(2)}';
        UPDATE consumer_delivery SET status = 'sent' WHERE signal_id = '${hex(3)}'`),
    );
  });

  test('keeps what a waiting delivery still needs', () => {
    clearSignalHistory(file, { preservePending: true });
    for (const id of [1, 2]) {
      expect(readSignalEvent(file, hex(id))).toBeNull();
      const kept = { ...githubComment(id), local_binding_id: 'binding', hidden: true };
      expect(JSON.parse(payload(hex(id)) as string)).toEqual(kept);
    }
    expect(payload(hex(3))).toBe('{"hidden":true}');
    expect(rows('consumer_delivery')).toHaveLength(3);
    // The row of signal 3 has lost its content but not its id, so the same signal is not new and
    // does not come back into view.
    expect(captureGithubSignals(file, [githubComment(3)], () => 'binding')).toBe(0);
    expect(readSignalEvent(file, hex(3))).toBeNull();
  });

  test('for a reset also ends the deliveries, until the next page comes', () => {
    clearSignalHistory(file);
    expect(rows('consumer_delivery')).toEqual([]);
    expect(rows('consumer_subscription')).toEqual([{ id: 'github_conversation', enabled: 0 }]);
    expect(payload(hex(1))).toBe('{"hidden":true}');
    // An empty page is enough, because the subscription is switched on before the loop over the
    // signals.
    captureGithubSignals(file, []);
    expect(rows('consumer_subscription')).toEqual([{ id: 'github_conversation', enabled: 1 }]);
  });
});

describe('pages', () => {
  let asked: string[];
  // `aliases` plays the signals that have a stored event, and `asked` collects the ids that this
  // one call asked about.
  const page = async (query: Partial<SignalQuery> = {}, aliases: string[] = []) => {
    asked = [];
    const { rows, ...rest } = await readSignalEvents(file, { limit: 2, ...query }, (read) =>
      read((ids) => {
        asked.push(...ids);
        return ids.filter((id) => aliases.includes(id));
      }),
    );
    return { ids: rows.map(({ id }) => id), ...rest };
  };

  test('are ordered by time and id, and go on after a cursor', async () => {
    expect(await page()).toEqual({ ids: [], total: 0, more: false });
    const at = (received_at: number) => ({ received_at });
    // Signals 1 and 3 share the time 50, so their ids decide. The order is 2, 4, 1, 3, whatever
    // the order of storing.
    captureGithubSignals(file, [githubComment(1, at(50)), githubComment(2, at(70)), githubComment(3, at(50))]);
    captureGithubSignals(file, [githubComment(4, at(60))]);
    expect(await page()).toEqual({ ids: [hex(2), hex(4)], total: 4, more: true });
    // The cursor narrows the rows but not the total, which stays 4 on later pages.
    expect(await page({ limit: 1, cursor: { time: 60, id: `signal:${hex(4)}` } })).toEqual({
      ids: [hex(1)],
      total: 4,
      more: true,
    });
    expect(await page({ cursor: { time: 50, id: `signal:${hex(1)}` } })).toEqual({
      ids: [hex(3)],
      total: 4,
      more: false,
    });
    // Both were seen without an event before. They are asked about again, found to have one now,
    // and leave the rows and the total.
    expect(await page({}, [hex(2), hex(4)])).toEqual({ ids: [hex(1), hex(3)], total: 2, more: false });
  });

  test('ask about a signal until it has an event', async () => {
    captureGithubSignals(file, [githubComment(1), githubComment(2)]);
    await page({}, [hex(1)]);
    captureGithubSignals(file, [githubComment(3)]);
    expect(await page({}, [hex(1), hex(2)])).toMatchObject({ ids: [hex(3)], total: 1 });
    // Signal 1 had its event at the first call and is never asked about again. Signal 2 had none
    // yet, and 3 is new.
    expect(asked).toEqual([hex(2), hex(3)]);
  });

  // The search ignores case beyond ASCII and looks into ids and chosen fields, not into the names
  // of the fields. Neither signal has a target status, so both targets find nothing. Times are
  // stored in seconds: 100,001 ms becomes 100.001, which leaves out the signal at 100 as a start
  // and lets it in as an end. An end of exactly 100 leaves it out.
  test.each<[Partial<SignalQuery>, number[]]>([
    [{ platform: 'gmail' }, [2]],
    [{ q: 'ÜBER' }, [1]],
    [{ q: hex(2) }, [2]],
    [{ q: 'received_at' }, []],
    [{ target: 'feishu' }, []],
    [{ target: 'openclaw' }, []],
    [{ fromMs: 100_001 }, [2]],
    [{ untilMs: 100_001 }, [1]],
    [{ untilMs: 100_000 }, []],
  ])('are filtered by %j', async (query, ids) => {
    captureGithubSignals(file, [githubComment(1, { text: 'Über uns', received_at: 100 })]);
    captureCollaborationSignals(file, [mail(2, { received_at: 200 })]);
    expect((await page(query)).ids).toEqual(ids.map(hex));
  });
});

test('each provider has a source of its own, and each workspace too', () => {
  captureCollaborationSignals(file, [workspaceComment(1), share(2)]);
  expect(rows('source_connection')).toEqual([
    { id: 'linear:linear.app', provider: 'linear' },
    { id: 'share', provider: 'share' },
  ]);
});

describe('notifications of the system', () => {
  const notification = (id: number, time: number, app = 'com.example.chat') => ({
    id: hex(id) + hex(0),
    app,
    time,
    rowid: id,
  });

  test('are stored from the switch on, and only by a read that began after it', () => {
    const provider = 'mac-notifications';
    const now = () => 100_500;
    expect(readNotificationConfig(file, provider)).toMatchObject({ enabled: false, revision: 0 });
    const on = configureSystemNotifications(file, provider, true, now);
    expect(on).toMatchObject({ enabled: true, allApps: true, since: 100.5, cursor: 100.5, revision: 1 });
    expect(configureSystemNotifications(file, provider, true)).toEqual(on);

    // With the switch at 100.5, the first is too early, the second fits, and the third has an
    // application id that is not accepted.
    const records = [notification(1, 100.4), notification(2, 101.7), notification(3, 102, 'bad app')];
    // Revision 0 was read before the switch, so nothing is stored and the cursor stays.
    expect(captureSystemNotifications(file, provider, 0, records)).toBe(0);
    expect(readNotificationConfig(file, provider)).toEqual(on);
    expect(captureSystemNotifications(file, provider, 1, records, now)).toBe(1);
    expect(readSignalEvent(file, hex(2))).toMatchObject({
      title: 'com.example.chat',
      event: 'device.notification',
      received_at: 100,
      occurred_at: 101,
    });
    // The cursor also passes the refused third record, so that it is not read again and again.
    expect(readNotificationConfig(file, provider)).toEqual({ ...on, cursor: 102, rowid: 3 });
  });

  test('of chosen applications only, in settings of an older version', () => {
    // These settings lack `allApps`, so the list of applications decides: one of the two records
    // is stored.
    const old = { enabled: true, apps: ['com.example.chat'], since: 5, cursor: 5, rowid: 0, revision: 4 };
    withInbox(file, (db) =>
      db.prepare('INSERT INTO notification_collection VALUES (?, ?)').run('iphone-notifications', JSON.stringify(old)),
    );
    const records = [notification(1, 6), notification(2, 6, 'com.example.other')];
    expect(captureSystemNotifications(file, 'iphone-notifications', 4, records)).toBe(1);
    expect(readNotificationConfig(file, 'iphone-notifications')).toEqual(old);
    // Collection was on already, but going from chosen applications to all is a change and raises
    // the revision from 4 to 5.
    const everything = configureSystemNotifications(file, 'iphone-notifications', true);
    expect(everything).toMatchObject({ allApps: true, apps: [], revision: 5 });
  });
});
