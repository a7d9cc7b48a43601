/*
 * Tests how a maintenance status is followed and how its changes are acted on. The monitor gets a
 * read that the test answers by hand or lets fail; the reactions get spies and a cache file. The
 * last test joins the two by passing the reactions' changed to the monitor, so there the order of
 * reports decides which spies have been called.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { Log } from '../../contracts/log.js';
import { unknownStatus } from '../../domain/account/service-status.js';
import { createLogger } from '../../host/activity-log.js';
import { createMaintenanceReactions, createServiceMonitor } from './service-monitor.js';

const normal = { ...unknownStatus, version: 3 };

test('a refusal beats a status read that was already under way', async () => {
  let answer = (_report: unknown) => {};
  const read = vi.fn(() => new Promise((done) => (answer = done)));
  const changed = vi.fn();
  const monitor = createServiceMonitor({ read, changed });
  monitor.observe(normal);
  const check = monitor.check();
  expect(monitor.check()).toBe(check);
  monitor.interrupted();
  // The read began when no refusal had been counted and ends after one, so this answer is dropped
  // although its version is higher.
  answer({ ...normal, version: 4 });
  await check;
  expect(monitor.state()).toEqual({ ...normal, phase: 'maintenance', messages: null });
  // Once for the first report and once for the refusal; the dropped answer adds no third call.
  expect(changed).toHaveBeenCalledTimes(2);

  // The finished check has cleared the shared promise, so this one reads anew. The read is called
  // before check returns, which means answer already belongs to the second promise.
  const next = monitor.check();
  answer({ ...normal, version: 4 });
  await next;
  expect(monitor.state()).toMatchObject({ phase: 'normal', version: 4 });
});

test('a check that fails changes nothing and lets the next one try', async () => {
  const read = vi.fn(() => {
    // Thrown synchronously, but inside an async function, so check sees a rejection and swallows
    // it.
    throw new Error('offline');
  });
  const monitor = createServiceMonitor({ read, changed: vi.fn() });
  await monitor.check();
  await monitor.check();
  expect(read).toHaveBeenCalledTimes(2);
  expect(monitor.state()).toBe(unknownStatus);
});

const reactionDeps = (cacheFile: string) => ({
  cacheFile: () => cacheFile,
  active: () => false,
  cancelAuthorization: vi.fn(),
  stopReceiver: vi.fn(async () => {}),
  origin: 'https://service.example',
  updateTray: vi.fn(),
  receiverChanged: vi.fn(),
  ended: vi.fn(),
  log: vi.fn(async () => {}) as Log,
});

test('a folder that takes neither cache nor log harms nothing else', async () => {
  const unhandled = vi.fn();
  process.on('unhandledRejection', unhandled);
  onTestFinished(() => void process.off('unhandledRejection', unhandled));
  // A device file is no folder, so a path below it fails with ENOTDIR, for the log as for the
  // cache.
  const log = createLogger(
    () => '/dev/null',
    () => [],
  );
  const reactions = createMaintenanceReactions({ ...reactionDeps('/dev/null/status.json'), log });
  reactions.changed(normal, unknownStatus);
  await reactions.drain();
  await expect(log('runtime', 'after it')).rejects.toThrow('ENOTDIR');
  // Node reports unhandled rejections once the microtasks have run, so a timer turn has to pass
  // before the spy can be judged.
  await new Promise((done) => setTimeout(done));
  expect(unhandled).not.toHaveBeenCalled();
});

test('maintenance stops the work of its own accounts only, and is remembered', async () => {
  const cacheFile = join(temporaryFolder(), 'status.json');
  let active = false;
  const deps = { ...reactionDeps(cacheFile), active: () => active };
  const reactions = createMaintenanceReactions(deps);
  expect(await reactions.cached()).toBeNull();
  const monitor = createServiceMonitor({ read: async () => {}, changed: reactions.changed });
  monitor.interrupted();
  expect(deps.updateTray).toHaveBeenCalledOnce();
  expect(deps.stopReceiver).not.toHaveBeenCalled();

  monitor.observe(normal);
  active = true;
  monitor.interrupted();
  // The phase before this report is already maintenance, so a new message must not stop the
  // receiver a second time.
  monitor.observe({ ...monitor.state(), message: 'Back soon.' });
  expect(deps.stopReceiver).toHaveBeenCalledOnce();
  expect(deps.cancelAuthorization).toHaveBeenCalledOnce();
  await reactions.drain();
  expect(await reactions.cached()).toEqual(monitor.state());
  // Reads the same cache file, but the origin stored in it is another one, so the status counts
  // for nothing.
  const elsewhere = createMaintenanceReactions({ ...deps, origin: 'https://other.example' });
  expect(await elsewhere.cached()).toBeNull();
});
