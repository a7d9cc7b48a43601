import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { atomicJSON } from '../../host/files.js';
import { createOperationCoordinator, desktopOperationPolicy } from './operation-coordinator.js';
import { createOperationLifecycle, type Dependencies } from './operation-lifecycle.js';

function setUp(deps: Partial<Dependencies> = {}) {
  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const resume = vi.fn();
  const lifecycle = createOperationLifecycle({
    operations,
    authorization: { drain: async () => {} },
    background: { stop: async () => {} },
    receiver: { stop: async () => {} },
    writers: async () => {},
    canResume: () => true,
    resume,
    ...deps,
  });
  return { operations, lifecycle, resume };
}

it('has on disk what a late plugin callback changed before the drain ends', async () => {
  const file = join(temporaryFolder(), 'profile.json');
  let writes = Promise.resolve();
  let callback: Promise<void> | undefined;
  const { operations, lifecycle } = setUp({
    receiver: {
      // The callback outlives the receiver, and its write outlives the callback.
      async stop() {
        // Starts while the window is open, so the closed admission lets it in, and `stop` returns
        // without waiting for it.
        callback = operations.run('origin', {}, async () => {
          await new Promise(setImmediate);
          writes = atomicJSON(file, { bound: true });
        });
      },
    },
    // Read only when called, after the drain: by then the callback has replaced the initial,
    // already resolved promise.
    writers: () => writes,
  });
  const reopen = await lifecycle.prepare('quit');
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ bound: true });
  expect(operations.admissionClosed).toBe(true);
  reopen();
  await callback;
});

it('waits for a callback that slipped in as its window closed', async () => {
  const writers = vi.fn(async () => {});
  const { operations, lifecycle } = setUp({ writers });
  const first = operations.acquire('origin');
  const preparing = lifecycle.prepare('quit');
  await new Promise(setImmediate);
  first();
  // The release has resolved the drain, but its continuation has not run yet, so the window is
  // still open for this synchronous call.
  const second = operations.acquire('origin');
  await new Promise(setImmediate);
  // The second drain, after the window has closed, is what holds the writers back here.
  expect(writers).not.toHaveBeenCalled();
  second();
  await preparing;
  expect(writers).toHaveBeenCalledOnce();
});

it('resumes the work after a failed drain', async () => {
  const failing = { stop: () => Promise.reject(new Error('receiver_stuck')) };
  const { operations, lifecycle, resume } = setUp({ receiver: failing });
  await expect(lifecycle.prepare('update')).rejects.toThrow('receiver_stuck');
  expect(operations.admissionClosed).toBe(false);
  expect(resume).toHaveBeenCalledOnce();
});

it('resumes the work of an account change with its release, when nothing is in the way any more', async () => {
  let stop = () => Promise.reject(new Error('receiver_stuck'));
  const { operations, lifecycle, resume } = setUp({ receiver: { stop: () => stop() } });
  // Resuming before the lease is released would fail this check, because an exclusive lease counts
  // as busy.
  resume.mockImplementation(() => expect(operations.connectionBusy).toBe(false));

  const failed = lifecycle.reserve('account-connect');
  await expect(failed.prepare()).rejects.toThrow('receiver_stuck');
  // The failed drain has reopened admission, but the reservation still holds its lease, so
  // resuming is left to the release.
  expect(resume).not.toHaveBeenCalled();
  failed();
  expect(resume).toHaveBeenCalledTimes(1);

  stop = () => Promise.resolve() as Promise<never>;
  const change = lifecycle.reserve('account-connect');
  await change.prepare();
  await expect(lifecycle.prepare('quit')).rejects.toThrow('connection_operation_in_progress');
  // The refused quit also tries to resume, and finds admission still closed by the account change.
  expect(resume).toHaveBeenCalledTimes(1);
  change();
  expect(resume).toHaveBeenCalledTimes(2);
});

it('drains only the receiver for a change of agents', async () => {
  const { operations, lifecycle } = setUp();
  const owner = operations.acquire('agent-access');
  // Never released: a drain that waited for more than registrations would hang on it.
  operations.acquire('preferences-write');
  await lifecycle.drainReceiver(owner);
  expect(operations.admissionClosed).toBe(false);
});
