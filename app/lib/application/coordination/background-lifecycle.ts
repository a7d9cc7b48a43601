import { Failure } from '../../contracts/failure.js';
import { systemTimers, type TimerHandle, type Timers } from '../../contracts/time.js';

export interface JobContext {
  /** Aborted when the scheduler stops. */
  readonly signal: AbortSignal;
  /** Fails once the scheduler was stopped or the account changed; to be called after every wait. */
  assertCurrent(): void;
}

export interface Job {
  interval: number;
  /** Also runs when the scheduler starts. */
  immediate?: boolean;
  run(context: JobContext): unknown;
}

export interface BackgroundService {
  start(): unknown;
  stop(): unknown;
}

interface Dependencies {
  jobs: Readonly<Record<string, Job>>;
  services: readonly BackgroundService[];
  scope: () => string;
  report?: (name: string, error: unknown) => void;
  timers?: Pick<Timers, 'setInterval' | 'clearInterval'>;
}

/** Owns every periodic job of the main process, and the services that run and rest together with them. */
export function createBackgroundLifecycle(deps: Dependencies) {
  const { jobs, services, scope, report, timers = systemTimers } = deps;
  const runs = new Map<string, Promise<void>>();
  let ticking: TimerHandle[] = [];
  let controller: AbortController | null = null;

  function trigger(name: string): Promise<void> {
    const pending = runs.get(name);
    if (pending) return pending;
    const job = Object.hasOwn(jobs, name) ? jobs[name] : undefined;
    if (!job || !controller) return Promise.resolve();
    const run = runJob(name, job, controller.signal);
    runs.set(name, run);
    return run;
  }

  async function runJob(name: string, job: Job, signal: AbortSignal) {
    const started = scope();
    const moved = () => scope() !== started;
    const assertCurrent = () => {
      signal.throwIfAborted();
      if (moved()) throw new Failure('selected_service_or_space_changed');
    };
    try {
      await Promise.resolve();
      assertCurrent();
      await job.run({ signal, assertCurrent });
    } catch (error) {
      if (!signal.aborted && !moved()) report?.(name, error);
    } finally {
      runs.delete(name);
    }
  }

  return {
    trigger,
    get running() {
      return controller !== null;
    },
    /** Aborted with the next stop. */
    get signal() {
      return controller?.signal;
    },
    start() {
      if (controller) return;
      controller = new AbortController();
      for (const service of services) {
        try {
          service.start();
        } catch (error) {
          report?.('start', error);
        }
      }
      for (const [name, job] of Object.entries(jobs)) {
        const timer = timers.setInterval(() => void trigger(name), job.interval);
        timer.unref?.();
        ticking.push(timer);
        if (job.immediate) void trigger(name);
      }
    },
    /** Resolves when all work has settled; fails only when a service could not stop. */
    async stop() {
      controller?.abort(new Failure('connection_operation_in_progress'));
      controller = null;
      for (const timer of ticking) timers.clearInterval(timer);
      ticking = [];
      const pending = [...runs.values()];
      const stops = await Promise.allSettled(services.map((service) => Promise.resolve().then(() => service.stop())));
      await Promise.all(pending);
      for (const stop of stops) if (stop.status === 'rejected') throw stop.reason;
    },
  };
}
