import type { SignalSource } from '../../../contracts/bridge.js';
import { Failure } from '../../../contracts/failure.js';
import {
  isSignalSource,
  signalSources,
  type ReceptionJob,
  type SignalCapabilities,
} from '../../../contracts/reception/signals.js';
import { createSteadyClock, systemTimers, type Now, type TimerHandle } from '../../../contracts/time.js';

export interface PushCallbacks extends ReceptionJob {
  enabled(connected: boolean): void;
  /** The service speaks another push protocol. */
  unsupported(): void;
  /** News from this source. */
  hint(source: unknown): void;
}

interface Dependencies {
  /** Empty while nothing may be received. */
  scope(): string;
  capabilities(job: ReceptionJob): Promise<SignalCapabilities>;
  /** True when more is waiting. */
  receive(job: ReceptionJob, source: SignalSource, capabilities: SignalCapabilities): Promise<boolean>;
  connect(callbacks: PushCallbacks): { stop(): Promise<unknown> | void };
  report(source: SignalSource, error: unknown): void;
  now?: Now;
  schedule?: (run: () => void, milliseconds: number) => TimerHandle;
  unschedule?: (timer: TimerHandle) => void;
}

/** The reception of one account and login. */
interface Owner {
  readonly scope: string;
  readonly controller: AbortController;
  readonly job: ReceptionJob;
  /** When a source is due. */
  readonly pending: Map<SignalSource, number>;
  readonly retry: Map<SignalSource, { count: number; due: number }>;
  /** The push protocol in use, 0 for none. */
  version: 0 | 1;
  /** Its own socket is open. */
  connected: boolean;
  /** When every source is due. */
  deadline: number;
  timer?: { handle: TimerHandle; due: number };
  work?: Promise<void>;
  socket?: { stop(): Promise<unknown> | void };
}

const second = 1000;
const minute = 60 * second;
const soon = 250;

function patientTimeout(run: () => void, milliseconds: number): TimerHandle {
  const timer = systemTimers.setTimeout(run, milliseconds);
  timer.unref?.();
  return timer;
}

/**
 * When each source of signals is asked for news: after a hint of the push channel, and else the more often, the less
 * that channel can be relied on. While the Bridge runs, the channel is the Bridge's.
 */
export function createSignalReception(deps: Dependencies) {
  const { now = createSteadyClock(), schedule = patientTimeout, unschedule = systemTimers.clearTimeout } = deps;
  let running = false;
  let state: Owner | undefined;
  let closing: Promise<unknown> = Promise.resolve();
  let bridge = false;
  let bridgeConnected = false;

  const isCurrent = (owner: Owner) =>
    owner === state && !owner.controller.signal.aborted && deps.scope() === owner.scope;

  function createOwner(scope: string): Owner {
    const controller = new AbortController();
    const owner: Owner = {
      scope,
      controller,
      pending: new Map(),
      retry: new Map(),
      version: 0,
      connected: false,
      deadline: 0,
      job: {
        signal: controller.signal,
        assertCurrent() {
          if (!isCurrent(owner)) throw new Failure('selected_service_or_space_changed');
        },
      },
    };
    return owner;
  }

  function resetDeadline(owner: Owner) {
    const healthy = bridge ? bridgeConnected : owner.connected;
    owner.deadline = now() + (owner.version === 0 ? 30 * second : healthy ? 15 * minute : minute);
  }

  function arm(owner: Owner) {
    if (!isCurrent(owner) || owner.work) return;
    const due = Math.min(owner.deadline, ...owner.pending.values());
    // While the computer sleeps, its timers do, too.
    if (owner.timer?.due === due && due > now()) return;
    if (owner.timer) unschedule(owner.timer.handle);
    owner.timer = { due, handle: schedule(() => run(owner), Math.max(0, due - now())) };
  }

  function enqueue(owner: Owner, sources: readonly SignalSource[], delay: number) {
    for (const source of sources) {
      const due = Math.max(now() + delay, owner.retry.get(source)?.due ?? 0);
      owner.pending.set(source, Math.min(due, owner.pending.get(source) ?? Infinity));
    }
    arm(owner);
  }

  function run(owner: Owner) {
    owner.timer = undefined;
    if (!isCurrent(owner) || owner.work) return;
    const time = now();
    if (owner.deadline <= time) {
      resetDeadline(owner);
      for (const source of signalSources) {
        if (!owner.pending.has(source)) {
          owner.pending.set(source, Math.max(time, owner.retry.get(source)?.due ?? 0));
        }
      }
    }
    const due = signalSources.filter((source) => (owner.pending.get(source) ?? Infinity) <= time);
    for (const source of due) owner.pending.delete(source);
    if (due.length === 0) return arm(owner);
    owner.work = pull(owner, due).finally(() => {
      owner.work = undefined;
      arm(owner);
    });
  }

  async function pull(owner: Owner, due: readonly SignalSource[]) {
    let capabilities: SignalCapabilities;
    try {
      capabilities = await deps.capabilities(owner.job);
      owner.job.assertCurrent();
    } catch (error) {
      for (const source of due) failed(owner, source, error);
      return;
    }
    usePush(owner, capabilities.push ? 1 : 0);
    for (const source of due) {
      if (!isCurrent(owner)) return;
      try {
        const more = await deps.receive(owner.job, source, capabilities);
        owner.retry.delete(source);
        if (more) enqueue(owner, [source], soon);
      } catch (error) {
        failed(owner, source, error);
      }
    }
  }

  function failed(owner: Owner, source: SignalSource, error: unknown) {
    if (!isCurrent(owner)) return;
    const count = (owner.retry.get(source)?.count ?? 0) + 1;
    const due = now() + Math.min(5 * minute, minute * 2 ** Math.min(count - 1, 3));
    owner.retry.set(source, { count, due });
    owner.pending.set(source, due);
    deps.report(source, error);
  }

  function usePush(owner: Owner, version: 0 | 1) {
    const changed = version !== owner.version;
    owner.version = version;
    if (version === 0) {
      owner.connected = false;
      void stopSocket(owner);
    }
    if (changed) resetDeadline(owner);
    if (version === 1) void openSocket(owner);
  }

  /** A connection that opens may have missed hints. */
  function pushChanged(owner: Owner, connected: boolean) {
    resetDeadline(owner);
    if (!connected) return arm(owner);
    owner.retry.clear();
    enqueue(owner, signalSources, 0);
  }

  async function openSocket(owner: Owner) {
    const wanted = () => isCurrent(owner) && !owner.socket && !bridge && owner.version === 1;
    if (!wanted()) return;
    await closing;
    if (!wanted()) return;
    owner.socket = deps.connect({
      ...owner.job,
      enabled(connected) {
        if (!isCurrent(owner) || bridge || connected === owner.connected) return;
        owner.connected = connected;
        pushChanged(owner, connected);
      },
      unsupported() {
        if (!isCurrent(owner) || bridge) return;
        usePush(owner, 0);
        arm(owner);
      },
      hint(source) {
        if (isCurrent(owner) && owner.connected) hinted(owner, source);
      },
    });
  }

  function hinted(owner: Owner, source: unknown) {
    if (isSignalSource(source)) enqueue(owner, [source], soon);
  }

  /** Resolves when no socket is open any more. */
  function stopSocket(owner: Owner): Promise<unknown> {
    const { socket } = owner;
    owner.socket = undefined;
    if (socket) closing = (async () => socket.stop())().catch(() => {});
    return closing;
  }

  async function stopOwner() {
    const owner = state;
    if (!owner) return;
    state = undefined;
    owner.controller.abort();
    if (owner.timer) unschedule(owner.timer.handle);
    await Promise.all([stopSocket(owner), owner.work]);
  }

  function refresh(catchUp = false) {
    const scope = running ? deps.scope() : '';
    if (state && state.scope !== scope) void stopOwner();
    if (!scope) return;
    // A timer that fired while nothing could be received has armed no next one.
    if (state && !catchUp) return arm(state);
    if (!state) {
      state = createOwner(scope);
      resetDeadline(state);
    }
    enqueue(state, signalSources, 0);
  }

  return {
    start() {
      running = true;
      refresh();
    },
    /** Resolves when the socket has closed and the pull in progress has ended. */
    async stop() {
      running = false;
      await stopOwner();
    },
    /** Follows the account. With `catchUp` every source is asked at once. */
    refresh,

    /** The Bridge is about to hold the push channel. Resolves when it is free. */
    async reserveBridge() {
      bridge = true;
      bridgeConnected = false;
      if (state) {
        state.connected = false;
        resetDeadline(state);
        arm(state);
        void stopSocket(state);
      }
      await closing;
    },
    releaseBridge() {
      bridge = false;
      bridgeConnected = false;
      if (!state) return;
      resetDeadline(state);
      arm(state);
      void openSocket(state);
    },
    /** What the Bridge says about its channel. */
    bridgeEvent(status: string, source?: string) {
      if (!bridge || !state || !isCurrent(state)) return;
      if (status === 'changed') return hinted(state, source);
      const connected = status === 'connected';
      if (connected === bridgeConnected) return;
      bridgeConnected = connected;
      pushChanged(state, connected);
    },
  };
}
