/*
 * Joins the OpenClaw row and the native rows into one list and runs their checks and updates.
 * Updates go strictly one at a time, each waiting until the application is idle, while checks may
 * run side by side. Results are kept per plugin and feed back into the rows, which decide what is
 * updatable or checkable next. All of it belongs to one account: when the login or space changes,
 * the progress is thrown away and late answers are ignored.
 */
import { computed, onUnmounted, ref, shallowReactive, watch } from 'vue';
import { errorCode, errorText } from '../../foundation/errors.js';
import type { Store } from '../../foundation/store.js';
import { useNativePlugins } from './native-plugins.js';
import { openClaw, useOpenClawPlugin } from './openclaw-plugin.js';
import type { PluginRow, Progress, Result } from './plugin-row.js';

/**
 * Milliseconds between two looks at the status.
 */
const waitStep = 1000;

/** All plugins that Tavirn put into agents: which have news, and how they get them, one after the other. */
export function usePluginUpdates(store: Store) {
  const { state, pollStatus, reloadPlugin, installPlugin } = store;
  const results = shallowReactive(new Map<string, Result>());
  const updating = ref(false);
  const waiting = ref(false);
  const current = ref('');
  // Goes up with each reset; work that started under a lower number is out of date.
  let scope = 0;

  // The fields are joined into a string so that an equal status doesn't trigger a reset. The
  // synchronous flush invalidates running work at the moment of the change, before an awaited
  // answer can be written to the new account.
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

  /** What it gives turns false once the account has changed. */
  function sameAccount() {
    const own = scope;
    return () => own === scope;
  }

  const progress: Progress = { results, isUpdating: (id) => updating.value && current.value === id };
  const openClawPlugin = useOpenClawPlugin(store, progress);
  const natives = useNativePlugins(store, progress);
  const rows = computed<PluginRow[]>(() => [openClawPlugin.row.value, ...natives.value]);
  const queue = computed(() => rows.value.filter(({ updatable }) => updatable));

  const busy = computed(
    () => updating.value || Boolean(state.busy.pluginUpdate || openClawPlugin.operation.value?.running),
  );
  const checking = computed(() => [...results.values()].some((result) => result.state === 'checking'));

  // A second check of the same plugin is ignored while the first runs. Outdated checks write no
  // result, as the map may already belong to another account.
  async function check(row: PluginRow) {
    if (results.get(row.id)?.state === 'checking') return;
    const isCurrent = sameAccount();
    results.set(row.id, { state: 'checking' });
    try {
      await row.check(isCurrent);
      if (isCurrent()) results.set(row.id, { state: 'checked' });
    } catch (error) {
      if (isCurrent()) results.set(row.id, { state: 'failed', error: errorText(error) });
    }
  }

  // Polls until the application is neither busy nor blocked for plugin updates. A failing poll
  // ends the wait with an error, which `updateAll` records for the plugin.
  async function idle(isCurrent: () => boolean) {
    while (isCurrent() && (state.status.busy || state.status.pluginUpdateBlocked)) {
      waiting.value = true;
      await new Promise((resolve) => setTimeout(resolve, waitStep));
      if (isCurrent()) await pollStatus();
    }
    if (isCurrent()) waiting.value = false;
  }

  async function update(row: PluginRow, isCurrent: () => boolean) {
    await idle(isCurrent);
    if (!isCurrent()) return;
    const result = await row.update(isCurrent);
    if (!result || !isCurrent()) return;
    results.set(row.id, result);
    // The installation has succeeded by now, so a failed poll is swallowed; otherwise it would
    // replace the result with an error.
    await pollStatus().catch(() => {});
  }

  async function updateAll() {
    if (busy.value) return;
    const isCurrent = sameAccount();
    updating.value = true;
    // The loop keeps the list as it was at the start. Rows computed anew during the run neither
    // join it nor drop out, and one failure doesn't stop the plugins after it.
    for (const row of queue.value) {
      current.value = row.id;
      results.delete(row.id);
      try {
        await update(row, isCurrent);
      } catch (error) {
        if (!isCurrent()) return;
        results.set(row.id, { state: 'failed', error: errorText(error) });
        // The plan was replaced in the meantime. Checking again fetches the current one, and its
        // result takes the place of the failure.
        if (errorCode(error).includes('plugin_update_changed')) await check(row);
      }
      // After a change of account `reset` has already cleared the flags, and a newer run may have
      // set them again, so they are left alone.
      if (!isCurrent()) return;
    }
    updating.value = waiting.value = false;
    current.value = '';
  }

  function goToRepair() {
    Object.assign(state, { page: 'agents', connection: openClaw, agentTab: 'repair', pluginUpdateOpen: false });
  }

  return {
    openClaw: openClawPlugin,
    natives,
    queue,
    busy,
    checking,
    waiting,
    /** It installs now, and waits for nothing else. */
    isInstalling: (id: string) => progress.isUpdating(id) && !waiting.value,
    offered: computed(() => busy.value || rows.value.some(({ calls }) => calls)),
    canCheck: computed(() => rows.value.some(({ checkable }) => checkable)),
    updateAll,
    goToRepair,
    // Opening the dialog starts with a clean slate, but not in the middle of an update or check,
    // whose progress would vanish.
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
      await Promise.all(rows.value.filter(({ checkable }) => checkable).map(check));
    },
    // The earlier results are dropped first, so that the row shows the outcome of the reload.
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
