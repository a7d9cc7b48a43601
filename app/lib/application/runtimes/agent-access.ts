import type { AccountService } from '../../contracts/account.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Frozen, IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import { latestRecord } from '../../domain/openclaw/integration.js';
import { isNativeRuntime } from '../../domain/runtimes/agents.js';
import { receivingAgents, type ReceivingAgents } from '../../domain/runtimes/receiving-agents.js';
import { createConnectionVerification } from './connection-verification.js';
import { createReceiverChanges, type ChangeContext, type ReceiverChangesDependencies } from './receiver-changes.js';

export interface Dependencies extends ReceiverChangesDependencies {
  account: AccountService;
  /** Finds the OpenClaw executable. */
  probe: {
    detect(
      manual: string | null | undefined,
      saved: string,
      assertCurrent: () => void,
    ): Promise<{ path: string; version: string }>;
  };
  openclaw: {
    health(): { binding: string; result: Frozen<IntegrationRecord> } | null;
    operation(): { running: boolean } | null | undefined;
  };
  runtimeSummary(runtimes: ProfileView['runtimes']): Promise<RuntimeRow[]>;
}

type ServiceCapabilities = Readonly<Record<string, unknown>> | null;

/** Decides which agents receive feedback, and lets no change of them meet a receiver at work. */
export function createAgentAccess(deps: Dependencies) {
  const { account, operations, lifecycle, receiver, openclaw } = deps;
  let agent = '';

  async function receiving(capabilities: ServiceCapabilities): Promise<ReceivingAgents> {
    return receivingAmong(await deps.runtimeSummary(account.profile?.runtimes), capabilities);
  }

  function receivingAmong(rows: readonly RuntimeRow[], capabilities: ServiceCapabilities): ReceivingAgents {
    const { profile } = account;
    const integration = latestRecord(openclaw.health(), profile);
    return receivingAgents({ agent, openClawPaused: profile?.openClawPaused, integration }, rows, capabilities);
  }

  function contextOf(owner: ProfileView): ChangeContext {
    const { epoch } = account;
    const isCurrent = () => account.epoch === epoch && account.session.isCurrent(owner);
    return {
      epoch,
      assertCurrent() {
        if (!isCurrent()) throw new Failure('selected_service_or_space_changed');
      },
    };
  }

  const changes = createReceiverChanges(deps, receiving);
  const verification = createConnectionVerification({ account, receiver, changes, quitting: deps.quitting });

  /** The profile with this runtime switched on or off as a whole. */
  function switched(latest: ProfileView, owner: ProfileView, runtime: string, enabled: boolean): ProfileView {
    if (runtime === 'openclaw') return { ...latest, openClawPaused: !enabled };
    const runtimes = { ...latest.runtimes };
    for (const [id, manifest] of Object.entries(runtimes)) {
      if (manifest.runtime === runtime && owner.runtimes?.[id]) runtimes[id] = { ...manifest, enabled };
    }
    return { ...latest, runtimes };
  }

  return {
    async detect(manual?: string | null) {
      const { epoch } = account;
      const assertCurrent = () => {
        if (account.epoch !== epoch) throw new Failure('connection_operation_in_progress');
      };
      const { path, version } = await deps.probe.detect(manual, agent, assertCurrent);
      assertCurrent();
      agent = path;
      if (account.profile) {
        const found = { agent: path, agentVersion: version.slice(0, 200) };
        await account.update((profile) => ({ ...profile, ...found }), assertCurrent);
      }
      return { path, version };
    },
    receiving,
    /** Agents come and go while this computer receives. */
    noticeReady(rows: readonly RuntimeRow[]) {
      if (!account.profile || !receiver.routes) return;
      try {
        verification.noticeReady(contextOf(account.profile), receivingAmong(rows, receiver.deviceCapabilities));
      } catch {
        // None is ready.
      }
    },

    async setAccess(owner: ProfileView, { runtime, enabled }: { runtime?: unknown; enabled?: unknown }) {
      const known = runtime === 'openclaw' || isNativeRuntime(runtime);
      if (typeof enabled !== 'boolean' || !known) throw new Failure('invalid_runtime_action');
      if (changes.blocked() || openclaw.operation()?.running) throw new Failure('connection_operation_in_progress');
      const { integration, runtimes = {} } = owner;
      const installed =
        runtime === 'openclaw'
          ? integration?.installed && !integration.connectionRemoved
          : Object.values(runtimes).some((manifest) => manifest.runtime === runtime);
      if (!installed) throw new Failure('runtime_instance_unavailable');

      const { epoch, assertCurrent } = contextOf(owner);
      const restart = Boolean(receiver.bridge || receiver.startupRecovery) && !account.profile?.paused;
      const lease = operations.acquire('agent-access');
      try {
        if (restart) await lifecycle.drainReceiver(lease);
        assertCurrent();
        await account.update((latest) => switched(latest, owner, runtime, enabled), assertCurrent);
        deps.receiverChanged();
      } finally {
        lease();
        if (restart) await changes.resume(owner, epoch);
        deps.receiverChanged();
      }
    },
    runChange: changes.runChange,
    reserveIntegration: changes.reserveIntegration,
    verifyNativeConnection: verification.verifyNativeConnection,
    refreshVerifiedRoutes: verification.refreshVerifiedRoutes,

    /** Whether plugin work has to wait. */
    get updateBlocked() {
      return changes.blocked();
    },
    /** The selected OpenClaw executable, '' when there is none. */
    get binary() {
      return agent;
    },
    select(path: string) {
      agent = path;
    },
  };
}

export type AgentAccess = ReturnType<typeof createAgentAccess>;
