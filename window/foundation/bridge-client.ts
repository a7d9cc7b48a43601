/*
 * Wraps the window's bridge: its functions are passed on bound, while change hints go through a
 * filter to any number of listeners. A hint is validated, compared with the sequences seen so far,
 * matched with the scope and then handed out. The first listener opens the one subscription to the
 * bridge and the last to leave closes it; the memory of streams and sequences outlives both.
 */
import type { TavirnBridge } from '../../app/window-bridge/requests.js';
import { validAppChange, type AppChange } from '../../app/lib/contracts/app-change.js';
import { Failure } from '../../app/lib/contracts/failure.js';

type ChangeListener = (change: AppChange) => unknown;

export interface BridgeClient extends Omit<TavirnBridge, 'onChanged'> {
  /** Hints of another scope no longer arrive, except "authorization.changed". */
  setScope(scope: string | null | undefined): void;
  onChanged(listener: ChangeListener): () => void;
  readonly hasChangeNotifications: boolean;
}

const retiredLimit = 16;
const sequenceLimit = 200;

/** Everything the window asks or hears goes through here. Each change hint arrives once, in order, for this scope. */
export function createBridgeClient(bridge: Partial<TavirnBridge> | undefined): BridgeClient {
  let scope: string | null = null;
  let stream = '';
  const retired = new Set<string>();
  const sequences = new Map<string, number>();
  const listeners = new Set<ChangeListener>();
  let release: (() => void) | undefined;

  // Answers and records at once, so it must run once per hint. It runs before the scope is
  // compared: hints of another scope are counted too, though not delivered.
  function isNews(change: AppChange): boolean {
    if (retired.has(change.streamId)) return false;
    if (change.streamId !== stream) {
      if (stream) retired.add(stream);
      dropOldest(retired, retiredLimit);
      stream = change.streamId;
      sequences.clear();
    }
    const key = JSON.stringify([change.scope, change.type]);
    // A key not yet seen counts as 0. After 2, another 2 or a 1 is old.
    if (change.sequence <= (sequences.get(key) ?? 0)) return false;
    sequences.set(key, change.sequence);
    // Updating a key keeps its place in the map, so the key added first goes first, even if it is
    // still in use.
    dropOldest(sequences, sequenceLimit);
    return true;
  }

  function deliver(change: unknown) {
    if (!validAppChange(change) || !isNews(change)) return;
    if (change.scope !== scope && change.type !== 'authorization.changed') return;
    // Goes through a copy, so listeners that come or go meanwhile don't change this round.
    for (const listener of [...listeners]) {
      // A listener that fails, now or later, keeps the hint from no other.
      void (async () => listener(change))().catch(() => {});
    }
  }

  function onChanged(listener: ChangeListener) {
    if (typeof listener !== 'function') throw new Failure('invalid_change_listener');
    listeners.add(listener);
    release ??= bridge?.onChanged?.(deliver);
    return () => {
      // A repeated removal does nothing. A function added twice is held once, so its first removal
      // counts for both.
      if (!listeners.delete(listener) || listeners.size) return;
      release?.();
      release = undefined;
    };
  }

  const requests = Object.fromEntries(
    Object.entries(bridge ?? {})
      .filter(([, member]) => typeof member === 'function')
      .map(([name, member]) => [name, (member as (...args: unknown[]) => unknown).bind(bridge)]),
  ) as unknown as TavirnBridge;

  // The bridge's functions come first, so that the filtered `onChanged` below replaces the raw
  // one.
  return {
    ...requests,
    setScope(next) {
      scope = next ?? null;
    },
    onChanged,
    hasChangeNotifications: typeof bridge?.onChanged === 'function',
  };
}

/**
 * Sets and maps iterate in order of insertion and allow deletion on the way, so this removes from
 * the oldest end until the limit is met.
 */
function dropOldest(entries: Set<string> | Map<string, unknown>, limit: number) {
  for (const key of entries.keys()) {
    if (entries.size <= limit) return;
    entries.delete(key);
  }
}
