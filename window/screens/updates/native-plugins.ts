/*
 * Builds one update row for each runtime installation from the update plan in the status and the
 * result of what was last done to it. The rows are computed, so they follow whenever `check` or
 * `update` writes a new plan or new runtimes into the state. Only rows that have something to show
 * are passed on.
 */
import { computed } from 'vue';
import type { RuntimeRow } from '../../../app/lib/contracts/desktop-status.js';
import type { NativeUpdatePlan } from '../../../app/lib/contracts/runtimes/plugin-releases.js';
import type { Store } from '../../foundation/store.js';
import type { PluginRow, Progress } from './plugin-row.js';

export interface NativePlugin extends PluginRow {
  installation: RuntimeRow;
  plan: Partial<NativeUpdatePlan>;
}

/** The plugins in the other agents, one for each installation. */
export function useNativePlugins({ api, state }: Store, { results }: Progress) {
  function pluginOf(installation: RuntimeRow): NativePlugin {
    const { runtime, instanceId } = installation;
    const plan: Partial<NativeUpdatePlan> = state.status.nativePluginUpdates?.[instanceId] ?? {};
    const { status, version, revision, error } = plan;
    const result = results.get(instanceId);
    const hasVersion = status === 'available' || status === 'incompatible';
    // The plan can still offer a version that has just been installed, so the same version is no
    // longer updatable, while a newer one is. A failed result allows another check unless an
    // update is available, in which case the update itself can be tried again.
    return {
      id: instanceId,
      installation,
      plan,
      result,
      shown: hasVersion || status === 'error' || (state.pluginUpdateOpen && Boolean(result)),
      // The registry being out of reach is no reason.
      calls: hasVersion || (status === 'error' && error !== 'plugin_registry_unavailable'),
      updatable: status === 'available' && !(result?.state === 'installed' && result.version === version),
      checkable:
        result?.state === 'checking' ||
        (result?.state === 'failed' && status !== 'available') ||
        (status === 'error' && result?.state !== 'installed'),
      // Replaces only this installation's plan, and drops an answer that arrives after the account
      // has changed.
      async check(isCurrent) {
        const answer = await api.api('/api/v1/runtimes', { action: 'refresh-updates', runtime, instanceId });
        if (!isCurrent()) return;
        state.status.nativePluginUpdates = { ...state.status.nativePluginUpdates, [instanceId]: answer };
      },
      // Sends the version and revision of the plan the row was built from, not those of a later
      // one.
      async update(isCurrent) {
        const rows = await api.api('/api/v1/runtimes', { action: 'update', runtime, instanceId, version, revision });
        if (isCurrent()) state.status.runtimes = rows;
        return { state: 'installed', version: version ?? '' };
      },
    };
  }

  return computed(() => (state.status.runtimes ?? []).map(pluginOf).filter(({ shown }) => shown));
}
