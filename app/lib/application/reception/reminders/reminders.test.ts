/*
 * Tests the reminders through `handle` and the other public calls, with real files in a temporary
 * folder and a clock that moves when told. The Bridge is replaced by a function that records each
 * command and answers from `answers`. What a user would see is checked through the returned
 * status, what is kept through the policy and credential files. The tests go from choosing a
 * target through status and damaged files to the sending loop, and end with settings taken over
 * from elsewhere.
 */
import { readdirSync, readFileSync, utimesSync } from 'node:fs';
import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { heldClock } from '../../../../../test/support/clock.js';
import { writeJournal } from '../../../../../test/support/store/journal.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { Failure } from '../../../contracts/failure.js';
import type {
  ReminderChoice,
  ReminderInput,
  ReminderProfile,
  ReminderStatus,
} from '../../../contracts/reception/reminders.js';
import { createReminderFiles } from '../../../host/reception/reminder-files.js';
import { takeOverReminders } from './former-reminders.js';
import { createNotifications } from './reminders.js';

const person = 'ou_mara';
/**
 * The three ways to reach someone: the account's own app, another app that brings its secret, and
 * a group bot behind a webhook.
 */
const own = { kind: 'existing', provider: 'feishu', appId: 'cli_mara_1' } as const;
const other = { kind: 'app', provider: 'lark', appId: 'cli_other_1', secret: 'other-secret' } as const;
const bot: Partial<ReminderInput> & { webhook: string } = {
  kind: 'webhook',
  provider: 'feishu',
  prefix: 'Tavirn:',
  webhook: `https://open.feishu.cn/open-apis/bot/v2/hook/${'a'.repeat(16)}`,
};
const settings = { enabled: true, scope: 'all' } as const;
const hex = (digit: string) => digit.repeat(64);

let folder: string;
let profile: ReminderProfile;
let clock: ReturnType<typeof heldClock>;
/** What the Bridge was asked, and what it is to answer. */
let commands: { action: string; input: any; signal?: AbortSignal }[];
/**
 * Keyed by action. A value may be a promise, which holds the command open, or an error, which
 * makes it fail. An action without an entry gets an empty object.
 */
let answers: Record<string, unknown>;
let reminders: ReturnType<typeof createNotifications>;
let reported: unknown[];

beforeEach(() => {
  folder = join(temporaryFolder(), 'notices');
  const feishu = { appId: own.appId, secret: 'own-secret' };
  profile = { baseURL: 'https://tavirn.example', spaceId: 'one', deviceId: 'device', feishu };
  [commands, answers, reported, clock] = [[], {}, [], heldClock()];
  reminders = createNotifications({
    // Reversing the bytes is enough to tell sealed text from plain text, and reversing them again
    // opens it.
    encrypt: async (text) => Buffer.from(text).reverse(),
    decrypt: async (sealed) => Buffer.from(sealed).reverse().toString(),
    async run(action, input, signal) {
      commands.push({ action, input, signal });
      const answer = await answers[action];
      if (answer instanceof Error) throw answer;
      return answer ?? {};
    },
    // Reads `profile` and `folder` at each call, so a test can change them halfway.
    current: () => ({ profile, dir: folder, guard() {}, report: (error) => void reported.push(error) }),
    applicationName: async () => undefined,
    log: async () => {},
    now: clock.now,
    timers: clock.timers,
  });
  // Ends the loop of a test that started it, also when an expectation failed.
  onTestFinished(() => reminders.stop());
});

const ask = <Answer = ReminderStatus>(action: ReminderInput['action'], input: Partial<ReminderInput> = {}) =>
  reminders.handle(folder, profile, { action, ...input }, () => {}) as Promise<Answer>;
/**
 * The input is spread last, so a case can replace the default settings with its own.
 */
const save = (input: Partial<ReminderInput>) => ask('save', { settings, ...input });
const policy = () => JSON.parse(readFileSync(join(folder, 'policy.json'), 'utf8'));
const credentials = () => readdirSync(join(folder, 'credentials'));

describe('the target', () => {
  test('is a person whom the own app finds', async () => {
    answers.lookup = { id: person };
    const mobile = '+86 138 0000 1234';
    const choice = await ask<ReminderChoice>('lookup', { ...own, mobile });
    expect(choice).toMatchObject({ name: '手机尾号 1234', expiresAt: clock.now() + 900_000 });
    const { targets, enabled, applications } = await save({ ...own, choice: choice.token });
    expect(enabled).toBe(true);
    expect(targets).toMatchObject([
      { kind: 'existing', location: '手机尾号 1234', locale: 'account', unavailable: false },
    ]);
    expect(targets[0]).not.toHaveProperty('address');
    expect(applications).toEqual([
      { id: own.appId, provider: 'feishu', name: '已绑定的飞书应用', generated_name: true },
    ]);
    // The first `verify` belongs to the lookup and the second to the save. There is no old target
    // yet, so the save has nothing to rely on.
    expect(commands.map(({ action }) => action)).toEqual(['verify', 'lookup', 'verify']);
    expect(commands[2]!.input.credentials).toEqual({ [commands[2]!.input.target.id]: { secret: 'own-secret' } });

    // Without its app the target stays in the policy but is shown as unavailable, and reminders
    // cannot be switched on for it.
    profile = { ...profile, feishu: null };
    expect(await ask('status')).toMatchObject({ targets: [{ unavailable: true }], applications: [] });
    await expect(ask('policy', settings)).rejects.toThrow('notification_target_required');
  });

  test('is a group that another app is in, for a quarter of an hour', async () => {
    // One group has a name, one has none and gets a general one, and the third id is not of a
    // group and is dropped.
    answers.groups = { items: [{ id: 'oc_team', name: 'Team' }, { id: 'oc_new' }, { id: 'ou_no_group' }] };
    const find = () => ask<{ items: ReminderChoice[]; cursor: string }>('groups', other);
    const { items, cursor } = await find();
    expect([items.map(({ name }) => name), cursor]).toEqual([['Team', 'Lark群'], '']);
    // Exactly the whole life of a choice, at which it no longer counts.
    await clock.advance(900_000);
    await expect(save({ ...other, choice: items[0]!.token })).rejects.toThrow('notification_recipient_required');
    const again = (await find()).items[0]!.token;
    // The token is fresh but was found with the other app, so the own app may not use it. The
    // refusal does not use it up: the next save succeeds with it.
    await expect(save({ ...own, choice: again })).rejects.toThrow('notification_recipient_required');
    expect(await save({ ...other, choice: again })).toMatchObject({ targets: [{ name: 'Team', locale: 'en' }] });
  });

  test('keeps its id, secret and test while it stays the same', async () => {
    const first = (await save({ ...other, openId: person })).targets[0]!;
    await ask('test', { id: first.id });
    const [file] = credentials();
    // Emptied so that the empty list below proves that renaming asks the Bridge nothing.
    commands = [];
    const { secret: _, ...known } = other;
    const renamed = (await save({ ...known, id: first.id, name: 'Mara' })).targets[0]!;
    expect(renamed).toMatchObject({ id: first.id, name: 'Mara', test: { status: 'sent' } });
    expect(commands).toEqual([]);
    expect(credentials()).toHaveLength(1);
    // There is still one file but not the same one, since a save writes a new credential and
    // deletes the former.
    expect(credentials()).not.toContain(file);

    const changed = (await save({ ...other, id: first.id, secret: 'new' })).targets[0]!;
    // The earlier test was made with the old secret and says nothing about the new one.
    expect(changed.test).toBeUndefined();
    await ask('test', { id: first.id });
    expect(commands.at(-1)!.input.credentials).toEqual({ [first.id]: { secret: 'new' } });
    // Stored reversed, the secret would read `wen`, so finding `new` would mean that it was
    // written in the clear.
    expect(readFileSync(join(folder, 'credentials', credentials()[0]!), 'utf8')).not.toContain('new');
  });

  test('is one at most', async () => {
    await save(bot);
    // This save names no target, so it would add a second one.
    await expect(save({ ...own, openId: person })).rejects.toThrow('notification_target_limit');
    // No action can make two targets, so the file is written by hand.
    const two = policy();
    two.targets.push({ ...two.targets[0], id: hex('b'), key: hex('c') });
    await writeFile(join(folder, 'policy.json'), JSON.stringify(two));
    // Both targets are shown, but the policy counts as off until one is removed.
    expect(await ask('status')).toMatchObject({ enabled: false, targets: [{}, {}] });
    const [{ id }] = two.targets;
    await expect(ask('test', { id })).rejects.toThrow('notification_target_limit');
    await expect(ask('policy', settings)).rejects.toThrow('notification_target_limit');
    await ask('remove', { id: hex('b') });
    expect(await ask('policy', settings)).toMatchObject({ enabled: true });
    // The sole target is switched off, which leaves nobody to remind and turns the whole policy
    // off.
    expect(await ask('toggle', { id, enabled: false })).toMatchObject({ enabled: false });
    await ask('remove', { id });
    expect(credentials()).toEqual([]);
  });

  test.each<[Partial<ReminderInput>, string]>([
    [{ ...own, appId: 'cli_gone_1', openId: person }, 'notification_credentials_missing'],
    [{ ...other, appId: 'app', openId: person }, 'invalid_notification_app'],
    [{ ...other, secret: undefined, openId: person }, 'notification_credentials_missing'],
    [{ ...own }, 'notification_recipient_required'],
    [{ ...own, openId: 'mara' }, 'invalid_notification_recipient'],
    [{ ...own, email: 'mara@example' }, 'invalid_notification_email'],
    [{ ...own, openId: person, name: 'a\nb' }, 'invalid_notification_name'],
    [{ ...own, openId: person, settings: { enabled: true } }, 'invalid_notification_policy'],
    [{ ...own, openId: person, id: hex('a') }, 'invalid_notification_target'],
    [{ ...own, provider: 'mail' as never }, 'invalid_notification_provider'],
    [{ ...bot, webhook: bot.webhook.replace('feishu.cn', 'feishu.cn.example') }, 'invalid_notification_webhook'],
    [{ ...bot, webhook: `${bot.webhook}?x` }, 'invalid_notification_webhook'],
  ])('%j is refused: %s', async (input, code) => {
    await expect(save(input)).rejects.toThrow(code);
    // A refused save leaves nothing behind, not even the folder.
    expect(readdirSync(join(folder, '..'))).toEqual([]);
  });
});

test('a test whose end nobody knows is kept as uncertain, and still fails', async () => {
  const { targets } = await save({ ...own, openId: person });
  // The code ends in `_delivery_outcome_unknown`, which sets this failure apart from one where the
  // message surely did not arrive.
  answers.test = new Failure('feishu_delivery_outcome_unknown');
  await expect(ask('test', { id: targets[0]!.id })).rejects.toThrow('feishu_delivery_outcome_unknown');
  expect(policy().targets[0].test).toMatchObject({ status: 'uncertain' });
});

test('the status tells what became of the latest messages', async () => {
  const { targets } = await save({ ...own, openId: person });
  const target = { ...policy().targets[0] };
  // Fourteen notices with times 0 to 13. Each has a second delivery that still waits and must not
  // show up.
  for (let index = 0; index < 14; index++) {
    const key = index.toString(16).padStart(64, '0');
    const status = index === 13 ? 'running' : index === 3 ? 'uncertain' : 'sent';
    const deliveries = [
      { target, status, updated: index },
      { target, status: 'waiting' },
    ];
    writeJournal(join(folder, `${key}.json`), { version: 1, key, taskId: `task-${index}`, title: 'New', deliveries });
  }
  // An empty journal among the others must not keep the status from being told.
  writeJournal(join(folder, `${hex('f')}.json`), '');
  const { recent, targets: shown } = await ask('status');
  // Twelve of the fourteen, newest first: `task-13` down to `task-2`.
  expect(recent.map(({ event_id }) => event_id)).toEqual(
    Array.from({ length: 12 }, (_, index) => `task-${13 - index}`),
  );
  // The newest was left as running while nothing is sending, so it is told as uncertain. That
  // makes it the last result and blocks the target.
  expect(shown).toMatchObject([
    { id: targets[0]!.id, blocked: true, lastResult: { updated_at: 13, status: 'uncertain' } },
  ]);
});

test('settings that were damaged can be made anew', async () => {
  await save(bot);
  // An empty file is no valid JSON. It reads as no settings, and a save writes over it.
  await writeFile(join(folder, 'policy.json'), '');
  expect(await ask('status')).toMatchObject({ enabled: false, targets: [] });
  expect(await save(bot)).toMatchObject({ enabled: true, targets: [{}] });
});

test('settings that others can read are not trusted', async () => {
  await save(bot);
  // Readable by group and others. Unlike a damaged file, this is refused with an error and not
  // taken as empty.
  await chmod(join(folder, 'policy.json'), 0o644);
  await expect(ask('status')).rejects.toThrow('invalid_notification_storage');
});

describe('sending', () => {
  const sent = () => commands.filter(({ action }) => action === 'pump');

  test('goes on every five seconds while something receives, and lets a change go first', async () => {
    await save(bot);
    commands = [];
    let finish = () => {};
    // Keeps the first pump open until the test calls `finish`.
    answers.pump = new Promise<void>((done) => (finish = done));
    reminders.start();
    await clock.settle();
    expect(sent()).toMatchObject([{ input: { dir: folder, credentials: {} } }]);
    expect(Object.values(sent()[0]!.input.credentials)).toEqual([{ webhook: bot.webhook, signing: '' }]);
    expect(reminders.sending(folder)).toBe(true);
    // Two intervals pass while the pump is still open, and neither may start another beside it.
    await clock.advance(10_000);

    const [{ id }] = policy().targets;
    // Both tests have to wait for the open pump, whereas the change of policy below is awaited and
    // gets through at once.
    const changes = [ask('test', { id }), ask('test', { id })];
    await ask('policy', { enabled: true, scope: 'record' });
    await clock.advance(5000);
    expect(commands).toHaveLength(1);
    finish();
    await Promise.all(changes);
    // The waiting tests run as soon as the pump ends and before the next one.
    expect(commands.map(({ action }) => action)).toEqual(['pump', 'test', 'test']);
    await clock.advance(5000);
    expect(sent()).toHaveLength(2);
  });

  test('is asked to end, and waited for', async () => {
    await save(bot);
    // Plays a command that needs 100 ms to end after it was asked to.
    answers.pump = new Promise((_, fail) => {
      clock.timers.setTimeout(() => fail(new Failure('interrupted')), 100);
    });
    reminders.start();
    await clock.settle();
    let stopped = false;
    const stopping = reminders.stop().then(() => (stopped = true));
    // The signal is given at once, but `stop` resolves only after the command has ended.
    expect(sent()[0]!.signal!.aborted).toBe(true);
    await clock.settle();
    expect(stopped).toBe(false);
    await clock.advance(100);
    await stopping;
    // The interrupted command is reported once. The minute that follows shows that no further pump
    // is started.
    expect(reported).toHaveLength(1);
    await clock.advance(60_000);
    expect(sent()).toHaveLength(1);
  });
});

test('the contact that the service used to remind is taken over once', async () => {
  const migrate = (legacy: object) =>
    reminders.migrate(
      folder,
      profile,
      async () => legacy,
      () => {},
    );
  // The service's answer names a contact and says that reminders were on, and both go into the new
  // policy.
  const made = await migrate({ default_contact: person, notifications_enabled: true });
  expect(made).toMatchObject({
    enabled: true,
    targets: [{ kind: 'existing', name: '飞书提醒接收人', address: person }],
  });
  // The second answer is empty, so an equal result shows that the policy was kept and not made
  // again.
  expect(await migrate({})).toEqual(made);
  // Two languages in a row, to show that the later one replaces the earlier and that nothing else
  // in the policy changes.
  await reminders.syncLocale(folder, 'fr', () => {});
  await reminders.syncLocale(folder, 'zh-CN', () => {});
  expect(policy()).toEqual({ ...made, accountLocale: 'zh-CN' });

  await reminders.reset(folder);
  expect(policy()).toEqual({ version: 1, enabled: false, scope: 'record', targets: [] });
});

test('under another device id reminders go on as before', async () => {
  const former = await save(bot);
  // Rejects when called, so the migration can succeed only by using the former folder and not by
  // asking the service.
  const unasked = () => Promise.reject(new Error('asked'));
  const old = folder;
  // `ask` reads this variable, so the status further down is that of the new folder.
  folder = join(old, '../new');
  const { targets, enabled } = await reminders.migrate(folder, profile, unasked, () => {});
  expect({ enabled, ids: targets.map(({ id }) => id) }).toEqual({ enabled: true, ids: [former.targets[0]!.id] });
  expect(await ask('status')).toMatchObject({ targets: [{ unavailable: false }] });
  // Nobody is to find the secrets there.
  expect(readdirSync(old)).not.toContain('credentials');
});

test('of several earlier device ids the latest settings go on', async () => {
  const place = join(folder, '..');
  // Saved in the order a, c, b, with file times 97, 99 and 98 taken from the letters. The last one
  // saved is thus not the one with the latest time, and `c` must win.
  for (const name of ['a', 'c', 'b']) {
    folder = join(place, name);
    await save({ ...bot, name });
    utimesSync(join(folder, 'policy.json'), 0, name.charCodeAt(0));
  }
  // Of a file manager.
  await writeFile(join(place, '.directory'), '');
  const unasked = () => Promise.reject(new Error('asked'));
  const { targets } = await reminders.migrate(join(place, 'new'), profile, unasked, () => {});
  expect(targets).toMatchObject([{ name: 'c' }]);
});

test('earlier settings outlive a moment in which nothing more can be opened', async () => {
  await save(bot);
  // The failure carries the usual storage code, and just its cause tells that too many files were
  // open, which passes.
  const cause = Object.assign(new Error('too many open files'), { code: 'EMFILE' });
  const failure = new Failure('invalid_notification_storage', { cause });
  const unused = () => Promise.reject(new Error('used'));
  const files = createReminderFiles({ encrypt: unused, decrypt: unused, log: unused });
  // Everything works but the reading of credentials. The takeover must fail with this very error
  // and leave the old credential where it is, so that it can be tried again.
  const busy = { ...files, readCredential: () => Promise.reject(failure) };
  await expect(takeOverReminders(busy, join(folder, '../new'), profile, () => {})).rejects.toThrow(failure);
  expect(credentials()).toHaveLength(1);
});

test('after a reset nothing is asked of the service', async () => {
  profile = { ...profile, notificationsReset: true };
  // Rejects when called. An empty policy as the result shows that the flag kept the service from
  // being asked.
  const legacy = () => Promise.reject(new Error('asked'));
  expect(await reminders.migrate(folder, profile, legacy, () => {})).toMatchObject({ targets: [] });
});
