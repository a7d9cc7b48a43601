import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { Off, ShellUpdater, UpdaterEvent } from '../../../shell/shell.js';
import { createUpdates, type Dependencies } from './updates.js';

function setUp({ distribution = 'release', feed = true, ...deps }: SetUp = {}) {
  const clock = heldClock();
  const resourcesFolder = temporaryFolder();
  if (feed) writeFileSync(join(resourcesFolder, 'app-update.yml'), 'url: https://updates.test\n');
  const listeners: Record<string, () => void> = {};
  const listen = (name: string, listener: () => void): Off => {
    listeners[name] = listener;
    return () => delete listeners[name];
  };
  let tell: (event: UpdaterEvent) => void = () => {};
  const auto = {
    downloadByItself: true,
    installAtQuit: true,
    check: vi.fn(async () => {}),
    download: vi.fn(async () => {}),
    installAndReopen: vi.fn(),
    on(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  } satisfies ShellUpdater;
  const spies = {
    drain: vi.fn(async () => {}),
    onInstallFailure: vi.fn(),
    changed: vi.fn(),
    log: vi.fn(async () => {}),
  };
  const updates = createUpdates({
    shell: {
      app: {
        packaged: true,
        resourcesFolder,
        executable: process.execPath,
        on: (event, listener) => listen(event, listener as () => void),
      },
      power: { resumed: (listener) => listen('resumed', listener) },
      updater: () => auto,
    },
    metadata: { tavirnDistribution: distribution, tavirnBuildID: 'build 7' },
    timers: clock.timers,
    now: clock.now,
    ...spies,
    ...deps,
  });
  const offer = () =>
    tell({ type: 'available', version: '2.0.0', releaseNotes: [{ note: '<b>New</b>' }, { note: 'Fast' }] });
  return { ...spies, updates, clock, auto, listeners, offer, tell: (event: UpdaterEvent) => tell(event) };
}
type SetUp = { distribution?: string; feed?: boolean } & Partial<Dependencies>;

const retry = '更新未完成，请重试。';

it('applies an offered update by itself', async () => {
  const { updates, auto, offer, tell, clock, drain } = setUp();
  expect([auto.downloadByItself, auto.installAtQuit]).toEqual([false, false]);
  offer();
  expect(await updates.command()).toMatchObject({ state: 'available', version: '2.0.0', notes: 'New\nFast' });
  expect((await updates.command({ action: 'apply' })).state).toBe('downloading');
  await expect(updates.command({ action: 'install' })).rejects.toThrow('update_not_downloaded');
  tell({ type: 'progress', percent: 40 });
  expect(await updates.command()).toMatchObject({ version: '2.0.0', progress: 40 });
  tell({ type: 'downloaded' });
  await updates.command({ action: 'apply' });
  await clock.settle();
  expect(drain).toHaveBeenCalledOnce();
  expect(auto.installAndReopen).toHaveBeenCalledOnce();
  expect((await updates.command()).state).toBe('installing');
});

it('keeps the downloaded update when the work cannot be drained', async () => {
  const { updates, auto, offer, tell, onInstallFailure, log } = setUp({
    drain: () => Promise.reject(new Error('receiver_stuck')),
  });
  offer();
  await updates.command({ action: 'download' });
  tell({ type: 'downloaded' });
  await expect(updates.command({ action: 'download' })).rejects.toThrow('update_not_available');
  expect(await updates.command({ action: 'install' })).toMatchObject({
    state: 'downloaded',
    message: retry,
    failed: true,
  });
  expect(auto.installAndReopen).not.toHaveBeenCalled();
  expect(onInstallFailure).toHaveBeenCalledOnce();
  const details = { error: 'application_update_failed', reason: 'receiver_stuck' };
  expect(log).toHaveBeenCalledWith('update', '更新未完成', details);
});

it('opens what the drain has closed when the updater fails during it', async () => {
  let drained!: () => void;
  const drain = () => new Promise<void>((resolve) => (drained = resolve));
  const { updates, auto, tell, onInstallFailure } = setUp({ drain });
  tell({ type: 'downloaded' });
  const installing = updates.command({ action: 'install' });
  tell({ type: 'error', error: new Error('disk_full') });
  onInstallFailure.mockClear();
  drained();
  await installing;
  expect(onInstallFailure).toHaveBeenCalledOnce();
  expect(auto.installAndReopen).not.toHaveBeenCalled();
});

it('counts a failure once that the updater tells twice', async () => {
  const { updates, auto, offer, tell, log } = setUp();
  const fail = async () => {
    tell({ type: 'error', error: new Error('offline') });
    throw new Error('offline');
  };
  auto.check.mockImplementation(fail);
  expect(await updates.command({ action: 'check' })).toMatchObject({ state: 'error', message: retry });
  expect(log).toHaveBeenCalledTimes(1);

  offer();
  await updates.command({ action: 'download' });
  tell({ type: 'downloaded' });
  auto.installAndReopen.mockImplementation(() => {
    tell({ type: 'error', error: new Error('disk_full') });
    throw new Error('disk_full');
  });
  expect((await updates.command({ action: 'install' })).state).toBe('downloaded');
});

it('looks for updates now and then', async () => {
  const { updates, auto, offer, listeners, clock } = setUp();
  const minutes = (count: number) => clock.advance(count * 60_000);
  const checks = () => auto.check.mock.calls.length;
  await clock.advance(999);
  expect(checks()).toBe(0);
  await clock.advance(1);
  expect(checks()).toBe(1);
  await minutes(4);
  listeners.windowFocused!();
  await minutes(2);
  listeners.resumed!();
  expect(checks()).toBe(2);
  await minutes(29);
  updates.checkInBackground!();
  expect(checks()).toBe(2);
  await minutes(1);
  updates.checkInBackground!();
  expect(checks()).toBe(3);

  offer();
  await minutes(60);
  updates.checkInBackground!();
  expect(checks()).toBe(3);
  await updates.command({ action: 'check' });
  expect(checks()).toBe(4);
  updates.dispose!();
  expect(listeners).toEqual({});
});

it.each<SetUp>([{ distribution: 'qa' }, { feed: false }])('leaves the build %j to the user', async (build) => {
  const { updates, clock } = setUp(build);
  expect(await updates.command({ action: 'anything' })).toMatchObject({ manual: true, buildID: 'build 7' });
  expect([updates.available(), clock.pending]).toEqual([false, 0]);
});
