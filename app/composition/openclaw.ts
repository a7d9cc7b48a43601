import type { RequestHandlers } from '../window-bridge/registry.js';
import type { AgentAccess } from '../lib/application/runtimes/agent-access.js';
import type { FullStatus } from '../lib/contracts/desktop-status.js';
import { latestRecord } from '../lib/domain/openclaw/integration.js';
import { later } from './later.js';
import { composeIntegration } from './openclaw/integration.js';
import { composePlugins, type PluginNeeds, type Plugins } from './openclaw/plugins.js';

interface Dependencies extends PluginNeeds {
  runtimes: PluginNeeds['runtimes'] & { access: AgentAccess };
}

/** The plugin inside OpenClaw, the collaboration rules, and what agents' plugins ask over the socket. */
export function composeOpenClaw(needs: Dependencies) {
  const { ground, accounts } = needs;
  // `plugins` is a constant declared below, so `later` defers reading it. `composeIntegration` may
  // use it inside callbacks, but reading a member while composing throws.
  const { integration, host, updates, inspect, checkConnection } = composeIntegration({
    ...needs,
    ...later({ plugins: () => plugins }),
  });
  const plugins: Plugins = composePlugins({
    ...needs,
    integration: {
      running(binding) {
        // An operation that was started for another account counts as not running for this one.
        const operation = integration.operation();
        return operation?.binding === binding && operation.running;
      },
      async activated(installationId) {
        // The remembered health goes first, so that it isn't used for the new copy while the
        // backup is being confirmed.
        integration.invalidateHealth();
        await host.confirmBackup(installationId);
      },
    },
  });
  const { rules } = plugins;

  const forget = () => {
    integration.reset();
    rules.reset();
  };
  // An invalidated login resets the rules but leaves the integration's state, unlike the three
  // events that call `forget`.
  accounts.follow({ connected: forget, reset: forget, cleared: forget, invalidated: rules.reset, drain: rules.drain });

  function status(): Pick<FullStatus, 'integration' | 'integrationOperation' | 'openClawPaused' | 'pluginUpdate'> {
    const profile = ground.profile();
    const binding = ground.accountBinding();
    const operation = integration.operation();
    // Without a matching record the plugin counts as not installed. An operation of another
    // account is hidden, yet while it runs it still holds back the update notice.
    return {
      integration: latestRecord(integration.health(), profile) ?? { installed: false },
      integrationOperation: operation?.binding === binding ? operation : null,
      openClawPaused: profile?.openClawPaused ?? false,
      pluginUpdate: accounts.session.state.connected && !operation?.running ? updates.snapshot() : null,
    };
  }

  return {
    ...plugins,
    integration,
    updates,
    observe: integration.observe,
    inspect,
    checkConnection,
    status,
    requests: {
      ...plugins.requests,
      agentIntegration: integration.execute,
    } satisfies Partial<RequestHandlers>,
  };
}

export type OpenClaw = ReturnType<typeof composeOpenClaw>;
