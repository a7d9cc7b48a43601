import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hex } from '../../../../../test/support/signals.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import type { AccountContext } from '../../../contracts/account.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { DeviceNotificationsInput, SystemNotificationRecord } from '../../../contracts/reception/signals.js';
import {
  configureSystemNotifications,
  readNotificationConfig,
} from '../../../repositories/reception/notification-sources.js';
import { createNotificationIntake } from './notification-intake.js';

const mac = 'mac-notifications';
const phone = 'iphone-notifications';

let inbox: string;
let intake: ReturnType<typeof createNotificationIntake>;
let done: unknown[];
/** What the next read of each source gives: notifications, or why there are none. */
let found: Record<string, SystemNotificationRecord[] | string>;
let whileReading: () => void;

function create(platform = 'darwin') {
  const context = { owner: {}, current: () => ({}), assertCurrent() {}, revision: 3, scope: 'account' };
  const read = (provider: string) => async (options?: object) => {
    if (options) done.push({ provider, ...options });
    whileReading();
    const records = found[provider] ?? [];
    if (typeof records === 'string') throw new Error(records);
    return records;
  };
  return createNotificationIntake({
    platform,
    captureContext: () => context as unknown as AccountContext<ProfileView>,
    inboxFile: () => inbox,
    sources: { [mac]: read(mac), [phone]: read(phone) },
    failure: (error) => (error as Error).message,
    openPermissions: async () => done.push('permissions'),
    collect: async () => done.push('collect'),
    publish: (type) => void done.push(type),
  });
}

beforeEach(() => {
  inbox = join(temporaryFolder(), 'signals.sqlite');
  [done, found, whileReading] = [[], {}, () => {}];
  intake = create();
});

const ask = (action: DeviceNotificationsInput['action'], more: Partial<DeviceNotificationsInput> = {}) =>
  intake.execute({ action, provider: mac, authorization_revision: 3, ...more });

const job = { signal: new AbortController().signal, assertCurrent() {} };

test('a source is switched on once it can be read, and off when the permission is gone', async () => {
  found[mac] = 'permission_required';
  const refused = { enabled: false, legacy_scope: false, status: 'permission_required' };
  expect(await ask('configure', { enabled: true })).toEqual(refused);
  expect(done).toEqual([]);
  found = {};
  expect(await ask('configure', { enabled: true })).toEqual({ ...refused, enabled: true, status: 'ready' });
  expect(done).toEqual(['connections.changed', 'collect']);

  found[mac] = 'store_missing';
  expect(await ask('recheck')).toMatchObject({ enabled: true, status: 'store_missing' });
  found[mac] = 'permission_required';
  expect(await ask('recheck')).toEqual(refused);
  found = {};
  expect(await ask('recheck')).toEqual(refused);
  expect(await ask('status', { provider: phone })).toMatchObject({ status: 'unchecked' });
});

test('a switch during the probe wins over it', async () => {
  whileReading = () => configureSystemNotifications(inbox, mac, true);
  found[mac] = 'permission_required';
  expect(await ask('configure', { enabled: true })).toEqual({
    enabled: true,
    legacy_scope: false,
    status: 'unchecked',
  });
});

test('one source that cannot be read does not keep the other from being collected', async () => {
  for (const provider of [mac, phone]) configureSystemNotifications(inbox, provider, true, () => 5000);
  found = { [mac]: 'read_failed', [phone]: [{ id: hex(1) + hex(2), app: 'com.example.chat', time: 6 }] };
  await intake.receive(job);
  expect(done).toEqual([
    { provider: mac, apps: undefined, since: 5, rowid: 0 },
    { provider: phone, apps: undefined, since: 5, rowid: 0 },
    'events.changed',
  ]);
  expect(await ask('status')).toMatchObject({ enabled: true, status: 'read_failed' });

  found = { [mac]: [{ id: hex(3) + hex(4), app: 'com.example.chat', time: 7, rowid: 9 }] };
  whileReading = () => configureSystemNotifications(inbox, mac, false);
  await intake.receive(job);
  expect(readNotificationConfig(inbox, mac)).toMatchObject({ enabled: false, rowid: 0 });
});

test.each<[Partial<DeviceNotificationsInput>, string]>([
  [{ provider: 'gmail' as never }, 'notification_source_unavailable'],
  [{ action: 'delete' as never }, 'invalid_notification_action'],
  [{ enabled: 'yes' as never }, 'invalid_notification_settings'],
  [{ enabled: true, authorization_revision: 2 }, 'selected_service_or_space_changed'],
])('%j fails with %s', async (input, code) => {
  await expect(ask('configure', input)).rejects.toThrow(code);
});

test('only a Mac has them', async () => {
  intake = create('linux');
  await expect(ask('status')).rejects.toThrow('notification_source_unavailable');
});
