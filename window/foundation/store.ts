import { effectScope, inject, nextTick, watch, type InjectionKey } from 'vue';
import type { TavirnBridge, WindowFacts } from '../../app/window-bridge/requests.js';
import { createSteadyClock, type Now } from '../../app/lib/contracts/time.js';
import { createBridgeClient } from './bridge-client.js';
import { sourcePlatforms } from './catalogues.js';
import { createApplicationUpdates } from './commands/application-updates.js';
import { createIntegrationActions } from './commands/integration-actions.js';
import { createPreferenceState } from './commands/preference-state.js';
import { createReceivingCommands } from './commands/receiving-commands.js';
import { createCommandRunner } from './commands/run.js';
import { errorCode, errorText } from './errors.js';
import { createNavigation } from './navigation.js';
import { createCollaborationCache, type CollaborationQuery } from './reads/collaboration-cache.js';
import { createConnectionState } from './reads/connection-state.js';
import { mergeRecentFeedback } from './reads/feedback-order.js';
import { createInitialLoad } from './reads/initial-load.js';
import { createRecentFeedback } from './reads/recent-feedback.js';
import { createUsageRead } from './reads/usage.js';
import { createReadiness } from './readiness.js';
import { createRuntimeNotifications } from './runtime-notifications.js';
import { createWindowState, isInMaintenance } from './state.js';
import { createStatusGate } from './status-gate.js';
import type { Toasts } from './toasts.js';
import { displayLanguage, localize } from './translation.js';
import { platformConnections } from './views/platform-connections.js';
import { logOf } from './views/receiver-problem.js';

interface Deps {
  bridge: Partial<TavirnBridge> | undefined;
  toasts: Toasts;
  storage: Pick<Storage, 'getItem' | 'setItem'>;
  /** How the page looks until the status has come. */
  facts?: Pick<WindowFacts, 'theme' | 'locale'>;
  now?: Now;
}

export type Store = ReturnType<typeof createStore>;

const storeKey: InjectionKey<Store> = Symbol('store');

/** What every screen works with: the state and all that reads into it or acts on it. */
export function useStore(): Store {
  const store = inject(storeKey);
  if (!store) throw new Error('no store was provided');
  return store;
}

export const provideStore = (app: { provide(key: typeof storeKey, store: Store): unknown }, store: Store) =>
  void app.provide(storeKey, store);

export function createStore({ bridge, toasts, storage, facts = {}, now = createSteadyClock() }: Deps) {
  const api = createBridgeClient(bridge);
  const state = createWindowState();
  if (facts.theme) state.prefs.theme = facts.theme;
  if (facts.locale) displayLanguage.value = state.locale = facts.locale;
  const scope = effectScope(true);
  const navigation = createNavigation(state);
  const readiness = scope.run(() => createReadiness(state))!;
  const generation = () => gate.generation();
  const reading = { state, api, generation, errorText };

  const runtimeNotifications = createRuntimeNotifications({
    localize,
    dismiss: () => toasts.dismiss('receiver-problem'),
    error: ({ title, detail, reason }) =>
      toasts.error(localize(title), {
        id: 'receiver-problem',
        description: localize(detail),
        duration: 10_000,
        action: {
          label: localize('查看诊断'),
          onClick: () => navigation.openDiagnostics(logOf({ reason })),
        },
      }),
  });
  const updateRuntimeNotification = () =>
    runtimeNotifications.update(state.status, { inlineVisible: readiness.inlineNoticeVisible.value });

  const preferences = createPreferenceState({
    state,
    api,
    displayLanguage,
    generation,
    refresh: () => loadInitialState(),
  });
  const collaboration = createCollaborationCache((input) => readCollaborations(api, input), now);
  const { reset: resetRecent, ...recent } = createRecentFeedback({
    ...reading,
    mergeRecentFeedback,
    collaboration,
    homeVisible: () => navigation.pageVisible('home'),
  });
  const { reset: resetConnections, ...connections } = createConnectionState({ ...reading, storage, now });
  const refreshUsage = createUsageRead(reading);

  const gate = createStatusGate({
    state,
    api,
    runtimeNotifications,
    updateRuntimeNotification,
    preferences,
    resetDomains() {
      collaboration.reset();
      resetRecent();
      resetConnections();
    },
  });
  const initialLoad = createInitialLoad({
    ...reading,
    displayLanguage,
    accept: gate.accept,
    refreshLocalRecent: recent.refreshLocalRecent,
    refreshCloudRecent: recent.refreshCloudRecent,
    refreshUsage,
    refreshConnections: connections.refreshConnections,
    readAgentRules: connections.readAgentRules,
  });
  const { loadInitialState } = initialLoad;

  /** For what a load that runs already may have asked too early. */
  async function loadAgain() {
    await initialLoad.running?.catch(() => {});
    return loadInitialState();
  }

  async function reloadStatus() {
    await initialLoad.running?.catch(() => {});
    if (typeof api.refreshStatus === 'function') gate.accept(await api.refreshStatus());
    return loadInitialState();
  }

  async function pollStatus() {
    const record = await api.status();
    const wasInMaintenance = isInMaintenance(state.status);
    const scopeChanged = gate.accept(record);
    if (isInMaintenance(state.status) || !state.status.connected) return;
    if (scopeChanged || wasInMaintenance) await reloadStatus();
  }

  const { run, action } = createCommandRunner({
    ...reading,
    toasts,
    localize,
    pollStatus,
    inlineNoticeVisible: () => readiness.inlineNoticeVisible.value,
  });
  const integration = createIntegrationActions({
    ...reading,
    action,
    run,
    pollStatus,
    openClawCard: () => readiness.openClawCard.value,
    protocolReady: () => readiness.protocolReady.value,
  });
  const updates = createApplicationUpdates({ state, api, action, nextTick });
  const receiving = createReceivingCommands({
    state,
    api,
    action,
    pollStatus,
    reloadStatus,
    control: () => readiness.receivingControlState.value,
  });

  scope.run(() => {
    watch(() => [state.page, state.settings, readiness.inlineNoticeVisible.value], updateRuntimeNotification);
    const cards = () => (state.snapshot ? platformConnections(state.snapshot, state.capabilities) : []);
    watch(
      () => [state.status.accountScope, state.status.changeScope, state.status.connected, cards()] as const,
      ([, , , shown]) => connections.observeConnectionOrder(sourcePlatforms, shown),
      { immediate: true },
    );
  });

  return {
    api,
    state,
    generation,
    run,
    action,
    pollStatus,
    reloadStatus,
    loadInitialState,
    loadAgain,
    refreshUsage,
    /** Says that something worked, where `run` can't. */
    announce: (text: string) => toasts.success(localize(text)),
    /** For what needs more than a sentence; its texts are translated already. */
    notify: toasts,
    collaboration,
    changePreferences: preferences.change,
    ...navigation,
    ...readiness,
    ...recent,
    ...connections,
    ...integration,
    ...updates,
    ...receiving,
    stop: () => scope.stop(),
  };
}

/** A service without collaborations has none to show. */
async function readCollaborations(api: Partial<TavirnBridge>, input: CollaborationQuery): Promise<unknown> {
  try {
    return await api.browserReviews!({ ...input, authorization_revision: input.authorization_revision });
  } catch (error) {
    const code = errorCode(error).split(': ').at(-1)!;
    if (!['not_found', 'invalid_api_path', 'receiver_forbidden'].includes(code)) throw error;
    return { items: [], total: 0, next: null };
  }
}
