import type { AccountService } from '../../contracts/account.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, ProfileView, RuntimeConnection } from '../../contracts/profile.js';
import type { AddedConnection, ConnectionKind, TestStatus } from '../../contracts/runtimes/connections.js';
import type { NativeContext } from '../../contracts/runtimes/installation.js';
import {
  connectionAllows,
  connectionId,
  connectionRows,
  isInstallationOf,
  resolveConnection,
  withConnection,
  withConnectionsSeen,
} from '../../domain/runtimes/agent-connections.js';
import { agentFacts } from '../../domain/runtimes/agents.js';
import type { ConnectionCandidate } from '../../host/runtimes/connection-scan.js';
import type { AgentAccess } from './agent-access.js';
import type { ConnectionsContext, ConnectionSource, Conversation } from './connection-sources.js';

type Runtimes = ProfileView['runtimes'];

interface Dependencies {
  account: Pick<AccountService, 'update'>;
  access: Pick<AgentAccess, 'runChange' | 'verifyNativeConnection'>;
  summary(runtimes: Runtimes): Promise<RuntimeRow[]>;
  scan(runtime: string, manifests: readonly Manifest[]): Promise<ConnectionCandidate[]>;
  conversations(manifest: Manifest, kind: ConnectionKind): Promise<Conversation[]>;
  test(manifest: Manifest, context: NativeContext, id: string, message: string): Promise<TestStatus>;
  /** Installs what the connection needs. */
  install(
    request: { action: 'install-connection' | 'repair-connection'; runtime: string } & Record<string, unknown>,
  ): Promise<unknown>;
}

/** Only this runtime's, as the summary wants them. */
const installationsOf = (runtimes: Runtimes, runtime: string): Record<string, Manifest> =>
  Object.fromEntries(Object.entries(runtimes ?? {}).filter(([, manifest]) => manifest.runtime === runtime));

/** Whether a found environment stands for this installation. */
const isSame = (manifest: Manifest, candidate: ConnectionCandidate): boolean =>
  candidate.instanceId
    ? manifest.instanceId === candidate.instanceId
    : isInstallationOf(manifest, { ...candidate, profile: candidate.kind });

/** Command lines, desktop applications and gateways of the native runtimes. */
export function createNativeConnections(deps: Dependencies): ConnectionSource {
  async function list(context: ConnectionsContext, runtime: string) {
    const installations = installationsOf(context.current().runtimes, runtime);
    const rows = await deps.summary(installations);
    context.assertCurrent();
    return Object.values(installations).flatMap((manifest, at) => connectionRows(manifest, rows[at]!));
  }

  async function find(context: ConnectionsContext, runtime: string): Promise<ConnectionCandidate[]> {
    const found = await deps.scan(runtime, Object.values(installationsOf(context.current().runtimes, runtime)));
    context.assertCurrent();
    return found;
  }

  return {
    list,

    async scan(context, runtime) {
      const { pluginPerVersion } = agentFacts(runtime)!;
      const candidates = await find(context, runtime);
      const listed = new Set((await list(context, runtime)).map((row) => row.connectionId));
      const manifests = Object.values(context.current().runtimes ?? {});
      return candidates.map((candidate) => {
        const { id, kind, version, profile, launchRequired } = candidate;
        const manifest = manifests.find((saved) => isSame(saved, candidate));
        const installed = manifest !== undefined && listed.has(connectionId(manifest.instanceId ?? '', kind));
        const refreshRequired = installed && pluginPerVersion === true && manifest.version !== version;
        return { id, kind, version, profile, installed, launchRequired, refreshRequired };
      });
    },

    async add(context, runtime, id) {
      const candidate = (await find(context, runtime)).find((found) => found.id === id);
      if (!candidate) throw new Failure('runtime_candidate_unavailable');
      return (await deps.install({ action: 'install-connection', runtime, candidate })) as AddedConnection;
    },

    resolve(context, runtime, id) {
      const { manifest, kind } = resolveConnection(context.current().runtimes, id, runtime);
      const { instanceId = '', installationId = '' } = manifest;

      async function update(patch: RuntimeConnection): Promise<void> {
        // Its other kinds go on receiving when an older installation gets its first entry.
        const [row] = manifest.connections ? [] : await deps.summary({ [instanceId]: manifest });
        await deps.account.update((owner) => {
          const latest = resolveConnection(owner.runtimes, id, runtime).manifest;
          const changed = withConnection(withConnectionsSeen(latest, row?.hosts ?? {}), kind, patch);
          return { ...owner, runtimes: { ...owner.runtimes, [instanceId]: changed } };
        }, context.assertCurrent);
      }

      return {
        enabled: connectionAllows(manifest, kind, false),
        async repair() {
          await deps.install({ action: 'repair-connection', runtime, instanceId, kind });
          return undefined;
        },
        rename: (name) => deps.access.runChange(context, 'rename', () => update({ name })),
        toggle: (enabled) => deps.access.runChange(context, 'toggle-connection', () => update({ enabled })),
        remove: (assertIdle) =>
          deps.access.runChange(context, 'remove-connection', () => {
            assertIdle();
            return update({ enabled: false, removed: true });
          }),
        conversations: () => deps.conversations(manifest, kind),
        assertSame() {
          if (resolveConnection(context.current().runtimes, id, runtime).manifest !== manifest) {
            throw new Failure('runtime_instance_unavailable');
          }
        },
        send: (target, testId, message) => deps.test(manifest, target.context!, testId, message),
        verify: () =>
          deps.access.verifyNativeConnection(context, { runtime, connectionId: String(id), installationId }),
      };
    },
  };
}
