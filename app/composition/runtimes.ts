import type { RequestHandlers } from '../window-bridge/registry.js';
import { createAgentAccess } from '../lib/application/runtimes/agent-access.js';
import { createNativeUpdateChecks } from '../lib/application/runtimes/native-update-checks.js';
import { createRuntimeConfigurationService } from '../lib/application/runtimes/runtime-configuration.js';
import { createRuntimeRequests, type ConfigureRuntime } from '../lib/application/runtimes/runtime-requests.js';
import type { FullStatus, RuntimeRow } from '../lib/contracts/desktop-status.js';
import { Failure } from '../lib/contracts/failure.js';
import type { OperationLifecycle } from '../lib/contracts/operations.js';
import { createSteadyClock, systemTimers } from '../lib/contracts/time.js';
import { createAgentProbe } from '../lib/host/openclaw/agent-probe.js';
import type { Accounts } from './account.js';
import type { Ground } from './ground.js';
import type { OpenClaw } from './openclaw.js';
import type { Reception } from './reception.js';
import { composeAgentConnections } from './runtimes/agent-connections.js';
import { composeNativeRuntimes } from './runtimes/native-runtimes.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  reception: Reception;
  openclaw: OpenClaw;
  // Built later.
  coordination: { lifecycle: OperationLifecycle; notifyAgentConnectionsChanged(): Promise<void> };
  desktop: { chooseFile(title: string): Promise<string | null> };
}

/** The agents on this computer and their access to feedback. */
export function composeRuntimes({ ground, accounts, reception, openclaw, coordination, desktop }: Dependencies) {
  const { operations, environments, log } = ground;
  const native = composeNativeRuntimes(ground, () => accounts.untilQuit('changes'));
  const probe = createAgentProbe({
    searchPath: environments.searchPath,
    environment: environments.agentEnv,
    log,
    home: environments.home,
  });
  const access = createAgentAccess({
    account: accounts.account,
    operations,
    lifecycle: { drainReceiver: (owner) => coordination.lifecycle.drainReceiver(owner) },
    receiver: reception.receiver,
    async writers() {
      await accounts.account.drain();
      await openclaw.rules.drain();
    },
    quitting: ground.leaving,
    receiverChanged: () => ground.publish('receiver.changed'),
    log,
    timers: systemTimers,
    probe,
    openclaw: openclaw.integration,
    runtimeSummary: native.runtime.summary,
  });
  const changed = () => coordination.notifyAgentConnectionsChanged();
  const updates = createNativeUpdateChecks({
    check: (manifest) => native.packages.check(manifest, native.host.version()),
    changed: () => ground.publish('receiver.changed'),
    now: createSteadyClock(),
  });
  const { connections, checks, ...agentConnections } = composeAgentConnections({
    ground,
    accounts,
    reception,
    openclaw,
    native,
    access,
    probe,
    changed,
    configure: (...request) => configure(...request),
  });

  const configuration = createRuntimeConfigurationService({
    captureContext: () => accounts.contexts.capture(),
    account: accounts.account,
    saveManifest: (context, manifest) =>
      accounts.account.update(
        (profile) => ({ ...profile, runtimes: { ...profile.runtimes, [manifest.instanceId!]: manifest } }),
        context.assertCurrent,
      ),
    access,
    runtime: native.runtime,
    packages: native.packages,
    host: native.host,
    refreshUpdates: updates.refresh,
  });
  const configure: ConfigureRuntime = createRuntimeRequests({
    configuration,
    connections,
    checks,
    log,
    captureContext: () => accounts.contexts.capture(),
    changed,
  });

  const clearChecks = agentConnections.clear;
  accounts.follow({
    loaded(owner) {
      clearChecks();
      access.select(owner?.agent ?? '');
    },
    connected(owner) {
      clearChecks();
      access.select(owner.agent ?? '');
    },
    reset: () => access.select(''),
    cleared() {
      clearChecks();
      access.select('');
    },
    invalidated: clearChecks,
  });

  const detect = (path?: string | null) => operations.run('agent-detection', {}, () => access.detect(path));

  function status(
    rows: RuntimeRow[],
  ): Pick<FullStatus, 'agent' | 'agentVersion' | 'nativePluginUpdates' | 'pluginUpdateBlocked'> {
    const profile = ground.profile();
    const key = `${accounts.epoch}:${ground.accountBinding()}`;
    return {
      agent: access.binary,
      agentVersion: profile?.agentVersion,
      nativePluginUpdates:
        profile && accounts.session.state.connected ? updates.snapshot(key, profile.runtimes, rows) : {},
      pluginUpdateBlocked: access.updateBlocked,
    };
  }

  return {
    access,
    updates,
    clearChecks,
    confirmConnection: checks.confirm,
    get agent() {
      return access.binary;
    },
    summary: native.runtime.summary,
    conversations: { check: native.driver.checkRuntime, pluginVersion: native.packages.installedVersion },
    prune: native.prune,
    renew: native.renew,
    configure,
    status,
    requests: {
      detectAgent: detect,
      async chooseAgent() {
        const { epoch } = accounts;
        const path = await desktop.chooseFile('选择 OpenClaw 可执行文件');
        if (path === null) return null;
        if (accounts.epoch !== epoch) throw new Failure('selected_service_or_space_changed');
        return detect(path);
      },
    } satisfies Partial<RequestHandlers>,
  };
}

export type Runtimes = ReturnType<typeof composeRuntimes>;
