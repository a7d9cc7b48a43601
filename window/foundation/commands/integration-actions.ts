/*
 * Runs the operations on the OpenClaw plugin and carries their results into the window's state.
 * The three commands check whether they may start, then go through one shared path that sends the
 * request, applies the result and polls the status afterwards. Answers that arrive after the
 * generation has changed are returned but not applied.
 */
import type { IntegrationResult, OperationInput } from '../../../app/lib/contracts/openclaw/integration.js';
import type { BridgeClient } from '../bridge-client.js';
import type { WindowState } from '../state.js';
import type { OpenClawCard } from '../views/openclaw-card.js';
import type { Action, Run } from './run.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  action: Action;
  run: Run;
  pollStatus(): Promise<unknown>;
  generation(): number;
  openClawCard(): OpenClawCard;
  protocolReady(): boolean;
}

/** Installs, updates and reloads the plugin inside OpenClaw. */
export function createIntegrationActions(deps: Deps) {
  const { state, api, action, run, pollStatus, generation } = deps;

  // The integration record is replaced as a whole, while an absent operation leaves the previous
  // one. For `pluginUpdate` the key decides and not the value, so that an empty value can clear an
  // earlier update.
  function applyIntegrationResult(result: IntegrationResult) {
    const { operation, pluginUpdate, ...integration } = result;
    state.status.integration = integration;
    if (operation) state.status.integrationOperation = operation;
    if ('pluginUpdate' in result) state.status.pluginUpdate = pluginUpdate;
  }

  async function readIntegrationOperation() {
    const begun = generation();
    const operation = await api.agentIntegration({ action: 'operation' });
    // No operation on record leaves the shown one in place.
    if (operation && begun === generation()) state.status.integrationOperation = operation;
  }

  /** A failed operation leaves its stage and its error in the record of the main process. */
  async function operate(request: OperationInput, apply: (result: IntegrationResult) => void) {
    const begun = generation();
    try {
      const result = await api.agentIntegration(request);
      if (begun === generation()) {
        applyIntegrationResult(result);
        apply(result);
      }
      return result;
    } catch (error) {
      // Fetches the recorded stage before the error goes on. If this read fails too, its error is
      // dropped, so the caller still gets the original one.
      if (begun === generation()) await readIntegrationOperation().catch(() => {});
      throw error;
    } finally {
      // Runs after success and failure alike, without holding up the result.
      void pollStatus().catch(() => {});
    }
  }

  function clearErrors(...keys: string[]) {
    for (const key of keys) delete state.errors[key];
  }

  return {
    applyIntegrationResult,
    readIntegrationOperation,

    async reloadPlugin() {
      // The first flag covers a command of this window, the second an operation that the status
      // reports as running.
      if (state.busy.integration || state.status.integrationOperation?.running) return;
      // With an update at hand, nothing is reloaded: the dialog opens instead.
      if (state.status.pluginUpdate?.available) {
        state.pluginUpdateOpen = true;
        return;
      }
      await action('integration', () =>
        operate({ action: 'reload' }, (result) => {
          if (state.pluginUpdateOpen) state.pluginUpdateResult = result;
          clearErrors('integration', 'agentCheck', 'agentHealth', 'pluginUpdate');
        }),
      );
    },

    async installPluginUpdate(planId: unknown) {
      if (state.busy.pluginUpdate) return undefined;
      // Clears the result of an earlier attempt, which would otherwise remain if this one fails.
      state.pluginUpdateResult = null;
      return run('pluginUpdate', () =>
        operate({ action: 'update', planId }, (result) => {
          state.pluginUpdateResult = result;
          clearErrors('integration', 'agentHealth', 'agentCheck');
        }),
      );
    },

    async installPlugin(refreshRuntime = false) {
      const card = deps.openClawCard();
      // Returns silently if the card is busy or the environment or protocol isn't ready; no error
      // is set.
      if (card.busy || !card.environmentReady || !deps.protocolReady()) return;
      await action('integration', () =>
        operate({ action: 'install', refreshRuntime }, () => clearErrors('agentCheck', 'agentHealth')),
      );
    },
  };
}
