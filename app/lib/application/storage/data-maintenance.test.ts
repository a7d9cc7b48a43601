/*
 * Runs the capture service against a mutable `world`, so that a test can change one dependency
 * between two captures and then read the hints, the reports and the shown error. The service keeps
 * state from capture to capture: the last published revisions, the shown error and the hints that
 * could not be delivered. The order of captures within a test therefore matters. The first one
 * that publishes gives both hints, and later ones give just what moved.
 */
import { expect, test } from 'vitest';
import type { DomainContext } from '../../contracts/domain-context.js';
import { Failure } from '../../contracts/failure.js';
import type { CaptureReport } from './capture-reports.js';
import { createDataMaintenance } from './data-maintenance.js';

const nothingPending = { pending: 0, pending_reasons: {} };

/** A maintenance whose surroundings a test changes by name. */
function maintained() {
  const owner: DomainContext['owner'] = { baseURL: 'https://a.b', spaceId: 's', deviceId: 'device', runtimes: {} };
  const world = {
    scope: 'one',
    canRun: true,
    owner,
    captured: { event_revision: 1, relationship_revision: 1, ...nothingPending },
    ingest: async (_context: DomainContext) => {},
    runtimeRows: async () => {},
    changed: () => {},
    hints: [] as string[],
    reports: [] as CaptureReport[],
    passes: 0,
    recorded: 0,
  };
  const service = createDataMaintenance({
    scope: () => world.scope,
    canRun: () => world.canRun,
    captureContext() {
      // The scope is taken when the context is made, so a context from before an account change
      // goes on failing in assertCurrent, while one made afterwards passes.
      const { scope, owner } = world;
      return {
        owner,
        statePath: '/state',
        device: 'device',
        partition: 'p',
        revision: 1,
        senderActive: false,
        fence: async () => {},
        assertCurrent() {
          if (world.scope !== scope) throw new Failure('selected_service_or_space_changed');
        },
      };
    },
    recover: async () => {},
    async ingest(context) {
      // Counted before the replaceable part runs, so a pass that fails or is stopped counts too.
      world.passes++;
      await world.ingest(context);
      return world.captured;
    },
    observeAgent() {
      throw new Error('no agent');
    },
    async runtimeRows() {
      await world.runtimeRows();
      return [];
    },
    recordAgents: () => world.recorded++,
    openClawStatus: () => ({ installed: true, enabled: true, ready: true }),
    cleanupRoutes: async () => {
      throw new Failure('relationship_cleanup_pending');
    },
    changed({ events, relationships }) {
      world.hints.push(`${relationships ? 'relationships ' : ''}${events ? 'events' : ''}`.trim());
      world.changed();
    },
    report(details) {
      // Kept first, then the log fails: a capture that has something to report must still resolve
      // and publish.
      world.reports.push(details);
      throw new Error('the log is full');
    },
  });
  // Gives the hints of one capture alone. An empty list means that changed() was not called at
  // all.
  const hintsOf = async () => {
    world.hints = [];
    await service.capture();
    return world.hints;
  };
  return { world, service, hintsOf };
}

test('captures join, publish what moved, and do nothing while they may not run', async () => {
  const { world, service, hintsOf } = maintained();
  const first = service.capture();
  expect(service.capture()).toBe(first);
  // A drain also asks the capture to stop, but this ingest doesn't call the assertCurrent it is
  // given, so the pass still completes and publishes.
  expect(service.drain()).toBe(first);
  await first;
  expect(world).toMatchObject({ passes: 1, recorded: 1, hints: ['relationships events'] });
  expect(service.drain()).toBeUndefined();
  expect(await hintsOf()).toEqual([]);

  world.captured = { ...world.captured, event_revision: 2 };
  // The hint is pushed before this throws, so it is seen here. The service still counts it as owed
  // and repeats it with the next capture, although event_revision stays at 2; the capture after
  // that owes nothing.
  world.changed = () => {
    throw new Error('no window');
  };
  expect(await hintsOf()).toEqual(['events']);
  world.changed = () => {};
  expect(await hintsOf()).toEqual(['events']);
  expect(await hintsOf()).toEqual([]);

  // Unlike a capture, the cleanup hands its failure to the caller.
  await expect(service.cleanupRoutes()).rejects.toThrow('relationship_cleanup_pending');
  world.canRun = false;
  await service.cleanupRoutes();
  await service.capture();
  // The first capture and the four through hintsOf; the one after canRun turned false adds none.
  expect(world.passes).toBe(4 + 1);
});

test('sources that wait are shown, and logged once until they are gone', async () => {
  const { world, service, hintsOf } = maintained();
  // The last entry has neither the form of a code nor a usable count, and the report expected
  // below lacks it.
  const waiting = { pending: 3, pending_reasons: { invalid_json: 2, domain_source_invalid: 1, 'a secret': NaN } };
  await service.capture();
  world.captured = { ...world.captured, ...waiting };
  // Neither revision moved. The shown error went from empty to a code, and that alone asks for the
  // relationships hint.
  expect(await hintsOf()).toEqual(['relationships']);
  expect(await hintsOf()).toEqual([]);
  expect(service.error).toBe('domain_capture_pending');
  expect(world.reports).toEqual([
    { error: 'domain_capture_pending', reasons: { invalid_json: 2, domain_source_invalid: 1 } },
  ]);
  world.captured = { ...world.captured, ...nothingPending };
  expect(await hintsOf()).toEqual(['relationships']);
  expect(service.error).toBe('');
  // The pass without waiting sources made the reports forget this scope, so the same reasons are
  // logged again: one line before, one now.
  world.captured = { ...world.captured, ...waiting };
  await service.capture();
  expect(world.reports).toHaveLength(2);
});

// Each row holds what ingest throws, the code shown to the user and what the log line has besides
// the message. Codes outside the shown set fall back to the general one. In the last row the
// general code also replaces the message, which holds a path, and the SQLite code tells the cause.
test.each([
  [new Failure('domain_storage_layout_mismatch'), 'domain_storage_layout_mismatch', {}],
  [new Failure('domain_reference_missing'), 'domain_reference_missing', {}],
  [new Failure('domain_invalid_record:events.title'), 'domain_capture_pending', {}],
  [
    Object.assign(new Error('database is locked: /home/ana'), { code: 'SQLITE_BUSY' }),
    'domain_capture_pending',
    { error: 'domain_capture_pending', code: 'SQLITE_BUSY', sqliteCode: 5 },
  ],
])('a failed pass is shown by its code: %s', async (failure, shown, report) => {
  const { world, service } = maintained();
  world.ingest = async () => {
    throw failure;
  };
  await service.capture();
  expect(service.error).toBe(shown);
  expect(world.reports).toEqual([{ error: failure.message, reasons: {}, ...report }]);
  // No revisions are known before or after the failure; that nothing was shown for this scope yet
  // makes both hints due.
  expect(world.hints).toEqual(['relationships events']);
});

test('a stop ends a long capture at its next rest, and the next one goes on', async () => {
  const { world, service, hintsOf } = maintained();
  // Ends just through the stop: the assertCurrent handed to ingest also throws once a drain was
  // asked for. The setImmediate gives other work a turn between two checks.
  world.ingest = async ({ assertCurrent }) => {
    for (;;) {
      await new Promise((turn) => setImmediate(turn));
      assertCurrent();
    }
  };
  void service.capture();
  await service.drain();
  expect([world.hints, world.reports, service.error]).toEqual([[], [], '']);
  // Would throw as well if the stop outlived the capture it was meant for.
  world.ingest = async ({ assertCurrent }) => assertCurrent();
  expect(await hintsOf()).toEqual(['relationships events']);
});

test('a change of account in the middle leaves no trace', async () => {
  const { world, service, hintsOf } = maintained();
  world.ingest = async () => {
    throw new Failure('domain_storage_invalid');
  };
  await service.capture();
  // The scope changes after the context was made, so the check that follows ingest throws and the
  // run returns without publishing.
  world.ingest = async () => void (world.scope = 'two');
  expect(await hintsOf()).toEqual([]);
  // The failure from before is still held, but for scope `one`, and the getter answers for the
  // current scope.
  expect(service.error).toBe('');
  world.ingest = async () => {};
  expect(await hintsOf()).toEqual(['relationships events']);
});

test('agents that were read for a replaced configuration are not recorded', async () => {
  const { world, hintsOf } = maintained();
  // The new `runtimes` is just as empty, but the service compares by identity, so the rows count
  // as read for another configuration. The rest of the capture is published all the same.
  world.runtimeRows = async () => void (world.owner = { ...world.owner, runtimes: {} });
  expect(await hintsOf()).toEqual(['relationships events']);
  expect(world.recorded).toBe(0);
});
