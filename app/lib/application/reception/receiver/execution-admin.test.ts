/*
 * Checks where the resolution of a task is sent, which requests are refused, and in what order
 * delivery moves to this computer. `scene` builds the admin on fakes, and those that act append a
 * label to one shared list. A test compares that whole list, so an extra call or a changed order
 * fails it.
 */
import { expect, test } from 'vitest';
import type { OperationLease } from '../../../contracts/operations.js';
import { createExecutionAdmin } from './execution-admin.js';

const owner = {
  baseURL: 'https://service.example',
  spaceId: 'space',
  deviceId: 'device',
  feishu: { appId: 'app', secret: '' },
};

interface Setting {
  running?: boolean;
  journal?: '.state' | '.notifications' | null;
  saved?: object;
  answers?: object[];
}

function scene({ running = false, journal = '.state', saved = {}, answers = [] }: Setting) {
  const done: string[] = [];
  const step = async (name: string) => {
    done.push(name);
    return { ok: true as const };
  };
  const admin = createExecutionAdmin({
    captureContext: () => ({
      owner,
      file: '/bridge.json',
      epoch: 0,
      revision: 0,
      scope: '',
      signal: undefined,
      assertCurrent() {},
      current: () => owner,
    }),
    host: {
      journal: async () => journal,
      // Matches the owner by default, so a test sets only the field in which the saved file
      // differs.
      savedConfig: async () =>
        ({ url: owner.baseURL, handoff_version: 2, device_id: 'device', space_id: 'space', ...saved }) as never,
      resolve: () => step('command'),
    },
    receiver: { running: () => running, stop: () => step('stop'), resolve: () => step('running Bridge') },
    // The label is the endpoint, followed by the JSON body if there is one, so a plain read shows
    // as the bare endpoint. Answers are handed out in order.
    async remote(endpoint, data): Promise<any> {
      await step(`${endpoint} ${data ? JSON.stringify(data) : ''}`.trim());
      return answers.shift();
    },
    saveDelivery: () => step('save'),
    version: () => '1.0.0',
    withChange: (_name, task) => task((() => {}) as OperationLease),
  });
  return { admin, done };
}

// Without a journal the service is asked even though the Bridge runs. In the last row the device
// `other` passes, because ids are compared for handoff version 2 alone.
test.each<[string, Setting, string]>([
  ['nobody here knows it', { journal: null, running: true }, '/api/v1/dispatches/task/resolve {"action":"ack"}'],
  ['the Bridge runs', { running: true }, 'running Bridge'],
  ['no Bridge runs', {}, 'command'],
  ['an older service knew no devices', { saved: { handoff_version: 1, device_id: 'other' } }, 'command'],
])('a task is resolved where it belongs: %s', async (_name, setting, place) => {
  const { admin, done } = scene(setting);
  await expect(admin.resolve('task', 'ack')).resolves.toEqual({ ok: true });
  expect(done).toEqual([place]);
});

// The reminder is refused only through both settings together: a running receiver and the
// `.notifications` journal.
test.each<[string, Setting, [string, string], string]>([
  ['a path', {}, ['../task', 'ack'], 'invalid_resolution'],
  ['another action', {}, ['task', 'retry'], 'invalid_resolution'],
  [
    'a reminder while receiving',
    { running: true, journal: '.notifications' },
    ['feishu-1', 'ack'],
    'pause_before_resolving',
  ],
  [
    'the records of another device',
    { saved: { device_id: 'other' } },
    ['task', 'fail'],
    'selected_service_or_space_changed',
  ],
])('refuses %s', async (_name, setting, [task, action], code) => {
  const { admin, done } = scene(setting);
  await expect(admin.resolve(task, action)).rejects.toThrow(code);
  // An empty list shows that the refusal came before any service call or resolution.
  expect(done).toEqual([]);
});

test('delivery moves to this computer step by step, with the revision that each step gave', async () => {
  // The capabilities take the first answer, then these follow: 4 is read and sent with prepare,
  // the 5 that comes back is sent with commit, and 6 is the result.
  const modes = [
    { mode: 'cloud', version: 4 },
    { mode: 'migrating', version: 5 },
    { mode: 'local', version: 6 },
  ];
  const { admin, done } = scene({ answers: [{ dispatchVersion: 1 }, ...modes] });
  await expect(admin.migrateDelivery()).resolves.toEqual({ mode: 'local', version: 6 });
  expect(done).toEqual([
    'stop',
    '/api/v1/capabilities',
    '/api/v1/delivery-mode',
    '/api/v1/delivery-mode {"action":"prepare","version":4}',
    '/api/v1/delivery-mode {"action":"commit","version":5,"app_id":"app"}',
    'save',
  ]);
});
