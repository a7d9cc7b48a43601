/*
 * Runs the whole store against a scripted main process and checks what reaches the window state,
 * the toasts and the bridge. A test usually opens a store, loads or polls it, changes the script,
 * and polls again. Held requests let an answer arrive after something newer, which is how the
 * rules against late answers are tried. Expected versions and call counts build on the steps
 * before them, so the order of the steps within a test matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { watch } from 'vue';
import { integration } from '../../test/support/window/scripted/agent-data.js';
import { fail, scriptedMain } from '../../test/support/window/scripted/main-process.js';
import type { WindowStateName } from '../../test/support/window/scripted/states.js';
import { createStore } from './store.js';

/**
 * Gives every test its own script, storage and toasts. The store is stopped when the test ends,
 * also when it fails.
 */
function open(state: WindowStateName = 'home') {
  const scripted = scriptedMain(state);
  const stored = new Map<string, string>();
  const toasts = { success: vi.fn(), error: vi.fn(), dismiss: vi.fn() };
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const store = createStore({ bridge: scripted.tavirn, toasts, storage });
  onTestFinished(() => store.stop());
  return { ...store, scripted, toasts, stored, count: (name: string) => counted(scripted.calls, name) };
}

/**
 * A call is recorded as the bridge method followed by its arguments, so a name can be a method
 * like `start` or a path like `/api/v1/state` in second place.
 */
const counted = (calls: unknown[][], name: string) =>
  calls.filter((call) => call[0] === name || call[1] === name).length;

/** A request that is answered when the test says so. */
function held<Answer>() {
  // A promise runs its executor at once, so `settle` is set before it is spread below.
  let settle!: { resolve(answer: Answer): void; reject(error: unknown): void };
  const answer = new Promise<Answer>((resolve, reject) => (settle = { resolve, reject }));
  return { answer, ...settle };
}

test('the initial load fills the window for the account, and stops at the status where there is none', async () => {
  const home = open();
  await home.loadInitialState();
  const { state } = home;
  expect(state.initialized).toBe(true);
  expect(state.usage?.usage?.events).toBe(1284);
  expect(state.rules?.revision).toBe(4);
  expect(state.recent).toHaveLength(5);
  expect(home.configured.value).toBe(true);
  expect([state.loading, state.errors]).toEqual([{}, {}]);

  for (const alone of ['signin', 'maintenance'] as const) {
    const other = open(alone);
    await other.loadInitialState();
    // The whole list is compared: without a usable account, not one request beyond the status may
    // go out.
    expect(other.scripted.calls).toEqual([['status']]);
    expect(other.state.initialized).toBe(true);
  }
});

test('a login that is confirmed later changes nothing but what waited for it', async () => {
  const { state, loadInitialState, pollStatus, scripted } = open('checking');
  const loading = loadInitialState();
  await expect.poll(() => state.initialized).toBe(true);
  // `loginChecking` isn't among the fields that the status gate compares, so its change must leave
  // the version and the chosen page alone while the load still completes.
  const { version } = state;
  state.page = 'records';
  scripted.update({ loginChecking: false });
  await Promise.all([loading, pollStatus()]);
  expect(state).toMatchObject({ version, page: 'records', status: { loginChecking: false }, errors: {} });
  expect(state.recent).toHaveLength(5);
});

test('what an account asked for is dropped when it is answered after a change of account', async () => {
  const { state, loadInitialState, pollStatus, run, refreshUsage, scripted, toasts } = open();
  await loadInitialState();
  const usage = held<object>();
  const command = held<object>();
  // Both requests begin under the first account. The script is changed only afterwards, so the
  // usage read stays tied to the held answer while the reads of the second account are answered at
  // once.
  scripted.answer('api', () => usage.answer);
  const slowRead = refreshUsage();
  const slowCommand = run('slow', () => command.answer, '已保存').catch(() => 'failed');
  scripted.answer('api', () => ({ items: [] }));
  scripted.update({ authorizationRevision: 9, changeScope: 'B', accountScope: 'b' });
  state.page = 'records';
  await pollStatus();
  const { usage: newUsage, version } = state;

  // The old answers arrive only now, one as a success and one as a failure, because both ways
  // could write into the new account's state.
  usage.resolve({ usage: { events: 1 } });
  command.reject(new Error('service_timeout'));
  await slowRead;
  expect(await slowCommand).toBe('failed');
  // The first status counts as a change too, since it meets an empty record: 1 for the load, 2 for
  // the new account.
  expect(version).toBe(2);
  expect(state.page).toBe('home');
  // Compares identity, so the object must be the very one that stood there before the late answer
  // came.
  expect(state.usage).toBe(newUsage);
  expect(state.busy).toEqual({});
  expect(state.errors).toEqual({});
  expect(toasts.error).not.toHaveBeenCalled();
});

test('only account, login or service make the window start afresh', async () => {
  const { state, pollStatus, generation, scripted } = open();
  // Moves the generation from 0 to 1, as an empty status differs from the first record.
  await pollStatus();
  state.page = 'agents';
  // None of these fields identifies the account, login or service, so the open page survives.
  scripted.update({ running: false, paused: true, runtimes: [] });
  await pollStatus();
  expect([state.page, generation()]).toEqual(['agents', 1]);
  scripted.update({ authorizationRevision: 3 });
  await pollStatus();
  expect([state.page, generation(), state.version]).toEqual(['home', 2, 2]);
});

test('a status changes only what it says anew', async () => {
  const { state, loadInitialState, pollStatus, scripted } = open();
  await loadInitialState();
  // Synchronous watchers record each replaced field. `runtimes` must not show up: its content is
  // the same, and the gate compares content, not just identity.
  const renewed: string[] = [];
  for (const name of ['runtimes', 'paused', 'pluginUpdate'] as const) {
    const stop = watch(
      () => state.status[name],
      () => renewed.push(name),
      { flush: 'sync' },
    );
    onTestFinished(stop);
  }
  scripted.update({ paused: true, pluginUpdate: undefined });
  await pollStatus();
  expect(renewed.sort()).toEqual(['paused', 'pluginUpdate']);
  expect(state.status).toMatchObject({ paused: true, pluginUpdate: undefined });
});

test('an older status keeps what a plugin command has answered since', async () => {
  const { state, pollStatus, scripted } = open();
  scripted.update({ integrationOperation: { revision: 5 }, integration: { installed: true } });
  await pollStatus();
  // Revision 4 is older than 5, so the integration fields are kept from the known status, while
  // `busy` is still taken from the new one.
  scripted.update({ integrationOperation: { revision: 4 }, integration: { installed: false }, busy: true });
  await pollStatus();
  expect(state.status).toMatchObject({ integrationOperation: { revision: 5 }, integration: { installed: true } });
  expect(state.status.busy).toBe(true);
});

test('a command runs once at a time, and tells how it went', async () => {
  const { state, action, run, toasts, loadInitialState } = open();
  await loadInitialState();
  const first = held<string>();
  const running = run('save', () => first.answer, '已保存');
  const second = vi.fn();
  // A second run under the same name resolves to undefined without calling its function; it
  // neither waits nor queues.
  expect(await run('save', second)).toBeUndefined();
  expect(second).not.toHaveBeenCalled();
  expect(state.busy.save).toBe(true);
  first.resolve('done');
  expect(await running).toBe('done');
  expect(toasts.success).toHaveBeenCalledTimes(1);

  // A cancelled dialog is no success, so the count stays at 1.
  await run('save', async () => ({ canceled: true }), '已保存');
  expect(toasts.success).toHaveBeenCalledTimes(1);

  // `action` notes the failure under the command's name, shows it and resolves to null, whereas
  // `run` hands the error on to its caller. A code without a text of its own is shown as it is.
  expect(await action('save', async () => fail('some_new_code'))).toBeNull();
  expect(state.errors.save).toBe('some_new_code');
  expect(toasts.error).toHaveBeenCalledWith('some_new_code');
});

test('a status that keeps failing says so once, until it could be read again', async () => {
  const { action, pollStatus, loadInitialState, scripted, toasts } = open();
  await loadInitialState();
  const poll = () => action('status', pollStatus);
  // Three failed polls per round give one toast. The good poll at the end of the first round arms
  // it again, which makes the total 2 after the second.
  for (const rounds of [1, 2]) {
    scripted.answer('status', () => fail('desktop_startup_failed'));
    await poll();
    await poll();
    await poll();
    expect(toasts.error).toHaveBeenCalledTimes(rounds);
    scripted.answer('status', () => scripted.status);
    await poll();
  }
});

test('a problem of the receiver is shown once while it lasts, and never beside the home page', async () => {
  const { state, pollStatus, loadInitialState, scripted, toasts } = open('failed');
  await loadInitialState();
  // The home page is open after the load and shows the problem itself.
  expect(toasts.error).not.toHaveBeenCalled();

  state.page = 'agents';
  for (let polls = 0; polls < 10; polls++) await pollStatus();
  expect(toasts.error).toHaveBeenCalledTimes(1);
  // The toast's button has to lead to the diagnostics of the bridge.
  const options = toasts.error.mock.calls[0]![1];
  options.action.onClick();
  expect(state.diagnosticsRequest).toEqual({ task: '', result: null, module: 'bridge' });

  // A new reason makes it another problem: the old toast is taken away and a second one appears.
  scripted.update({ runtimeError: 'another_reason' });
  await pollStatus();
  expect(toasts.dismiss).toHaveBeenCalledWith('receiver-problem');
  expect(toasts.error).toHaveBeenCalledTimes(2);

  // The receiver runs again, only degraded, and that is not worth a third toast.
  scripted.update({ runtimeError: '', running: true, pushState: 'degraded' });
  await pollStatus();
  expect(toasts.error).toHaveBeenCalledTimes(2);
});

test('the end of maintenance reloads the window', async () => {
  const { state, pollStatus, scripted, count } = open();
  await pollStatus();
  // Kept so that the very record from before the maintenance can end it.
  const normal = scripted.status;
  scripted.answer('status', () => ({ ...scriptedMain('maintenance').status }));
  await pollStatus();
  expect(state.snapshot).toBeNull();
  // Counted during the maintenance, so that the one additional read can only come from its end.
  const reads = count('/api/v1/state');
  scripted.answer('status', () => normal);
  await pollStatus();
  expect(state.snapshot).not.toBeNull();
  expect(count('/api/v1/state')).toBe(reads + 1);
});

test('the connections are read again when a hint came during the read, not when somebody merely insists', async () => {
  const { refreshConnections, loadInitialState, scripted, count } = open();
  await loadInitialState();
  const before = count('/api/v1/state');
  // The load has just read the connections, so unforced calls are content with what is there.
  await Promise.all([refreshConnections(), refreshConnections()]);
  expect(count('/api/v1/state')).toBe(before);
  await Promise.all([refreshConnections({ force: true }), refreshConnections({ force: true })]);
  expect(count('/api/v1/state')).toBe(before + 1);

  const first = held<object>();
  scripted.answer('api', () => first.answer);
  const reading = refreshConnections({ force: true });
  // Two hints during one read ask for a single further pass. With the forced read above, that
  // makes 1 + 1 + 1 = 3 more than at the start.
  const hinted = [refreshConnections({ invalidated: true }), refreshConnections({ invalidated: true })];
  scripted.answer('api', () => ({ repositories: {} }));
  first.resolve({});
  await Promise.all([reading, ...hinted]);
  expect(count('/api/v1/state')).toBe(before + 3);
});

test('what is shown grows old by the time that passes, also after the clock was set back', async () => {
  // Only the two clocks are faked; real timers go on, so nothing that waits for one gets stuck.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { refreshConnections, loadInitialState, count } = open();
  await loadInitialState();
  const before = count('/api/v1/state');
  // By the wall clock the connections would now be eight hours younger than new, and would stay
  // unread for as long. The age has to come from the monotonic clock, which doesn't jump back.
  vi.setSystemTime(Date.now() - 8 * 3_600_000);
  await refreshConnections();
  expect(count('/api/v1/state')).toBe(before);
  // Thirty seconds that really pass are enough to make them old.
  vi.advanceTimersByTime(30_000);
  await refreshConnections();
  expect(count('/api/v1/state')).toBe(before + 1);
});

test('rules that were written meanwhile stand against an older answer', async () => {
  const { state, readAgentRules, writeAgentRules, loadInitialState, scripted } = open();
  await loadInitialState();
  const slow = held<object>();
  scripted.answer('agentRules', () => slow.answer);
  const reading = readAgentRules({ force: true });
  // The read has already taken the held answer, so this one goes to the write.
  scripted.answer('agentRules', () => ({ revision: 6 }));
  await writeAgentRules({ action: 'save' });
  slow.resolve({ revision: 5 });
  // The reader, too, gets revision 6: the late answer is neither stored nor handed out.
  expect(await reading).toEqual({ revision: 6 });
  expect(state.rules).toEqual({ revision: 6 });
});

test('an update command stands against a status that was asked for before it', async () => {
  const { state, readApplicationUpdate, applicationUpdateAction, scripted } = open();
  const slow = held<object>();
  // Holds back only the status, so the command that starts second is answered first.
  scripted.answer('update', ({ action }) => (action === 'status' ? slow.answer : { state: 'downloading' }));
  const reading = readApplicationUpdate();
  await applicationUpdateAction('download');
  slow.resolve({ state: 'available' });
  await reading;
  expect(state.applicationUpdate).toEqual({ state: 'downloading' });
});

test('receiving is switched with the request that fits, and only once everything is set up', async () => {
  const ready = open('stopped');
  await ready.loadInitialState();
  await ready.toggleReceiving();
  expect(ready.count('start')).toBe(1);
  // The same control now offers the opposite request, which shows that the new status has reached
  // the store.
  expect(ready.receivingControlState.value.method).toBe('stop');

  const fresh = open('quickstart');
  await fresh.loadInitialState();
  await fresh.toggleReceiving();
  // With the setup unfinished, the switch must not complete it behind the user's back.
  expect(fresh.count('completeSetup')).toBe(0);
});

test('a plugin that has an update offers it instead of reloading, and a failed reload tells its stage until the plugin works', async () => {
  const { state, reloadPlugin, pollStatus, scripted, count } = open();
  scripted.update({ pluginUpdate: { available: true } });
  // The store has to read the status first, as it decides by the update it knows of.
  await pollStatus();
  await reloadPlugin();
  expect(state.pluginUpdateOpen).toBe(true);
  expect(count('agentIntegration')).toBe(0);

  scripted.update({ pluginUpdate: null });
  await pollStatus();
  const operation = { revision: 3, error: 'openclaw_plugin_reload_failed' };
  // The reload itself fails, but the separate `operation` request succeeds and tells how far it
  // came.
  scripted.answer('agentIntegration', ({ action }) =>
    action === 'operation' ? operation : fail('openclaw_plugin_reload_failed'),
  );
  await reloadPlugin();
  expect(state.status.integrationOperation).toEqual(operation);
  expect(state.errors.integration).toBeTruthy();

  // Revision 4 is newer than the failed 3, so the gate accepts it. It carries no error and a
  // working integration, and that change from broken to working clears the remembered error.
  scripted.update({ agent: '/usr/bin/openclaw', integration, integrationOperation: { revision: 4 } });
  await pollStatus();
  expect(state.errors).toEqual({});
});
