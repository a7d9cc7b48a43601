import type { AgentAccess } from '../../lib/application/runtimes/agent-access.js';
import { createAgentConnections } from '../../lib/application/runtimes/agent-connections.js';
import { createConnectionCheck } from '../../lib/application/runtimes/connection-check.js';
import { createNativeConnections } from '../../lib/application/runtimes/native-connections.js';
import { createOpenClawConnection } from '../../lib/application/runtimes/openclaw-connection.js';
import { systemTimers } from '../../lib/contracts/time.js';
import { withIntegration } from '../../lib/domain/openclaw/integration.js';
import type { createAgentProbe } from '../../lib/host/openclaw/agent-probe.js';
import { createLocalGatewayConnections } from '../../lib/host/openclaw/local-gateway.js';
import { createConnectionScan } from '../../lib/host/runtimes/connection-scan.js';
import { createOpenConversations } from '../../lib/host/runtimes/conversations/open-conversations.js';
import type { Accounts } from '../account.js';
import type { Ground } from '../ground.js';
import type { OpenClaw } from '../openclaw.js';
import type { Reception } from '../reception.js';
import type { NativeRuntimes } from './native-runtimes.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  reception: Reception;
  openclaw: OpenClaw;
  native: NativeRuntimes;
  access: AgentAccess;
  probe: ReturnType<typeof createAgentProbe>;
  changed(): Promise<unknown>;
  /** Everything that is asked about native runtimes, here in the name of a chosen connection. */
  configure(request: unknown, selected: true): Promise<unknown>;
}

/** The ways in which agents on this computer reach Tavirn, and the proof that they do. */
export function composeAgentConnections(needs: Dependencies) {
  const { ground, accounts, reception, openclaw, native, access, changed } = needs;
  const { account, contexts } = accounts;
  const { environments } = ground;
  const { searchPath, home, afterShellAnswer } = environments;
  const gateway = createLocalGatewayConnections({ binary: () => access.binary, environment: environments.agentEnv });
  const clock = { now: Date.now, timers: systemTimers };

  const connections = createAgentConnections({
    ...clock,
    capture: () => contexts.capture(),
    openClaw: createOpenClawConnection({
      account,
      access,
      integration: openclaw.integration,
      probe: needs.probe,
      gateway: { ...gateway, conversations: afterShellAnswer(gateway.conversations) },
    }),
    native: createNativeConnections({
      account,
      access,
      summary: native.runtime.summary,
      scan: createConnectionScan({ agents: native.agents, searchPath, home }),
      conversations: createOpenConversations(native.driver.checkRuntime),
      test: native.driver.runRuntime,
      install: (request) => needs.configure(request, true),
    }),
    changed,
  });

  const checks = createConnectionCheck({
    ...clock,
    capture: () => contexts.capture(),
    prepare: afterShellAnswer(async (manifest, kind) => {
      await native.packages.ensureConnectionCheck(manifest);
      await native.setupOf(manifest)?.prepareCheck?.(manifest, kind);
    }),
    prepareOpenClaw: openclaw.checkConnection,
    queueCodex: (manifest, ...message) => native.setupOf(manifest)!.queueMessage!(manifest, ...message),
    async save(context, input, assertTarget) {
      if (input.runtime !== 'openclaw') return access.verifyNativeConnection(context, input, assertTarget);
      await reception.commands.checkSession(String(input.session), String(input.agent));
      return account.update((profile) => {
        assertTarget(profile);
        return withIntegration(profile, { verified: true });
      }, context.assertCurrent);
    },
    changed,
  });

  return {
    connections,
    checks,
    clear() {
      checks.clear();
      connections.clearTests();
    },
  };
}
