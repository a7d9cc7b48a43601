import { markRaw } from 'vue';
import type { RulesPolicy, RulesQuery } from '../../../app/lib/contracts/openclaw/rules.js';
import type { ConnectionsState } from '../../../app/lib/contracts/sources/connections-state.js';
import type { Now } from '../../../app/lib/contracts/time.js';
import type { BridgeClient } from '../bridge-client.js';
import type { WindowState } from '../state.js';
import type { CatalogEntry } from '../catalogues.js';
import type { ConnectionCard } from '../views/connection-card.js';
import { createJoinedRead } from './joined-read.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  generation(): number;
  errorText(error: unknown): string;
  storage: Pick<Storage, 'getItem' | 'setItem'>;
  now: Now;
}

const snapshotKeptFor = 30_000;

/** What is connected: the connections snapshot, the agent rules and the order in which platforms became ready. */
export function createConnectionState({ state, api, generation, errorText, storage, now }: Deps) {
  let snapshotBegun: number | undefined;
  let orderKey: string | undefined;

  const rulesRead = createJoinedRead({
    generation,
    running: (runs) => show('rules', runs),
    async pass(current) {
      try {
        const answer = await api.agentRules({ action: 'get' });
        if (!current()) return answer;
        // A write may have been answered while this read was under way.
        if (!(state.rules && state.rules.revision > answer.revision)) state.rules = answer;
        delete state.errors.rules;
        return state.rules;
      } catch (error) {
        if (current()) state.errors.rules = errorText(error);
        throw error;
      }
    },
  });

  const snapshotRead = createJoinedRead({
    generation,
    running(runs) {
      if (runs) snapshotBegun = now();
      state.connectionsLoading = runs;
      show('snapshot', runs);
    },
    async pass(current) {
      try {
        const snapshot = await api.api('/api/v1/state');
        if (!current()) return null;
        state.snapshot = markRaw(snapshot);
        delete state.errors.snapshot;
      } catch (error) {
        if (current()) state.errors.snapshot = errorText(error);
        throw error;
      }
      await readAgentRules({ force: true }).catch(() => {});
      return current() ? state.snapshot : null;
    },
  });

  function show(name: string, runs: boolean) {
    if (runs) state.loading[name] = true;
    else delete state.loading[name];
  }

  async function readAgentRules({ force = false } = {}): Promise<RulesPolicy | null> {
    if (!state.status.connected) return null;
    if (state.rules && !force && !rulesRead.inFlight) return state.rules;
    return rulesRead.request(force);
  }

  async function writeAgentRules(request: RulesQuery): Promise<RulesPolicy> {
    const begun = generation();
    const answer = await api.agentRules(request);
    if (begun === generation()) {
      state.rules = answer;
      delete state.errors.rules;
    }
    return answer;
  }

  async function refreshConnections({ force = false, invalidated = false } = {}): Promise<ConnectionsState | null> {
    if (!state.status.connected) return null;
    const known = state.snapshot || state.errors.snapshot;
    const recent = snapshotBegun !== undefined && now() - snapshotBegun < snapshotKeptFor;
    if (known && recent && !force && !invalidated && !snapshotRead.inFlight) return state.snapshot;
    return snapshotRead.request(invalidated);
  }

  /** For an answer that brings a part of the connections along. The record itself is never changed. */
  function replaceInSnapshot(patch: Partial<ConnectionsState>) {
    if (state.snapshot) state.snapshot = markRaw({ ...state.snapshot, ...patch });
  }

  /** The platforms in the order in which they first became ready, kept by account across starts. */
  function observeConnectionOrder(
    catalogue: readonly Pick<CatalogEntry, 'id' | 'builtIn'>[],
    cards: readonly (Pick<ConnectionCard, 'id'> & Partial<ConnectionCard>)[],
  ) {
    const eligible = catalogue.filter(({ builtIn }) => !builtIn).map(({ id }) => id);
    const scope = accountScope(state);
    const key = scope && `tavirn:integration-order:${scope}`;
    if (key !== orderKey) {
      orderKey = key;
      state.connectedPlatformOrder = readOrder(storage, key).filter((id) => eligible.includes(id));
    }
    if (!state.status.connected || !state.snapshot) return;
    const byId = new Map(cards.map((card) => [card.id, card]));
    const kept = state.connectedPlatformOrder.filter(
      (id) => eligible.includes(id) && byId.get(id)?.connected !== false,
    );
    const order = [...new Set([...kept, ...eligible.filter((id) => byId.get(id)?.ready)])];
    if (order.join() === state.connectedPlatformOrder.join()) return;
    state.connectedPlatformOrder = order;
    if (key) writeOrder(storage, key, order);
  }

  return {
    readAgentRules,
    writeAgentRules,
    refreshConnections,
    replaceInSnapshot,
    observeConnectionOrder,
    reset() {
      rulesRead.reset();
      snapshotRead.reset();
      snapshotBegun = undefined;
      orderKey = undefined;
      state.snapshot = null;
      state.rules = null;
      state.connectionsLoading = false;
      state.connectedPlatformOrder = [];
    },
  };
}

/** Names the account that is logged in. For one of the user's own service only the change scope does. */
export function accountScope({ status }: Pick<WindowState, 'status'>): string {
  if (status.accountScope) return status.accountScope;
  return /^\["([0-9a-f]{64})"/.exec(status.changeScope ?? '')?.[1] ?? '';
}

function readOrder(storage: Pick<Storage, 'getItem'>, key: string): string[] {
  try {
    const stored: unknown = key && JSON.parse(storage.getItem(key) ?? 'null');
    return Array.isArray(stored) ? [...new Set(stored as string[])] : [];
  } catch {
    return [];
  }
}

/** A full or forbidden storage only costs the order after the next start. */
function writeOrder(storage: Pick<Storage, 'setItem'>, key: string, order: string[]) {
  try {
    storage.setItem(key, JSON.stringify(order));
  } catch {
    // The order lives on in memory.
  }
}
