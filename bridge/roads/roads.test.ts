import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { BridgeConfiguration } from '../../app/lib/contracts/bridge.js';
import { systemTimers } from '../../app/lib/contracts/time.js';
import { captureGithubSignals } from '../../app/lib/repositories/reception/signal-inbox.js';
import { localService } from '../../test/support/account.js';
import { servedAccount } from '../../test/support/bridge/delivering-account.js';
import { hurriedBridge } from '../../test/support/bridge/hurried-bridge.js';
import { githubComment, hex } from '../../test/support/signals.js';
import { temporaryFolder } from '../../test/support/temporary.js';
import { watchInbox } from './inbox.js';

async function served(changes: Partial<BridgeConfiguration> = {}) {
  const service = await localService();
  const account = await servedAccount(service, changes);
  const { url, ...binding } = await account.bindAt(7);
  const binary = await hurriedBridge();
  const task = (id: string) => account.history()[id];
  return {
    service,
    account,
    /** What the desktop does with a comment that it has fetched itself. */
    save(id: string) {
      const github_message = '{"type":"github_pr_event","event_type":"issue_comment"}';
      const signal = githubComment(1, { id, object: binding.object, github_message });
      captureGithubSignals(account.inbox, [signal], () => binding.origin.id);
    },
    control: service.control,
    comment: (text: string) => service.control.comment({ url, text }).id,
    launch: () => account.launch(binary),
    outcome: (id: string) => expect.poll(() => task(id)),
    /** The receipts that the service has. */
    receipts: () =>
      service.control
        .seen()
        .filter(({ call }) => call.endsWith('/receipts'))
        .flatMap(({ data }) => data.items as { id: string; action: string }[]),
  };
}

test('lost answers cost nothing, and nothing comes twice', async () => {
  const { account, control, comment, launch, outcome, receipts } = await served();
  for (const path of ['dispatches', 'dispatches/received', 'dispatches/receipts']) {
    control.fail({ path: `/api/v1/${path}`, fault: { drop: true } });
  }
  const { lines } = launch();
  const id = comment('Shorter, please');
  await outcome(id).toMatchObject({ action: 'ack' });
  await expect.poll(receipts).toHaveLength(2);
  expect(account.runs()).toHaveLength(1);
  expect(lines.filter(({ error }) => error).map(({ module }) => module)).toEqual(['service', 'service', 'service']);
  // What the outbox says may come before or after it.
  const lastOfService = () => lines.filter(({ module }) => module === 'service').at(-1);
  await expect.poll(lastOfService).toMatchObject({ status: 'healthy', stage: 'receipt' });
});

test('an answer without its list is none, and what was offered stays', async () => {
  const { control, comment, launch, outcome } = await served();
  for (const path of ['dispatches', 'dispatches/received']) {
    control.fail({ path: `/api/v1/${path}`, fault: { status: 200, body: '{"ok":true}' } });
  }
  const { lines } = launch();
  await outcome(comment('Shorter, please')).toMatchObject({ action: 'ack' });
  const told = lines.filter(({ module }) => module === 'service').map(({ stage, error = 'healthy' }) => [stage, error]);
  expect(told.slice(0, 4)).toEqual([
    ['receive', 'service_response_invalid'],
    ['receive', 'healthy'],
    ['start', 'service_response_invalid'],
    ['start', 'healthy'],
  ]);
});

test.each(['inbox', 'service'])(
  'feedback that comes by the %s first and again on the other road is one',
  async (first) => {
    const { account, save, comment, launch, outcome, receipts, control } = await served();
    const release = first === 'inbox' ? control.hold({ path: 'GET /api/v1/dispatches' }) : undefined;
    const id = comment('Why?');
    if (release) save(id);
    launch();
    if (release) {
      // While the feedback still waits for its turn.
      await expect.poll(() => Object.keys(account.history()), { interval: 10 }).toContain(id);
      release.release();
    }
    await outcome(id).toMatchObject({ action: 'ack' });
    if (!release) save(id);
    await expect.poll(receipts).toMatchObject([{ id, action: 'ack' }]);
    await expect.poll(() => account.pendingInInbox()).toBe(0);
    expect(account.runs()).toHaveLength(1);
    expect(control.seen().filter(({ call }) => call.endsWith('/received'))).toHaveLength(1);
  },
);

test('what the desktop saves while the Bridge rests arrives, too', async () => {
  const { save, outcome, launch } = await served();
  launch();
  save('a'.repeat(32));
  await outcome('a'.repeat(32)).toMatchObject({ action: 'ack' });
  // Until it has nothing more to look after.
  await new Promise((done) => setTimeout(done, 700));
  save('b'.repeat(32));
  await outcome('b'.repeat(32)).toMatchObject({ action: 'ack' });
});

test('comments of the same second keep their order', () => {
  const file = join(temporaryFolder(), 'signals.sqlite');
  const ids = [3, 1, 2];
  captureGithubSignals(
    file,
    ids.map((id) => githubComment(id, { received_at: 1000 })),
    () => 'binding',
  );
  const taken: string[] = [];
  const take = (arrivals: readonly { id: string }[]) => void taken.push(...arrivals.map(({ id }) => id));
  const ledger = { knows: () => false, remindInbox() {} };
  watchInbox({ file, ledger, take, timers: systemTimers, now: Date.now }).stop();
  expect(taken).toEqual(ids.map(hex));
});

test('while the service is away all else goes on, and its refusal is told', async () => {
  const { account, control, comment, launch, outcome, receipts } = await served();
  control.announce({ phase: 'maintenance' });
  const { lines } = launch();
  await expect.poll(() => lines).toContainEqual({ error: 'service_maintenance' });
  control.announce({ phase: 'normal' });
  const id = comment('Is it back?');
  await outcome(id).toMatchObject({ action: 'ack' });
  // The end of maintenance, which is nobody's own.
  expect(lines.filter(({ status, module }) => status === 'healthy' && !module)).toHaveLength(1);
  await expect.poll(receipts).toHaveLength(1);
  control.disconnect();
  await expect
    .poll(() => lines)
    .toContainEqual(expect.objectContaining({ module: 'push', status: 'reconnecting', error: 'push_closed_1006' }));
  control.revokeKeys();
  await expect.poll(() => lines).toContainEqual(expect.objectContaining({ error: 'api_key_invalid' }));
  expect(account.runs()).toHaveLength(1);
});

test('a receipt that the service refuses for good is no failure of the service', async () => {
  const { control, comment, launch, outcome, receipts } = await served();
  const fault = { status: 409, body: '{"error":"dispatch_settled"}' };
  control.fail({ path: '/api/v1/dispatches/receipts', fault });
  const { lines, problems, drain } = launch();
  await outcome(comment('Why?')).toMatchObject({ action: 'ack' });
  await expect.poll(receipts).toHaveLength(1);
  await drain();
  expect(lines.filter(({ error }) => error)).toEqual([]);
  expect(problems).toEqual(['dispatch_receipt_refused']);
});

test('asked to finish while an agent works, it takes nothing more on any road', async () => {
  const { account, control, comment, save, launch, outcome } = await served();
  account.set('hold', true);
  const { askToFinish, ended } = launch();
  const first = comment('One');
  await outcome(first).toMatchObject({ action: 'observing' });
  const pull = control.hold({ path: 'GET /api/v1/dispatches' });
  const second = comment('Two');
  await pull.reached;
  await askToFinish();
  pull.release();
  const third = comment('Three');
  save('a'.repeat(32));
  await new Promise((done) => setTimeout(done, 1500));
  account.set('hold', false);
  await ended;
  expect(Object.keys(account.history())).toEqual([first]);
  launch();
  for (const id of [second, third, 'a'.repeat(32)]) await outcome(id).toMatchObject({ action: 'ack' });
});

test('a service that dispatches nothing has its push connection, and is well', async () => {
  const { control, launch } = await served({ dispatch_version: 0 });
  const { lines } = launch();
  await expect.poll(() => lines).toContainEqual(expect.objectContaining({ module: 'push', status: 'connected' }));
  expect(lines).toContainEqual(expect.objectContaining({ module: 'service', status: 'healthy', stage: 'receive' }));
  expect(control.seen().filter(({ call }) => call.includes('/dispatches'))).toEqual([]);
});
