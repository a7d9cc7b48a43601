import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, RuntimeConnection } from '../../contracts/profile.js';
import type { ConnectionKind } from '../../contracts/runtimes/connections.js';
import {
  connectionId,
  connectionRows,
  isInstallationOf,
  withConnection,
  withConnectionsSeen,
} from '../../domain/runtimes/agent-connections.js';
import type { ConnectionCandidate } from '../../host/runtimes/connection-scan.js';
import type { RuntimeConfigurationDependencies, RuntimeContext, RuntimeRequest } from './runtime-configuration.js';

export interface InstallRequest {
  candidate?: ConnectionCandidate;
  kind?: any;
  binary?: any;
  home?: any;
  codexSocket?: any;
  profile?: any;
}

interface Installed {
  manifest: Manifest;
  changed: boolean;
  kind?: ConnectionKind;
  answer?: { connectionId: string; existing?: true };
}

/** Reporting it would tell the window to install something. */
const reusable = new Set(['codex', 'hermes']);

type Deps = Pick<RuntimeConfigurationDependencies, 'runtime' | 'packages' | 'host'>;

/** Sets a runtime up, or renews what is there. */
export function createRuntimeInstallation({ runtime: native, packages, host }: Deps) {
  return async function install(context: RuntimeContext, request: RuntimeRequest): Promise<Installed> {
    const { action, runtime } = request;
    const { baseURL, spaceId, runtimes = {} } = context.current();
    const candidate: Partial<ConnectionCandidate> = request.candidate ?? {};
    const scoped = action !== 'install';
    const adds = action === 'install-connection';
    const kind = (candidate.kind ?? request.kind) as ConnectionKind;

    const id: unknown = request.instanceId ?? candidate.instanceId;
    const saved = typeof id === 'string' && Object.hasOwn(runtimes, id) ? runtimes[id] : undefined;
    if (id !== undefined && saved?.runtime !== runtime) throw new Failure('runtime_instance_unavailable');

    const known = candidate.binary ?? saved?.connections?.[kind]?.binary ?? request.binary ?? saved?.binary;
    const detected = await native.detect(runtime, known).catch((error: unknown) => {
      if (candidate.binary ?? request.binary) throw error;
      // What we remember may have moved with an update.
      return native.detect(runtime);
    });
    const home = candidate.home ?? request.home ?? saved?.home ?? (await native.home(runtime, detected.binary));
    const codexSocket = candidate.codexSocket ?? request.codexSocket ?? saved?.codexSocket;
    const profile =
      runtime === 'deepseek-harness'
        ? (kind ?? saved?.profile ?? 'web')
        : (candidate.profile ?? request.profile ?? saved?.profile);
    const environment = { runtime, home, profile, codexSocket };
    const previous = saved ?? Object.values(runtimes).find((manifest) => isInstallationOf(manifest, environment));

    let base = previous;
    let existing = false;
    let change: RuntimeConnection = { binary: detected.binary, version: detected.version };
    if (adds && previous) {
      const older = !previous.connections || previous.connections[kind]?.legacy;
      const [row] = older ? await native.summary({ [previous.instanceId!]: previous }) : [];
      context.assertCurrent();
      const hosts = row?.hosts ?? {};
      const name = connectionId(previous.instanceId!, kind);
      existing = connectionRows(previous, { hosts }).some((listed) => listed.connectionId === name);
      base = withConnectionsSeen(previous, hosts);
      if (!existing) change = { ...change, enabled: true, verified: false, legacy: false, removed: false, name: '' };

      const current = runtime !== 'opencode' || detected.version === previous.version;
      if (!reusable.has(runtime) && current && (await isWired(previous))) return connected(previous);
    }

    const installed = await native.installers[runtime]!({
      ...(previous && { pluginSource: await packages.repair(previous, host.version()) }),
      home,
      profile,
      codexSocket,
      ...host.installationOptions(runtime),
      service: baseURL,
      space: spaceId,
      binary: detected.binary,
      previous,
      reuse: adds && reusable.has(runtime),
      runVersion: () => detected.version,
    });
    if (existing && previous && installed === previous) return connected(previous);

    const { enabled, connections } = base ?? {};
    const renewed = { ...installed, ...(base && { enabled, ...(connections && { connections }) }) };
    const manifest = scoped ? withConnection(renewed, kind, change, { fresh: !previous }) : renewed;
    return answered({ ...manifest, pluginVersion: await packages.installedVersion(manifest) }, true);

    /** The installation stays, and the connection knows the executable of today. */
    function connected(before: Manifest): Installed {
      const manifest = withConnection(base!, kind, change);
      return answered(manifest, !isDeepStrictEqual(manifest, before));
    }

    function answered(manifest: Manifest, changed: boolean): Installed {
      if (!scoped) return { manifest, changed };
      const answer = {
        connectionId: connectionId(manifest.instanceId!, kind),
        ...(existing && ({ existing } as const)),
      };
      return { manifest, changed, kind, answer };
    }
  };

  /** What the user or an update took out of the runtime's settings comes back with the next addition. */
  async function isWired(manifest: Manifest): Promise<boolean> {
    return (await native.wired?.(manifest, host.node()).catch(() => false)) ?? true;
  }
}
