/*
 * Derives the update row for the OpenClaw plugin from three parts of the status: the update plan,
 * the integration and the operation in progress. `hasNews` decides whether there is a reason to
 * show it, `message` picks the one error worth showing, and `row` combines both with the last
 * result. The individual parts are returned as well, for callers that need more than the row.
 */
import { computed } from 'vue';
import type { PluginUpdate } from '../../../app/lib/contracts/openclaw/plugin-update.js';
import { errorText } from '../../foundation/errors.js';
import type { Store } from '../../foundation/store.js';
import type { PluginRow, Progress } from './plugin-row.js';

export const openClaw = 'openclaw';

/** The plugin in OpenClaw. Its updates follow a plan that may ask for a repair, and need OpenClaw to load them. */
export function useOpenClawPlugin({ api, state, installPluginUpdate }: Store, { results, isUpdating }: Progress) {
  const plan = computed<Partial<PluginUpdate>>(() => state.status.pluginUpdate ?? {});
  const integration = computed(() => state.status.integration ?? { installed: false });
  // Other kinds of integration work don't concern updates and count as no operation.
  const operation = computed(() => {
    const running = state.status.integrationOperation;
    return running && ['update', 'reload'].includes(running.kind) ? running : null;
  });

  // A running operation is news even while the plugin is disabled or its activation is pending;
  // those two silence everything else.
  const hasNews = computed(() => {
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

  // Order matters: work in progress hides old errors, and the most recent failure comes before the
  // stored ones. The plan's own error comes last. After a successful check, the error of an
  // earlier operation is no longer shown.
  const message = computed(() => {
    const result = results.get(openClaw);
    const runs = isUpdating(openClaw) || operation.value?.running || state.busy.integration;
    if (runs || result?.state === 'checking') return '';
    if (result?.state === 'failed') return result.error;
    if (state.pluginUpdateResult) return '';
    if (operation.value?.kind === 'reload' && state.errors.integration) return state.errors.integration;
    if (state.errors.pluginUpdate) return state.errors.pluginUpdate;
    if (operation.value?.error && result?.state !== 'checked') return errorText(operation.value.error);
    return plan.value.error ? errorText(plan.value.error) : '';
  });

  // The old error is removed first, or `message` would go on showing it after a successful check.
  async function check(isCurrent: () => boolean) {
    delete state.errors.pluginUpdate;
    const answer = await api.agentIntegration({ action: 'checkUpdate' });
    if (isCurrent()) state.status.pluginUpdate = answer;
  }

  const row = computed<PluginRow>(() => {
    const { available, needsRepair, error, planId } = plan.value;
    const result = results.get(openClaw);
    const shown = hasNews.value || (state.pluginUpdateOpen && Boolean(state.pluginUpdateResult ?? result));
    // An error with no update, repair or reload to offer leaves checking again as the way forward.
    const isStuck = message.value !== '' && !available && !needsRepair && !integration.value.reloadRequired;
    return {
      id: openClaw,
      result,
      shown,
      calls: hasNews.value,
      updatable: hasNews.value && Boolean(available) && !needsRepair && !error,
      checkable: shown && (result?.state === 'checking' || isStuck),
      check,
      // No result is given back: for this plugin the outcome is read from the store's
      // `pluginUpdateResult`.
      async update() {
        await installPluginUpdate(planId);
        return undefined;
      },
    };
  });

  return { row, plan, integration, operation, message };
}
