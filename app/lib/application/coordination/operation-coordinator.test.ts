/*
 * Checks which operations may run side by side, how closing admission and draining interact, and
 * when a lease ends. Most tests use the real desktop policy, so the operation names stand for the
 * categories that the policy gives them. A lease acquired without being released stays held until
 * the end of its test; each table cell therefore gets a coordinator of its own.
 */
import { describe, expect, it, vi } from 'vitest';
import type { OperationCategory } from '../../contracts/operations.js';
import { createOperationCoordinator, desktopOperationPolicy } from './operation-coordinator.js';

const coordinator = () => createOperationCoordinator({ policy: desktopOperationPolicy });
const refused = 'connection_operation_in_progress';

/** Two names of each category, so that the rule against equal names stays out of the way where it can. */
const names: Record<OperationCategory, [held: string, next: string]> = {
  read: ['review-read', 'review-read'],
  independent: ['preferences-write', 'preferences-write'],
  write: ['setup', 'rules-write'],
  exclusive: ['configuration', 'account-connect'],
  installation: ['openclaw-integration', 'openclaw-integration'],
  platform: ['platform-authorization', 'platform-authorization'],
  callback: ['binding-sync', 'origin'],
  legacy: ['legacy-register', 'legacy-register'],
};

describe('admission', () => {
  // The order of the keys in `names` is the order of the columns below, so the two must change
  // together.
  const columns = Object.keys(names) as OperationCategory[];
  it.each([
    // held:     read independent write exclusive installation platform callback legacy
    ['read', '        -    -         -    x        -            -       -       -'],
    ['independent', ' -    -         -    -        -            -       -       -'],
    ['write', '       -    -         -    x        -            -       -       -'],
    ['exclusive', '   -    -         -    x        x            x       x       x'],
    ['installation', '-    -         -    x        x            x       x       x'],
    ['platform', '    -    -         -    x        x            x       x       x'],
    ['callback', '    -    -         -    x        x            x       x       x'],
    ['legacy', '      -    -         -    x        -            -       -       -'],
  ] as const)('%s beside each category', (category, row) => {
    // Each row is the category that asks, each column the one already held: `x` in the `read` row
    // under `exclusive` means that a read is refused while an exclusive operation runs.
    const expected = row.trim().split(/ +/);
    const found = columns.map((held) => {
      const operations = coordinator();
      operations.acquire(names[held][0]);
      try {
        operations.acquire(names[category][1]);
        return '-';
      } catch {
        return 'x';
      }
    });
    expect(found).toEqual(expected);
  });

  it('refuses a second lease of the same name unless the policy allows it', () => {
    // With `independent` for each name no category stands in the way, which leaves the names as
    // the only ground for refusal.
    const operations = createOperationCoordinator({
      policy: (name) => ({ category: 'independent', concurrent: name === 'many' }),
    });
    operations.acquire('many');
    operations.acquire('many');
    operations.acquire('one');
    expect(() => operations.acquire('one')).toThrow(refused);
  });

  it('opens only when every holder has let go', () => {
    const operations = coordinator();
    const owner = operations.acquire('account-connect');
    const first = operations.closeAdmission('account-connect', { owner });
    // Without an owner that holds a lease, nobody can join a closure that exists already.
    expect(() => operations.closeAdmission('quit')).toThrow(refused);
    const second = operations.closeAdmission('account-connect', { owner });
    first();
    // A repeated call must not count again: two holders minus one leaves one, so admission stays
    // closed until `second()`.
    first();
    expect(() => operations.acquire('preferences-write')).toThrow(refused);
    second();
    // Succeeds although `account-connect` is still held, since independent work is refused beside
    // nothing.
    operations.acquire('preferences-write');
  });
});

it('admits trusted callbacks while a transition drains, and waits for them', async () => {
  const operations = coordinator();
  const owner = operations.acquire('account-connect');
  operations.closeAdmission('account-connect', { owner });
  // The name alone is not enough: the exception needs an open window.
  expect(() => operations.acquire('origin')).toThrow(refused);

  const drained = vi.fn();
  let late: (() => void) | undefined;
  const draining = operations.allowTrustedCallbacks(
    async () => {
      // Admitted beside the exclusive lease only because that lease owns the window and is left
      // out of the comparison.
      const running = operations.acquire('origin');
      const drain = operations.drain({ exclude: owner }).then(drained);
      // The window of another drain by the same owner must not end this one's exception.
      await operations.allowTrustedCallbacks(async () => {}, { exclude: owner });
      // Taken before `running()` is released, so the drain has no moment at which it could finish.
      late = operations.acquire('legacy-register');
      running();
      // `binding-sync` is a callback too, but its rule is not trusted, so the closed admission
      // applies to it.
      expect(() => operations.acquire('binding-sync')).toThrow(refused);
      expect(() => operations.acquire('setup')).toThrow(refused);
      // Counts the legacy lease alone; the owner is exclusive and `origin` has been released.
      expect(operations.activeRegistrations).toBe(1);
      await drain;
    },
    { exclude: owner },
  );
  // Gives a drain that ended too early the time to show itself.
  await new Promise(setImmediate);
  expect(operations.drainingCallbacks).toBe(true);
  late!();
  await draining;
  expect(drained).toHaveBeenCalledOnce();
  expect(() => operations.acquire('origin')).toThrow(refused);
});

describe('a lease', () => {
  it('is released once, whatever its task does', async () => {
    const operations = coordinator();
    const release = vi.fn();
    const aborted = vi.fn();
    const task = operations.run('origin', { release }, async (lease) => {
      lease.signal.addEventListener('abort', aborted);
      expect(operations.assertTrustedCallback(lease)).toBe('origin');
      // Releases early; the release that `run` makes after the task then finds nothing to do,
      // hence the single calls below.
      lease();
      expect(() => operations.assertTrustedCallback(lease)).toThrow('operation_lease_released');
      throw new Error('task_failed');
    });
    await expect(task).rejects.toThrow('task_failed');
    expect(release).toHaveBeenCalledOnce();
    expect(aborted).toHaveBeenCalledOnce();
  });

  it('becomes exclusive only beside independent work', () => {
    const operations = coordinator();
    const lease = operations.acquire('openclaw-integration');
    operations.acquire('preferences-write');
    // A write may begin beside an installation, yet it blocks the step up to exclusive until it
    // ends.
    const write = operations.acquire('setup');
    expect(() => lease.exclusive()).toThrow(refused);
    write();
    lease.exclusive();
    expect(operations.connectionBusy).toBe(true);
    lease();
    expect(() => lease.exclusive()).toThrow('operation_lease_released');
  });
});
