import { onScopeDispose, watch } from 'vue';
import type { ReceivingScope } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { createSteadyClock } from '../../../../app/lib/contracts/time.js';

interface Deps {
  scopes(): readonly ReceivingScope[];
  read(): Promise<unknown>;
  /** It was being set up before. */
  failed(scope: ReceivingScope): unknown;
  /** Something else is under way. */
  locked(): boolean;
}

const every = 5000;
const followedFor = 660_000;

/** Follows what the service is setting up: each scope for eleven minutes, and only while somebody could see it. */
export function useCreations({ scopes, read, failed, locked }: Deps) {
  /** By id, when it was first seen. */
  const since = new Map<string, number>();
  const steady = createSteadyClock();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function plan() {
    const due = [...since.values()].some((begun) => steady() - begun < followedFor);
    if (due) timer ??= setTimeout(() => void tick(), every);
  }

  async function tick() {
    if (!document.hidden && !locked()) await read().catch(() => {});
    timer = undefined;
    if (!closed) plan();
  }

  let closed = false;
  onScopeDispose(() => {
    closed = true;
    clearTimeout(timer);
  });

  watch(
    scopes,
    (now) => {
      const creating = new Set(now.filter(({ state }) => state === 'creating').map(({ id }) => id));
      const broken = now.filter(({ id, state }) => state === 'failed' && since.has(id));
      for (const id of since.keys()) if (!creating.has(id)) since.delete(id);
      for (const id of creating) if (!since.has(id)) since.set(id, steady());
      broken.forEach(failed);
      plan();
    },
    { immediate: true },
  );
}
