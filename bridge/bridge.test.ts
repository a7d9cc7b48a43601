import { execFile, execFileSync } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import type { ReplyReceipt } from '../app/lib/contracts/bridge.js';
import { beginArtifactDeletion } from '../app/lib/repositories/artifacts/artifact-store.js';
import { openDomainFile } from '../app/lib/repositories/storage/index.js';
import { deliveringAccount } from '../test/support/bridge/delivering-account.js';
import { hurriedBridge } from '../test/support/bridge/hurried-bridge.js';
import { hurriedClock } from '../test/support/hurried-clock.js';
import { descendants } from '../test/support/processes.js';
import { hex } from '../test/support/signals.js';
import { spoilJSON } from '../test/support/store/damage.js';

/** An account with the real program, in a hurry. */
async function delivering() {
  const clock = hurriedClock();
  const binary = await hurriedBridge(10, clock);
  const account = deliveringAccount();
  const result = (id: number) => account.history()[hex(id)];
  function processID(): number {
    const own = descendants(process.pid).filter(({ command }) => command.includes(`-config ${account.file} run`));
    expect(own).toHaveLength(1);
    return own[0]!.id;
  }
  return {
    ...account,
    clock,
    launch: () => account.launch({}, binary),
    /** What the journal says in the end of one comment. */
    outcome: (id: number) => expect.poll(() => result(id)),
    handedOver: (runs: number) => expect.poll(account.runs).toHaveLength(runs),
    kill: () => process.kill(processID(), 'SIGKILL'),
    /** Without room each of its writes fails, as on a full disk. */
    setRoom(size: 0 | 'unlimited') {
      execFileSync('prlimit', ['--pid', String(processID()), `--fsize=${size}:`]);
    },
    async command(...args: string[]) {
      const env = { ...process.env, TAVIRN_API_KEY: 'key' };
      const run = promisify(execFile)(binary, ['-config', account.file, ...args], { env });
      return run.then(
        () => '',
        ({ stderr }: { stderr: string }) => stderr.trim(),
      );
    },
  };
}

test('work that fails for a reason nobody foresaw goes on, and the log hears of it once', async () => {
  const { statePath, bind, receive, launch, outcome, clock } = await delivering();
  writeFileSync(`${statePath}.history`, 'in the way');
  receive(bind(7), 1);
  const { problems } = launch();
  await expect.poll(() => problems).toHaveLength(1);
  await clock.pass(1);
  rmSync(`${statePath}.history`);
  clock.run(10);
  await outcome(1).toMatchObject({ action: 'ack' });
  expect(problems).toEqual(['outbox_failed_enotdir']);
});

test('an agent learns what people wrote, and nothing of the account', async () => {
  const { bind, receive, launch, handedOver, runs } = await delivering();
  receive(bind(7), 1, 2);
  launch();
  await handedOver(1);
  const [{ message, sessionId, environment }] = runs() as [ReturnType<typeof runs>[0]];
  expect(sessionId).toBe('session-7');
  expect(message).toContain('New feedback on "Plan 7" "https://github.com/acme/app/pull/7",');
  expect(JSON.parse(/^---\n(.*)\n---$/m.exec(message)![1]!)).toMatchObject([
    { text: 'Comment 1' },
    { text: 'Comment 2' },
  ]);
  expect(Object.keys(environment).filter((name) => name.startsWith('TAVIRN_'))).toEqual([]);
});

test('a run outlives the Bridge, and the next one finds its outcome', async () => {
  const { set, bind, receive, launch, handedOver, kill, outcome, runs } = await delivering();
  set('hold', true);
  const binding = bind(7);
  receive(binding, 1);
  const first = launch();
  await handedOver(1);
  await outcome(1).toMatchObject({ action: 'observing' });
  kill();
  await first.ended;
  launch();
  receive(binding, 2);
  await outcome(2).toBeUndefined();
  set('hold', false);
  await outcome(2).toMatchObject({ action: 'ack' });
  expect(runs()).toHaveLength(2);
});

test('a clock that is set back while an agent works holds up nothing', async () => {
  const { set, bind, receive, launch, handedOver, clock, outcome, history } = await delivering();
  set('hold', true);
  set('silent', true);
  receive(bind(7), 1);
  launch();
  await handedOver(1);
  clock.setWrong(-60);
  set('hold', false);
  await outcome(1).toMatchObject({ action: 'uncertain' });
  expect(history()[hex(1)]!.duration_ms).toBeGreaterThan(0);
});

test.each(['empty files', 'nothing'])(
  'a power cut that leaves %s of a run leaves its outcome to the user',
  async (left) => {
    const { set, bind, receive, launch, handedOver, kill, outcome, runs, statePath, partition } = await delivering();
    set('hold', true);
    receive(bind(7), 1);
    const first = launch();
    await handedOver(1);
    await outcome(1).toMatchObject({ action: 'observing' });
    kill();
    await first.ended;
    const folder = `${statePath}.runs/${partition}/${runs()[0]!.batch_id}`;
    process.kill(-Number(readFileSync(`${folder}/pid`, 'utf8')), 'SIGKILL');
    if (left === 'nothing') rmSync(folder, { recursive: true });
    else writeFileSync(`${folder}/pid`, '');
    const { lines } = launch();
    await outcome(1).toMatchObject({ action: 'uncertain', error: 'execution_outcome_unknown' });
    expect(runs()).toHaveLength(1);
    await expect.poll(() => lines).toContainEqual(expect.objectContaining({ status: 'unconfirmed' }));
  },
);

test.each<[string, (file: string) => void]>([
  ['damaged', (file) => writeFileSync(file, 'x'.repeat(9000))],
  ['wrong in a byte of an outcome', (file) => spoilJSON(file, '{"action":')],
  ['wrong in a byte of a comment', (file) => spoilJSON(file, '{"binding_id":')],
  ['gone', (file) => rmSync(file)],
])('while its store is %s, it still knows what came, and who has it', async (_, damage) => {
  const { set, bind, receive, launch, kill, outcome, runs, statePath, partition } = await delivering();
  const [done, working, waiting] = [bind(7), bind(8), bind(9)];
  receive(done, 1);
  const first = launch();
  await outcome(1).toMatchObject({ action: 'ack' });
  set('hold', true);
  receive(working, 2);
  await outcome(2).toMatchObject({ action: 'observing' });
  receive(working, 3);
  receive(waiting, 4);
  kill();
  await first.ended;
  const store = `${statePath}.tasks-${partition}.sqlite`;
  openDomainFile(store).close();
  damage(store);
  // Files that were written without a flush are empty after a power cut.
  const renewed = [statePath, `${statePath}.batches/${partition}/state.json`];
  for (const file of renewed) writeFileSync(file, '');
  set('hold', false);
  launch();
  for (const file of renewed) await expect.poll(() => readFileSync(file, 'utf8')).not.toBe('');
  for (const id of [1, 2, 3, 4]) await outcome(id).toMatchObject({ action: 'ack' });
  expect(runs()).toHaveLength(4);
});

test.runIf(process.platform === 'linux')('a full disk loses nothing and brings nothing twice', async () => {
  const { set, bind, receive, launch, outcome, runs, setRoom } = await delivering();
  set('hold', true);
  receive(bind(7), 1);
  const { lines } = launch();
  await outcome(1).toMatchObject({ action: 'observing' });
  setRoom(0);
  receive(bind(8), 2);
  set('hold', false);
  await expect.poll(() => lines).toContainEqual(expect.objectContaining({ status: 'execution_finished' }));
  setRoom('unlimited');
  for (const id of [1, 2]) await outcome(id).toMatchObject({ action: 'ack' });
  expect(runs()).toHaveLength(2);
});

test('an open receipt leaves the outcome to the user, and holds back the artifact only', async () => {
  const { set, bind, receive, launch, outcome, runs, command } = await delivering();
  set('silent', true);
  const [first, other] = [bind(7), bind(8)];
  receive(first, 1);
  const { confirmResolution, drain } = launch();
  await outcome(1).toMatchObject({ action: 'uncertain', error: 'reply_outcome_unknown' });
  set('silent', false);
  receive(first, 2);
  receive(other, 3);
  await outcome(3).toMatchObject({ action: 'ack' });
  expect(runs()).toHaveLength(2);
  await expect(confirmResolution(hex(2), 'ack')).rejects.toThrow('no_uncertain_task_or_invalid_resolution');
  await confirmResolution(hex(1), 'fail');
  await outcome(2).toMatchObject({ action: 'ack' });
  await outcome(1).toMatchObject({ action: 'fail', error: 'delivery_confirmed_not_delivered' });

  expect(await command('resolve', '--task', hex(1), '--action', 'ack')).toBe('bridge_already_running');
  await drain();
  expect(await command('resolve', '--task', hex(1), '--action', 'ack')).toBe('no_uncertain_task_or_invalid_resolution');
});

test("an agent's own replies don't come back to it", async () => {
  const { bind, receive, launch, outcome, runs, statePath } = await delivering();
  const binding = bind(7);
  receive(binding, 1);
  launch();
  await outcome(1).toMatchObject({ action: 'ack' });
  const file = `${statePath}.reply-receipts/${runs()[0]!.batch_id}.json`;
  const receipt = JSON.parse(readFileSync(file, 'utf8')) as ReplyReceipt;
  const reply = { id: 'r', kind: 'issue_comment', parent_id: '', status: 'confirmed', created_at: 1, native_id: '2' };
  writeFileSync(file, JSON.stringify({ ...receipt, operations: { first: reply } }));
  receive(binding, 2);
  await outcome(2).toMatchObject({ action: 'ack', record_only: true, skip_reason: 'confirmed_self_reply' });
  expect(runs()).toHaveLength(1);
});

test('a closed agent costs nothing, a deleted binding gets nothing', async () => {
  const { folder, bind, receive, launch, outcome, ...account } = await delivering();
  const status = join(folder, 'agent/status.json');
  const running = { gateway: { port: 1 }, rpc: { ok: true } };
  writeFileSync(status, JSON.stringify({ ...running, rpc: { ok: false } }));
  const [kept, deleted] = [bind(7), bind(8)];
  receive(kept, 1);
  receive(deleted, 2);
  const bridge = launch();
  await expect
    .poll(() => bridge.lines)
    .toContainEqual(expect.objectContaining({ error: 'openclaw_local_gateway_required' }));
  beginArtifactDeletion(account.statePath, account.configuration.device_id, deleted.origin.id);
  await bridge.confirmResolution(deleted.origin.id, 'delete-relationship');
  writeFileSync(status, JSON.stringify(running));
  await outcome(1).toMatchObject({ action: 'ack' });
  await outcome(2).toMatchObject({ action: 'fail', error: 'relationship_deleted' });
  expect(account.runs()).toHaveLength(1);
});

test.each(['closed', 'silent'] as const)('agents that are %s leave no sign of work behind', async (mode) => {
  const { set, bind, receive, launch, outcome } = await delivering();
  set(mode, true);
  for (const id of [1, 2]) receive(bind(id), id);
  const { lines } = launch();
  const works = () => lines.filter(({ module }) => module === 'openclaw').map(({ status }) => status);
  await expect.poll(works).toContain('executing');
  if (mode === 'silent') for (const id of [1, 2]) await outcome(id).toMatchObject({ action: 'uncertain' });
  await expect.poll(() => works().at(-1)).toBe('execution_finished');
});

test('an agent that only a deleted binding waited for is missed no more', async () => {
  const { folder, bind, receive, launch, clock, configuration, statePath } = await delivering();
  writeFileSync(join(folder, 'agent/status.json'), JSON.stringify({ rpc: { ok: false } }));
  const binding = bind(7);
  receive(binding, 1);
  const { lines, confirmResolution } = launch();
  const missing = 'openclaw_local_gateway_required';
  await expect.poll(() => lines).toContainEqual(expect.objectContaining({ module: 'delivery', error: missing }));
  clock.setWrong(2);
  const ofAgent = () => lines.filter(({ module }) => module === 'openclaw').map(({ status, error }) => status ?? error);
  await expect.poll(ofAgent).toEqual([missing]);
  beginArtifactDeletion(statePath, configuration.device_id, binding.origin.id);
  await confirmResolution(binding.origin.id, 'delete-relationship');
  await expect.poll(ofAgent).toEqual([missing, 'healthy']);
});

test('asked to finish, it waits for the agent, answers the desktop, and starts nothing more', async () => {
  const { set, bind, receive, launch, handedOver, outcome, runs } = await delivering();
  set('hold', true);
  const [first, other] = [bind(7), bind(8)];
  receive(first, 1);
  const bridge = launch();
  await handedOver(1);
  let ended = false;
  const drained = bridge.drain().then(() => (ended = true));
  receive(other, 2);
  await bridge.confirmResolution(other.origin.id, 'delete-relationship');
  await new Promise((done) => setTimeout(done, 700));
  expect(ended).toBe(false);
  set('hold', false);
  await drained;
  await outcome(1).toMatchObject({ action: 'ack' });
  expect(runs()).toHaveLength(1);
  expect(await bridge.ended).toEqual({ code: 0, signal: null });
});

test("a developer's debugger is no request to finish", async () => {
  const account = deliveringAccount();
  account.receive(account.bind(7), 1);
  account.launch({ NODE_OPTIONS: '--inspect=0' }, await hurriedBridge());
  await expect.poll(account.runs).toHaveLength(1);
});

test('commands of the desktop say in one word what is wrong', async () => {
  const { bind, command, conversations, saveConversations, statePath, partition } = await delivering();
  const { session_id, origin } = bind(7);
  expect(await command('check-session', session_id, 'main')).toBe('');
  expect(await command('check-session', session_id, 'other')).toBe('openclaw_session_owner_mismatch');
  expect(await command('check-session', 'gone', 'main')).toBe('original_session_not_found');
  conversations.push({ sessionId: session_id, key: 'agent:main:again' });
  saveConversations();
  expect(await command('check-session', session_id, 'main')).toBe('original_session_ambiguous');

  expect(await command('register', '--repo', 'acme/app', '--pr', '7', '--session', 's')).toBe('');
  expect(JSON.parse(readFileSync(statePath, 'utf8'))).toMatchObject({ links: { 'acme/app#7': { session: 's' } } });
  expect(await command('register', '--repo', 'acme/app', '--pr', 'x', '--session', 's')).toBe('invalid_origin_request');
  expect(await command('delete-relationship', origin.id, 'd', partition)).toBe('');
  expect(await command('unknown')).toBe('invalid_bridge_arguments');
});
