/*
 * Runs the settings against fakes that note their calls in one list, `done`, so a test can check
 * which dependencies ran and in what order. The list, the flag `running` and the settings are made
 * anew before each test. Some tests empty `done` halfway, to look at the second step alone.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ReminderInput } from '../../../contracts/reception/reminders.js';
import { createNotificationSettings, type ReminderContext } from './notification-settings.js';

let done: unknown[];
let running: boolean;
let settings: ReturnType<typeof createNotificationSettings>;

beforeEach(() => {
  [done, running] = [[], true];
  // Makes a fake that notes its name when called and answers with its own arguments.
  const note =
    (name: string) =>
    async (...args: unknown[]): Promise<any> => {
      done.push(name);
      return args;
    };
  const owner = { feishu: { appId: 'cli_1', secret: 'old' }, accountLocale: 'zh-CN' };
  settings = createNotificationSettings({
    captureContext: () => ({ directory: '/notices', owner, assertCurrent() {} }) as unknown as ReminderContext,
    engine: {
      migrate: note('migrate'),
      syncLocale: async (_folder, locale) => void done.push(locale),
      handle: note('handle'),
    },
    state: note('state'),
    receiving: { running: () => running, stop: note('stop'), start: note('start') },
    save: async (_guard, change) => void done.push(change),
    changed: () => done.push('changed'),
    legacy: async (_input, candidate) => void done.push(candidate),
  });
});

test('a question only asks, a command finds everything prepared', async () => {
  await settings.execute({ action: 'status' });
  expect(done).toEqual(['handle']);
  done = [];
  await settings.execute({ action: 'policy' });
  // The language appears twice because a command gives it to the engine while preparing and again
  // after `handle`.
  expect(done).toEqual(['migrate', 'zh-CN', 'handle', 'zh-CN', 'changed']);
  await expect(settings.execute({ action: 'configure' } as unknown as ReminderInput)).rejects.toThrow(
    'invalid_notification_action',
  );
});

test('whoever prepares meanwhile joins in', async () => {
  // The first two calls share one run. The third comes after that run has ended and starts
  // another, hence two pairs and not three.
  await Promise.all([settings.prepare(), settings.prepare()]);
  await settings.prepare();
  expect(done).toEqual(['migrate', 'zh-CN', 'migrate', 'zh-CN']);
});

test('after a reset the older settings of the service count once they are touched', async () => {
  const touch = (endpoint: string, notificationsReset = true) =>
    settings.afterRemote({ owner: { notificationsReset }, assertCurrent() {} }, endpoint, { id: 'ou_1' });
  // Without the reset flag even the right endpoint does nothing, and with the flag an endpoint
  // that is neither of the two does nothing.
  await touch('/api/v1/default', false);
  await touch('/api/v1/state');
  expect(done).toEqual([]);
  await touch('/api/v1/default');
  await touch('/api/v1/connections/feishu/notifications');
  expect(done).toEqual([{ localNotificationContact: 'ou_1' }, 'stop', { notificationsReset: false }, 'start']);
});

test('the app of the older commands is replaced while nothing receives', async () => {
  await settings.legacy({ action: 'configure', secret: 'new' });
  // The input has no app id, so `cli_1` comes from the owner and is joined with the new secret.
  const feishu = { appId: 'cli_1', secret: 'new' };
  expect(done).toEqual(['stop', feishu, { feishu, localReset: false }, 'changed']);
  done = [];
  await expect(settings.legacy({ action: 'test', id: 'oc_group' })).rejects.toThrow('invalid_contact');
  await expect(settings.legacy({ action: 'lookup' })).rejects.toThrow('invalid_mobile');
  // Both refusals come before the first call of a dependency, so a bad id or mobile stops nothing.
  expect(done).toEqual([]);
});
