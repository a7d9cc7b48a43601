import type { RequestHandlers } from '../bridge/registry.js';
import type { FullStatus, RuntimeRow } from '../lib/contracts/desktop-status.js';
import { Failure } from '../lib/contracts/failure.js';
import * as standIn from '../stand-ins/index.js';
import type { Accounts } from './accounts.js';
import type { Ground } from './ground.js';
import type { Reception } from './reception.js';

interface Needs {
  ground: Ground;
  accounts: Accounts;
  reception: Reception;
  // Built later.
  desktop: { chooseFile(title: string): Promise<string | null> };
}

/** The agents on this computer and their access to feedback. */
export function composeRuntimes({ ground, accounts, reception: { receiver }, desktop }: Needs) {
  const { operations } = ground;
  const access = standIn.createAgentAccess();
  const checks = standIn.createConnectionCheck();
  const connections = standIn.createAgentConnections();
  const updates = standIn.createNativeUpdateChecks();

  const clearChecks = () => {
    checks.clear();
    connections.clearTests();
  };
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
      pluginUpdateBlocked:
        operations.connectionBusy ||
        operations.activeRegistrations > 0 ||
        Boolean(receiver.starting) ||
        receiver.stopping,
    };
  }

  return {
    access,
    updates,
    clearChecks,
    get agent() {
      return access.binary;
    },
    summary: standIn.runtimeSummary,
    configure: standIn.configureRuntime,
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
