/*
 * Exercises the scheduler with a clock that the test advances by hand and with jobs whose runs the
 * test ends itself, so each overlap of ticks, runs, starts and stops is arranged on purpose.
 * `setUp` builds the scheduler around a changeable account and a mocked `report`, and `heldJob`
 * collects one entry for each run that began. A run still open at `stop()` must be ended before
 * the stop is awaited, because stopping waits for it.
 */
import { expect, it, vi } from 'vitest';
import { heldClock } from '../../../../test/support/clock.js';
import { createBackgroundLifecycle, type BackgroundService, type Job } from './background-lifecycle.js';

function setUp(jobs: Record<string, Job>, services: BackgroundService[] = []) {
  const clock = heldClock();
  const state = { scope: 'first account' };
  const report = vi.fn();
  const background = createBackgroundLifecycle({
    jobs,
    services,
    report,
    scope: () => state.scope,
    timers: clock.timers,
  });
  return { clock, state, report, background };
}

/** A job whose runs end when the test says so. */
function heldJob(options: Partial<Job> = {}) {
  const runs: { succeed: () => void; fail: (error: Error) => void }[] = [];
  const run = () => new Promise<void>((succeed, fail) => void runs.push({ succeed, fail }));
  return { runs, job: { interval: 1000, run, ...options } };
}

it('runs a job at its interval, never twice at a time', async () => {
  const { runs, job } = heldJob({ immediate: true });
  const { clock, background } = setUp({ job });
  // Before the first start there is no controller, so this resolves at once and adds nothing to
  // `runs`.
  await background.trigger('job');
  background.start();
  background.start();
  expect(clock.pending).toBe(1);
  // Ticks fall at 1000, 2000 and 3000; each finds the immediate run still pending and gets its
  // promise instead of a second run.
  await clock.advance(3500);
  expect(runs).toHaveLength(1);
  runs[0]!.succeed();
  await clock.settle();
  await clock.advance(1000);
  expect(runs).toHaveLength(2);
  // Only own keys of `jobs` count, so an inherited property name resolves without a run.
  await background.trigger('constructor');
  runs[1]!.succeed();
  await background.stop();
  expect(clock.pending).toBe(0);
});

it('stops when everything has settled, and forgets the failures of then', async () => {
  const { runs, job } = heldJob({ immediate: true });
  const { clock, report, background } = setUp({ job });
  background.start();
  await clock.settle();
  const stopped = vi.fn();
  const stopping = background.stop().then(stopped);
  // The stop gave up its controller before its first wait, so this start takes effect. Its
  // immediate trigger still meets the old run, which is why the count stays at one until the next
  // tick.
  background.start();
  await clock.settle();
  expect(runs).toHaveLength(1);
  expect(stopped).not.toHaveBeenCalled();
  runs[0]!.fail(new Error('too_late'));
  await stopping;
  expect(report).not.toHaveBeenCalled();
  await clock.advance(1000);
  expect(runs).toHaveLength(2);
  runs[1]!.succeed();
  await background.stop();
});

it('reports a failure only to the account that it happened to', async () => {
  const { runs, job } = heldJob();
  const { clock, state, report, background } = setUp({ job });
  background.start();
  await clock.advance(1000);
  // The open run remembered the first account when it began, so its failure no longer matches the
  // current one.
  state.scope = 'second account';
  runs[0]!.fail(new Error('of_the_first'));
  await clock.settle();
  await clock.advance(1000);
  runs[1]!.fail(new Error('of_the_second'));
  await clock.settle();
  expect(report.mock.calls).toEqual([['job', new Error('of_the_second')]]);
  await background.stop();
});

it('fails to stop with the first service that does, after all the others', async () => {
  const { runs, job } = heldJob({ immediate: true });
  const others = { start: vi.fn(), stop: vi.fn() };
  const stuck = { start() {}, stop: () => Promise.reject(new Error('service_stuck')) };
  const { clock, background } = setUp({ job }, [stuck, others]);
  background.start();
  await clock.settle();
  const failed = vi.fn();
  const stopping = background.stop().catch(failed);
  // The rejected service must hold back neither the other service nor the wait for the open job.
  await clock.settle();
  expect(others.stop).toHaveBeenCalledOnce();
  expect(failed).not.toHaveBeenCalled();
  runs[0]!.succeed();
  await stopping;
  expect(failed).toHaveBeenCalledWith(new Error('service_stuck'));
  expect(background.running).toBe(false);
});

it('runs its jobs although a service could not start', async () => {
  const { runs, job } = heldJob();
  const broken = {
    start() {
      throw new Error('no_timers');
    },
    stop() {},
  };
  const { clock, report, background } = setUp({ job }, [broken]);
  background.start();
  expect(report).toHaveBeenCalledOnce();
  await clock.advance(1000);
  // This would throw if the failed start had kept the timer from being set.
  runs[0]!.succeed();
  await background.stop();
});
