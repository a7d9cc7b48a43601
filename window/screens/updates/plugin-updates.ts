import { computed, onUnmounted, ref, shallowReactive, watch } from 'vue';
import type { RuntimeRow } from '../../../app/lib/contracts/desktop-status.js';
import type { PluginUpdate } from '../../../app/lib/contracts/openclaw/plugin-update.js';
import type { NativeUpdatePlan } from '../../../app/lib/contracts/runtimes/plugin-releases.js';
import { errorCode, errorText } from '../../foundation/errors.js';
import type { Store } from '../../foundation/store.js';

/** What the user has just seen happen to a plugin: a check, an error or the version that was installed. */
export type Result =
  { state: 'checking' | 'checked' } | { state: 'failed'; error: string } | { state: 'installed'; version: string };

export interface NativePlugin {
  row: RuntimeRow;
  plan: Partial<NativeUpdatePlan>;
  result?: Result;
}

type Item = { id: 'openclaw'; planId: unknown } | { id: string; plugin: NativePlugin };

const openClaw = 'openclaw';
const waitStep = 1000;

/** All plugins that Tavirn put into agents: which have news, and how they get them, one after the other. */
export function usePluginUpdates(store: Store) {
  const { api, state, pollStatus, installPluginUpdate, reloadPlugin, installPlugin } = store;
  const results = shallowReactive(new Map<string, Result>());
  const updating = ref(false);
  const waiting = ref(false);
  const current = ref('');
  let scope = 0;

  watch(
    () => {
      const { connected, baseURL, accountScope, spaceId, authorizationRevision } = state.status;
      return JSON.stringify([connected, baseURL, accountScope, spaceId, authorizationRevision]);
    },
    () => reset(),
    { flush: 'sync' },
  );
  onUnmounted(() => reset());

  function reset() {
    scope += 1;
    updating.value = waiting.value = false;
    current.value = '';
    results.clear();
  }

  const plan = computed<Partial<PluginUpdate>>(() => state.status.pluginUpdate ?? {});
  const integration = computed(() => state.status.integration ?? { installed: false });
  const operation = computed(() => {
    const running = state.status.integrationOperation;
    return running && ['update', 'reload'].includes(running.kind) ? running : null;
  });
  const busy = computed(() => updating.value || Boolean(state.busy.pluginUpdate || operation.value?.running));
  const checking = computed(() => [...results.values()].some((result) => result.state === 'checking'));

  const openClawRelevant = computed(() => {
    const { installed, enabled, activationPending, reloadRequired } = integration.value;
    if (!installed) return false;
    if (operation.value?.running) return true;
    if (enabled === false || activationPending) return false;
    const { available, needsRepair, state: planState, error } = plan.value;
    return Boolean(
      available ||
      needsRepair ||
      planState === 'host_update_required' ||
      error ||
      operation.value?.error ||
      reloadRequired,
    );
  });
  const openClawShown = computed(
    () =>
      openClawRelevant.value || (state.pluginUpdateOpen && Boolean(state.pluginUpdateResult ?? results.get(openClaw))),
  );

  const natives = computed<NativePlugin[]>(() =>
    (state.status.runtimes ?? []).flatMap((row) => {
      const own: Partial<NativeUpdatePlan> = state.status.nativePluginUpdates?.[row.instanceId] ?? {};
      const result = results.get(row.instanceId);
      const hasNews = ['available', 'incompatible', 'error'].includes(own.status ?? '');
      return hasNews || (state.pluginUpdateOpen && result) ? { row, plan: own, result } : [];
    }),
  );

  const queue = computed<Item[]>(() => {
    const { available, needsRepair, error, planId } = plan.value;
    const first: Item[] =
      openClawRelevant.value && available && !needsRepair && !error ? [{ id: openClaw, planId }] : [];
    const isNew = ({ plan: own, result }: NativePlugin) =>
      own.status === 'available' && !(result?.state === 'installed' && result.version === own.version);
    return [...first, ...natives.value.filter(isNew).map((plugin) => ({ id: plugin.row.instanceId, plugin }))];
  });

  /** The registry being out of reach is no reason to call the user. */
  const offered = computed(
    () =>
      busy.value ||
      openClawRelevant.value ||
      natives.value.some(
        ({ plan: own }) =>
          ['available', 'incompatible'].includes(own.status ?? '') ||
          (own.status === 'error' && own.error !== 'plugin_registry_unavailable'),
      ),
  );

  const openClawMessage = computed(() => {
    const result = results.get(openClaw);
    const runs = (updating.value && current.value === openClaw) || operation.value?.running || state.busy.integration;
    if (runs || result?.state === 'checking') return '';
    if (result?.state === 'failed') return result.error;
    if (state.pluginUpdateResult) return '';
    if (operation.value?.kind === 'reload' && state.errors.integration) return state.errors.integration;
    if (state.errors.pluginUpdate) return state.errors.pluginUpdate;
    if (operation.value?.error && result?.state !== 'checked') return errorText(operation.value.error);
    return plan.value.error ? errorText(plan.value.error) : '';
  });

  const canCheckOpenClaw = computed(() => {
    if (!openClawShown.value) return false;
    if (results.get(openClaw)?.state === 'checking') return true;
    const { available, needsRepair } = plan.value;
    return openClawMessage.value !== '' && !available && !needsRepair && !integration.value.reloadRequired;
  });
  const checkable = computed(() =>
    natives.value.filter(({ plan: own, result }) => {
      if (result?.state === 'checking') return true;
      if (result?.state === 'failed' && own.status !== 'available') return true;
      return own.status === 'error' && result?.state !== 'installed';
    }),
  );

  async function check<Answer>(id: string, read: () => Promise<Answer>, take: (answer: Answer) => void) {
    if (results.get(id)?.state === 'checking') return;
    const own = scope;
    results.set(id, { state: 'checking' });
    try {
      const answer = await read();
      if (own !== scope) return;
      take(answer);
      results.set(id, { state: 'checked' });
    } catch (error) {
      if (own === scope) results.set(id, { state: 'failed', error: errorText(error) });
    }
  }

  function checkOpenClaw() {
    delete state.errors.pluginUpdate;
    const read = () => api.agentIntegration({ action: 'checkUpdate' });
    return check(openClaw, read, (answer) => (state.status.pluginUpdate = answer));
  }

  function checkNative({ row: { runtime, instanceId } }: NativePlugin) {
    const read = () => api.api('/api/v1/runtimes', { action: 'refresh-updates', runtime, instanceId });
    return check(instanceId, read, (answer) => {
      state.status.nativePluginUpdates = { ...state.status.nativePluginUpdates, [instanceId]: answer };
    });
  }

  /** False once the account has changed. */
  async function idle(own: number): Promise<boolean> {
    while (state.status.busy || state.status.pluginUpdateBlocked) {
      waiting.value = true;
      await new Promise((resolve) => setTimeout(resolve, waitStep));
      if (own !== scope) return false;
      await pollStatus();
      if (own !== scope) return false;
    }
    waiting.value = false;
    return true;
  }

  async function update(item: Item, own: number) {
    if (!(await idle(own))) return;
    if ('planId' in item) return void (await installPluginUpdate(item.planId));
    const { row, plan: next } = item.plugin;
    const { version, revision } = next;
    const { runtime, instanceId } = row;
    const rows = await api.api('/api/v1/runtimes', { action: 'update', runtime, instanceId, version, revision });
    if (own !== scope) return;
    state.status.runtimes = rows;
    results.set(instanceId, { state: 'installed', version: version ?? '' });
    await pollStatus().catch(() => {});
  }

  async function updateAll() {
    if (busy.value) return;
    const own = scope;
    updating.value = true;
    for (const item of queue.value) {
      current.value = item.id;
      results.delete(item.id);
      if (item.id === openClaw) delete state.errors.pluginUpdate;
      try {
        await update(item, own);
      } catch (error) {
        if (own !== scope) return;
        results.set(item.id, { state: 'failed', error: errorText(error) });
        const hasChanged = errorCode(error).includes('plugin_update_changed');
        if ('plugin' in item && hasChanged) await checkNative(item.plugin);
      }
      if (own !== scope) return;
    }
    updating.value = waiting.value = false;
    current.value = '';
  }

  function goToRepair() {
    Object.assign(state, { page: 'agents', connection: openClaw, agentTab: 'repair', pluginUpdateOpen: false });
  }

  return {
    plan,
    integration,
    operation,
    busy,
    checking,
    waiting,
    updating,
    current,
    results,
    natives,
    queue,
    offered,
    openClawShown,
    openClawMessage,
    updateAll,
    goToRepair,
    canCheck: computed(() => canCheckOpenClaw.value || checkable.value.length > 0),
    open() {
      if (!busy.value && !checking.value) {
        results.clear();
        state.pluginUpdateResult = null;
        delete state.errors.pluginUpdate;
      }
      state.pluginUpdateOpen = true;
    },
    async checkAgain() {
      if (busy.value || checking.value) return;
      await Promise.all([...checkable.value.map(checkNative), canCheckOpenClaw.value && checkOpenClaw()]);
    },
    reload() {
      results.delete(openClaw);
      state.pluginUpdateResult = null;
      return reloadPlugin();
    },
    repair() {
      goToRepair();
      return installPlugin(true);
    },
  };
}

export type PluginUpdates = ReturnType<typeof usePluginUpdates>;
