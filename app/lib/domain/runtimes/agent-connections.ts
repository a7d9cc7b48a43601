import { Failure } from '../../contracts/failure.js';
import type { Frozen, Manifest, RuntimeConnection } from '../../contracts/profile.js';
import type { ConnectionKind, ConnectionRow } from '../../contracts/runtimes/connections.js';
import { agentFacts } from './agents.js';

/** Empty for what is no native runtime. */
export const connectionKinds = (runtime: string): readonly ConnectionKind[] => agentFacts(runtime)?.kinds ?? [];

export const connectionId = (instanceId: string, kind: string): string => `${instanceId}:${kind}`;

const receivedBefore = (manifest: Manifest): RuntimeConnection => ({
  enabled: manifest.enabled !== false,
  legacy: true,
});

function connectionOf(manifest: Manifest, kind: string): Frozen<RuntimeConnection> | undefined {
  if (!connectionKinds(manifest.runtime).some((known) => known === kind)) return undefined;
  return manifest.connections ? manifest.connections[kind] : receivedBefore(manifest);
}

/** Whether the user has it, paused or not. */
export function hasConnection(manifest: Manifest, kind: string): boolean {
  const connection = connectionOf(manifest, kind);
  return connection !== undefined && !connection.removed;
}

/** Whether an installation is that of a runtime's environment on this computer. */
export function isInstallationOf(
  manifest: Manifest,
  { runtime, home, profile, codexSocket }: Pick<Manifest, 'runtime' | 'home' | 'profile' | 'codexSocket'>,
): boolean {
  const { onePerUser, profilePerKind } = agentFacts(runtime) ?? {};
  if (manifest.runtime !== runtime || onePerUser) return manifest.runtime === runtime;
  const sameProfile = !profilePerKind || manifest.profile === profile;
  return manifest.home === home && sameProfile && (!codexSocket || manifest.codexSocket === codexSocket);
}

/** A connection may have one of its own. */
export const executableOf = ({ binary = '', connections }: Manifest, kind: string): string =>
  connections?.[kind]?.binary ?? binary;

/** Whether conversations of this kind may use Tavirn. To receive as well, the connection must be verified. */
export function connectionAllows(manifest: Manifest, kind: string, requireVerified = true): boolean {
  const connection = connectionOf(manifest, kind);
  if (!connection?.enabled || connection.removed) return false;
  return !requireVerified || Boolean(connection.verified || connection.legacy);
}

/** `summary` tells which kinds of conversations were seen: without a map, only these are connections. */
export function connectionRows(
  manifest: Manifest,
  summary: { hosts: Readonly<Record<string, number>>; error?: string },
): ConnectionRow[] {
  const { runtime, instanceId = '', profile, launchCommand } = manifest;
  const error = summary.error ?? '';
  return connectionKinds(runtime).flatMap((kind) => {
    const connection = connectionOf(manifest, kind);
    if (!connection || connection.removed || (!manifest.connections && !summary.hosts[kind])) return [];
    const enabled = manifest.enabled !== false && connection.enabled === true;
    return {
      connectionId: connectionId(instanceId, kind),
      runtime,
      kind,
      name: connection.name ?? '',
      ...(profile !== undefined && { profile }),
      enabled,
      ready: enabled && !error && connectionAllows(manifest, kind),
      error,
      ...(launchCommand !== undefined && { launchCommand }),
    };
  });
}

/** A removed connection is still found: adding it again brings it back. */
export function resolveConnection(
  runtimes: Readonly<Record<string, Manifest>> | undefined,
  id: unknown,
  runtime: unknown,
): { manifest: Manifest; kind: ConnectionKind } {
  for (const manifest of Object.values(runtimes ?? {})) {
    if (manifest.runtime !== runtime) continue;
    const kind = connectionKinds(manifest.runtime).find(
      (kind) => connectionId(manifest.instanceId ?? '', kind) === id && connectionOf(manifest, kind),
    );
    if (kind) return { manifest, kind };
  }
  throw new Failure('runtime_instance_unavailable');
}

/** An installation without a map gets one, with the kinds on which it was seen. */
export function withConnectionsSeen(manifest: Manifest, hosts: Readonly<Record<string, number>>): Manifest {
  if (manifest.connections) return manifest;
  const seen = connectionKinds(manifest.runtime).filter((kind) => hosts[kind]);
  return { ...manifest, connections: Object.fromEntries(seen.map((kind) => [kind, receivedBefore(manifest)])) };
}

/**
 * The manifest with one connection changed. `fresh` begins it anew. With the first one, a manifest gets its map and
 * all other kinds stop receiving: who patches an older installation calls `withConnectionsSeen` first.
 */
export function withConnection(
  manifest: Manifest,
  kind: ConnectionKind,
  patch: RuntimeConnection,
  { fresh = false } = {},
): Manifest {
  const before = fresh
    ? { enabled: true, verified: false, legacy: false, removed: false, name: '' }
    : connectionOf(manifest, kind);
  return { ...manifest, connections: { ...manifest.connections, [kind]: { ...before, ...patch } } };
}
