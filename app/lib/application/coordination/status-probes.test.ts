/*
 * Tests how refreshes of the runtime rows are shared, discarded and kept apart by account. The
 * summaries are held open until a test releases them with `summary`, so an account or its record
 * can change while a refresh is under way. `names` then shows what the snapshot gives out at that
 * moment.
 */
import { expect, it, vi } from 'vitest';
import { Failure } from '../../contracts/failure.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import type { ProfileView } from '../../contracts/profile.js';
import { createStatusProbes, type Dependencies } from './status-probes.js';

/** Each summary has one row, named after the runtimes record it was made of. */
function setUp(deps: Partial<Dependencies> = {}) {
  const runtimes = (name: string) => ({ [name]: { runtime: name } });
  const account = { epoch: 1, profile: { runtimes: runtimes('first') } as unknown as ProfileView | null };
  const login = { connected: true, rejected: false, revision: 1 };
  const summaries: (() => void)[] = [];
  const changed = vi.fn();
  const pluginCheck = vi.fn(async () => {});
  const probes = createStatusProbes({
    account,
    loginSession: { state: login, ensure: async () => {} },
    async runtimeSummary(record) {
      // Holds the read until `summary` releases the oldest one. The row names come from the record
      // passed in, not from the one current at release.
      await new Promise<void>((resolve) => void summaries.push(resolve));
      return Object.keys(record ?? {}).map((runtime) => ({ runtime }) as RuntimeRow);
    },
    pluginUpdates: { check: pluginCheck },
    nativeUpdates: { probe: () => {} },
    accountBinding: () => 'binding',
    eligible: () => true,
    installationRunning: () => false,
    inspectAgent: () => {},
    changed,
    ...deps,
  });
  // Sets a new object, and the probes compare by identity, so even a repeated name would count as
  // a change.
  const use = (name: string) => (account.profile = { runtimes: runtimes(name) } as unknown as ProfileView);
  const summary = async () => {
    await expect.poll(() => summaries).not.toHaveLength(0);
    summaries.shift()!();
  };
  const names = () => probes.snapshot().runtimes.map(({ runtime }) => runtime);
  return { ...probes, account, login, use, summary, names, summaries, changed, pluginCheck };
}

it('makes one refresh for everybody, with the update checks that only the second asked for', async () => {
  const { refresh, summary, names, summaries, pluginCheck } = setUp();
  const both = [refresh({ updates: false }), refresh()];
  await summary();
  await Promise.all(both);
  // One release was enough for both callers, so the second did not start a read of its own.
  expect(summaries).toHaveLength(0);
  expect(names()).toEqual(['first']);
  expect(pluginCheck).toHaveBeenCalledOnce();
});

it('drops a result that the runtimes have overtaken, and gives a joined caller the new one', async () => {
  const { refresh, use, summary, names, summaries, changed } = setUp();
  const first = refresh({ updates: false });
  const joined = refresh({ updates: false });
  await expect.poll(() => summaries).toHaveLength(1);
  // Changes the record after the first read began. That result fails the `current` check, so
  // nothing is accepted or announced, and the joined caller starts a second read that has to be
  // released too.
  use('second');
  await summary();
  await first;
  expect(changed).not.toHaveBeenCalled();
  await summary();
  expect((await joined).runtimes).toEqual([{ runtime: 'second' }]);
  use('third');
  expect(names()).toEqual([]);
});

it('keeps the result of one account from the next', async () => {
  const { refresh, account, summary, names } = setUp();
  const earlier = refresh();
  await summary();
  await earlier;
  // The record is still the same object; the epoch alone withholds the rows.
  account.epoch++;
  expect(names()).toEqual([]);
});

it('forgives an inspection that an agent overtook, but no other failure', async () => {
  // Read at each inspection, so changing it later affects the next refresh.
  let failure = 'connection_operation_in_progress';
  const { refresh, summary, names } = setUp({ inspectAgent: () => Promise.reject(new Failure(failure)) });
  const forgiven = refresh();
  await summary();
  await forgiven;
  expect(names()).toEqual(['first']);
  failure = 'openclaw_probe_failed';
  const failed = refresh();
  await summary();
  await expect(failed).rejects.toThrow('openclaw_probe_failed');
});

it('does nothing while probing is not allowed', async () => {
  const { refresh, summaries } = setUp({ eligible: () => false });
  // Would hang if a read were started, since nobody releases a summary here.
  await refresh();
  expect(summaries).toHaveLength(0);
});
