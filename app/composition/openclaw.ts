import type { RequestHandlers } from '../bridge/registry.js';
import { codeOf } from '../lib/contracts/failure.js';
import type { FullStatus } from '../lib/contracts/desktop-status.js';
import { listenPluginSocket, type PluginServer } from '../lib/host/openclaw/plugin-socket.js';
import * as standIn from '../stand-ins/index.js';
import type { Accounts } from './accounts.js';
import type { Artifacts } from './artifacts.js';
import type { Ground } from './ground.js';
import type { Reception } from './reception.js';

interface Needs {
  ground: Ground;
  accounts: Accounts;
  artifacts: Artifacts;
  reception: Reception;
}

/** The plugin inside OpenClaw, the collaboration rules, and what agents' plugins ask over the socket. */
export function composeOpenClaw({ ground, accounts }: Needs) {
  const { operations, places } = ground;
  const rules = standIn.createRulesService();
  const integration = standIn.createOpenClawIntegration();
  const updates = standIn.createPluginUpdates();
  const commands = standIn.createPluginCommands();
  let socket: PluginServer | undefined;

  const forget = () => {
    integration.reset();
    rules.reset();
  };
  accounts.follow({ connected: forget, reset: forget, cleared: forget, invalidated: rules.reset, drain: rules.drain });

  function status(): Pick<FullStatus, 'integration' | 'integrationOperation' | 'openClawPaused' | 'pluginUpdate'> {
    const profile = ground.profile();
    const binding = ground.accountBinding();
    const { operation, health } = integration;
    return {
      integration: (health?.binding === binding ? health.result : profile?.integration) ?? { installed: false },
      integrationOperation: operation?.binding === binding ? operation : null,
      openClawPaused: profile?.openClawPaused ?? false,
      pluginUpdate: (accounts.session.state.connected && !operation?.running && updates.snapshot()) || null,
    };
  }

  return {
    integration,
    rules,
    updates,
    observe: integration.observe,
    /** For the start-up, which a plugin from an earlier installation must not stop. */
    inspect: () => (ground.profile()?.integration?.installed ? standIn.inspectOpenClawPlugin() : undefined),
    async listenToPlugins() {
      socket ??= await listenPluginSocket({
        directory: places.root(),
        file: places.socketFile(),
        endpoints: standIn.pluginEndpoints,
        dispatch: commands.dispatch,
        safeError: (error) => ground.clean(codeOf(error)),
      });
    },
    closeSocket: () => void socket?.close(),
    status,
    requests: {
      agentIntegration: integration.execute,
      agentRules(input) {
        const reads = input?.action === undefined || input.action === 'get';
        const query = () => rules.query(input);
        return reads ? query() : operations.run('rules-write', {}, query);
      },
    } satisfies Partial<RequestHandlers>,
  };
}

export type OpenClaw = ReturnType<typeof composeOpenClaw>;
