import { onScopeDispose, watch } from 'vue';
import { createSteadyClock } from '../../../app/lib/contracts/time.js';

interface Deps {
  /** Ids of what is being set up. */
  unfinished(): readonly string[];
  read(): Promise<unknown>;
  /** Something else is under way. */
  locked(): boolean;
}

const every = 5000;
const followedFor = 660_000;

/** Reads again how a setup gets on: for eleven minutes each, and only while somebody could see it. */
export function useFollowing({ unfinished, read, locked }: Deps) {
  /** By id, when it was first seen. */
  const since = new Map<string, number>();
  const steady = createSteadyClock();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function plan() {
    const due = [...since.values()].some((begun) => steady() - begun < followedFor);
    if (due) timer ??= setTimeout(() => void tick(), every);
  }

  async function tick() {
    if (!document.hidden && since.size && !locked()) await read().catch(() => {});
    timer = undefined;
    if (!closed) plan();
  }

  let closed = false;
  onScopeDispose(() => {
    closed = true;
    clearTimeout(timer);
  });

  watch(
    unfinished,
    (ids) => {
      for (const id of since.keys()) if (!ids.includes(id)) since.delete(id);
      for (const id of ids) if (!since.has(id)) since.set(id, steady());
      plan();
    },
    { immediate: true },
  );
}
