import { expect, onTestFinished, test, vi } from 'vitest';
import { heldClock } from '../../../test/support/clock.js';
import { fail, scriptedMain } from '../../../test/support/window/scripted/main-process.js';
import type { WindowStateName } from '../../../test/support/window/scripted/states.js';
import { createStore } from '../store.js';
import { createShellRoutine } from './routine.js';

function start(state: WindowStateName, prepare?: (scripted: ReturnType<typeof scriptedMain>) => void) {
  const scripted = scriptedMain(state);
  prepare?.(scripted);
  const clock = heldClock();
  const toasts = { success: vi.fn(), error: vi.fn(), dismiss: vi.fn() };
  const page = { refresh: vi.fn(), refreshCloud: vi.fn(), resume: vi.fn(), fallback: vi.fn() };
  const store = createStore({ bridge: scripted.tavirn, toasts, storage: localStorage, now: clock.now });
  const routine = createShellRoutine({ store, timers: clock.timers, now: clock.now, page: () => page });
  onTestFinished(() => {
    routine.stop();
    store.stop();
    expect(clock.pending).toBe(0);
  });
  const started = routine.start();
  const reads = (endpoint: string) => scripted.calls.filter((call) => String(call[1]).startsWith(endpoint)).length;
  return { ...store, scripted, clock, routine, toasts, page, started, reads };
}

test('a slow start is silent for three seconds, then says what it waits for', async () => {
  let phase = 'keychain';
  let answer!: (status: unknown) => void;
  const { routine, clock, scripted, state, started } = start('home', (bridge) => {
    bridge.answer('status', () => new Promise((resolve) => (answer = resolve)));
    bridge.answer('startupStatus', () => phase);
  });
  const { startup } = routine;
  await clock.advance(2999);
  expect(startup.shown).toBe(false);
  await clock.advance(1);
  expect(startup).toEqual({ phase: 'keychain', shown: true });
  phase = 'records:40';
  await clock.advance(250);
  expect(startup).toMatchObject({ phase: 'records', percent: '40' });
  phase = 'ready';
  await clock.advance(250);
  expect(startup.phase).toBe('records');

  answer(scripted.status);
  await started;
  expect(state.initialized).toBe(true);
  const asked = scripted.calls.filter(([name]) => name === 'startupStatus').length;
  await clock.advance(1000);
  expect(scripted.calls.filter(([name]) => name === 'startupStatus')).toHaveLength(asked);
});

test('a start whose first read failed goes on by itself when the status can be read again', async () => {
  const { state, clock, started, scripted, toasts, action, api } = start('signin', (bridge) =>
    ['status', 'quit'].forEach((name) => bridge.answer(name, () => fail('service_timeout'))),
  );
  await started;
  expect([state.initialized, Boolean(state.errors.refresh)]).toEqual([false, true]);
  await clock.advance(5000);
  // The start-up screen says it, and the regular look at the status doesn't repeat it; a failed command still speaks.
  expect(toasts.error).not.toHaveBeenCalled();
  await action('quit', api.quit);
  expect(toasts.error).toHaveBeenCalledOnce();
  scripted.answer('status', () => scripted.status);
  await clock.advance(5000);
  expect(state.initialized).toBe(true);
});

test('each hint makes the window read what it concerns, and nothing for a page that is not shown', async () => {
  const { state, scripted, clock, started, reads } = start('home');
  await started;
  const after = async (hint: Parameters<typeof scripted.publish>[0], endpoint: string) => {
    const before = reads(endpoint);
    scripted.publish(hint);
    await clock.settle();
    return reads(endpoint) - before;
  };
  expect(await after('events.changed', '/api/v1/events')).toBe(1);
  expect(await after('usage.changed', '/api/v1/usage')).toBe(1);
  expect(await after('connections.changed', '/api/v1/state')).toBe(1);
  expect(await after('relationships.changed', '/api/')).toBe(0);
  state.page = 'records';
  expect(await after('events.changed', '/api/v1/events')).toBe(0);
});

test('looks after the shown page regularly and when the user comes back', async () => {
  const { state, clock, started, page, reads } = start('home');
  await started;
  await clock.advance(300_000);
  const before = reads('/api/v1/state');
  await clock.advance(5000);
  expect(reads('/api/v1/state')).toBe(before + 1);

  state.page = 'records';
  await clock.settle();
  await clock.advance(5000);
  expect(page.fallback).toHaveBeenCalledTimes(1);
  window.dispatchEvent(new Event('focus'));
  document.dispatchEvent(new Event('visibilitychange'));
  await clock.advance(100);
  expect(page.resume).toHaveBeenCalledTimes(1);
  window.dispatchEvent(new Event('online'));
  expect(page.refreshCloud).toHaveBeenCalledTimes(1);
});

test('what a service that was away could not answer is read when push is back, after a load that still waits', async () => {
  const { state, scripted, clock, started, routine } = start('home');
  await started;
  scripted.update({ pushState: 'degraded' });
  await clock.settle();
  const requests = ['/api/v1/usage', '/api/v1/state', '"account"'].map((part) =>
    scripted.hold(part, 'service_timeout'),
  );
  void routine.load();
  await clock.settle();
  scripted.update({ pushState: 'connected' });
  for (const request of requests) request.release();
  await clock.settle();
  expect(requests.every(({ asked }) => asked)).toBe(true);
  expect(state.errors).toEqual({});
});

test('what failed while push went on is soon read again, on every page', async () => {
  const { state, scripted, clock, started, routine } = start('home');
  await started;
  const requests = ['/api/v1/usage', '/api/v1/state'].map((part) => scripted.hold(part, 'service_timeout'));
  void routine.load();
  await clock.settle();
  for (const request of requests) request.release();
  await clock.settle();
  expect(Object.keys(state.errors).sort()).toEqual(['snapshot', 'usage']);
  state.page = 'agents';
  await clock.advance(35_000);
  expect(state.errors).toEqual({});
});

test('a bridge with only the older notifications is followed as well', async () => {
  let history!: (revision: number, preview: null) => void;
  const { clock, started, reads } = start('home', ({ tavirn }) => {
    delete (tavirn as Partial<typeof tavirn>).onChanged;
    tavirn.onHistoryChanged = (listener) => {
      history = listener;
      return () => {};
    };
  });
  await started;
  const before = reads('/api/v1/events');
  history(99, null);
  history(2, null);
  await clock.settle();
  expect(reads('/api/v1/events')).toBe(before + 1);
});
