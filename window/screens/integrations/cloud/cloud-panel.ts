import { computed, onScopeDispose } from 'vue';
import type {
  CloudProvider,
  DesktopConnectionAnswers,
  DesktopOperation,
  ReceivingScope,
} from '../../../../app/lib/contracts/sources/desktop-connections.js';
import type { Connection } from '../../../../app/lib/contracts/sources/connections-state.js';
import { errorText } from '../../../foundation/errors.js';
import type { Store } from '../../../foundation/store.js';
import { localize } from '../../../foundation/translation.js';
import { createTurns } from '../../../foundation/turns.js';
import { visibleScopes } from './texts.js';

interface Deps {
  provider: CloudProvider;
  store: Store;
  /** The service offers the source. */
  offered(): boolean;
}

/** What all parts of a cloud source's panel share: its requests, one step at a time, and its connection. */
export function useCloudPanel({ provider, store, offered }: Deps) {
  const { api, state, notify, generation, refreshConnections, loadInitialState } = store;
  const begun = generation();
  let open = true;
  onScopeDispose(() => (open = false));
  /** Another login has a panel of its own, so whatever arrives after this one belongs to nobody. */
  const current = () => open && begun === generation();

  const ask = <Operation extends DesktopOperation>(operation: Operation, body: object = {}) =>
    api.api(`/api/v1/connections/desktop/${provider}/${operation}`, body) as Promise<
      DesktopConnectionAnswers[Operation]
    >;

  const fail = (error: unknown) => void (current() && notify.error(localize(errorText(error))));

  const turns = createTurns();
  const attempt = (step: () => Promise<unknown>) => async () => {
    try {
      if (current()) await step();
    } catch (error) {
      fail(error);
    }
  };

  /**
   * What was done stands, also if this fails: the page around the panel tells of that. Other pages show it too, so it
   * doesn't matter whether the panel is still open.
   */
  async function refresh() {
    if (begun !== generation()) return;
    const read = state.errors.capabilities
      ? loadInitialState()
      : refreshConnections({ force: true, invalidated: true });
    await read.catch(() => {});
  }

  const connection = computed<Connection>(() => state.snapshot?.connections?.[provider] ?? {});
  const scopes = computed(() => (connection.value.scopes ?? []) as readonly ReceivingScope[]);
  const available = computed(() => offered() && state.capabilities.desktopConnectionsVersion === 1);
  const offers = (feature: string) => state.capabilities[feature] === 1;

  return {
    provider,
    current,
    ask,
    fail,
    /** What is being done, or ''. */
    working: turns.working,
    run: (name: string, step: () => Promise<unknown>) => turns.run(name, attempt(step)),
    look: (step: () => Promise<unknown>) => turns.look(attempt(step)),
    refresh,
    connection,
    scopes,
    available,
    offers,
    shownScopes: computed(() => visibleScopes(provider, scopes.value)),
    disabled: computed(() => !available.value || turns.working.value !== ''),
  };
}

export type CloudPanel = ReturnType<typeof useCloudPanel>;
