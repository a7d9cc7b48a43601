/*
 * Works out and carries out one installation, and returns the manifest to be saved without saving
 * it. It first locates the agent and any earlier installation, then plans what stays of that one,
 * and runs the runtime's installer unless an added connection can do without. The earlier enabled
 * flag and connections are then laid over the result, and the connection in question is entered.
 * The caller learns from `changed` whether a save is needed.
 */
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
import { agentFacts } from '../../domain/runtimes/agents.js';
import type { ConnectionCandidate } from '../../host/runtimes/connection-scan.js';
import type { RuntimeConfigurationDependencies, RuntimeContext, RuntimeRequest } from './runtime-configuration.js';

/** What is to be installed: a found environment, or what the window names of one. */
export interface InstallRequest {
  candidate?: ConnectionCandidate;
  kind?: unknown;
  binary?: unknown;
  home?: unknown;
  codexSocket?: unknown;
  profile?: unknown;
}

/** The agent that a request means, and what was set up for it before. */
interface Located {
  runtime: string;
  binary: string;
  version: string;
  home?: string;
  profile?: string;
  codexSocket?: string;
  previous?: Manifest;
}

interface Plan {
  /** What stays of the earlier installation, whoever renews it. */
  base?: Manifest;
  /** The connection is there already. */
  existing: boolean;
  connection: RuntimeConnection;
}

interface Installed {
  manifest: Manifest;
  changed: boolean;
  /**
   * Set together with `answer` for the connection actions, and absent for a plain install.
   */
  kind?: ConnectionKind;
  answer?: { connectionId: string; existing?: true };
}

type Deps = Pick<RuntimeConfigurationDependencies, 'runtime' | 'packages' | 'host'>;

type Owner = ReturnType<RuntimeContext['current']>;

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** `hosts`, for an added connection: the kinds on which the earlier installation was seen. */
function planInstallation(
  { previous, binary, version }: Located,
  kind: ConnectionKind,
  hosts?: Readonly<Record<string, number>>,
): Plan {
  const found = { binary, version };
  // Without an earlier installation, or when nothing is being added, there is no connection to
  // look for: a repair passes on just the binary and version found.
  if (!previous || !hosts) return { base: previous, existing: false, connection: found };
  const base = withConnectionsSeen(previous, hosts);
  const id = connectionId(previous.instanceId!, kind);
  const existing = connectionRows(previous, { hosts }).some((row) => row.connectionId === id);
  // A new connection starts enabled and unverified, and `removed` is reset in case it was taken
  // out before. For an existing one these fields are left out, so adding it again does not
  // overwrite its name or state. With hosts { cli: 2 }, adding 'desktop' takes this path.
  const anew = { enabled: true, verified: false, legacy: false, removed: false, name: '' };
  return { base, existing, connection: existing ? found : { ...found, ...anew } };
}

/** Sets a runtime up, or renews what is there. */
export function createRuntimeInstallation({ runtime: native, packages, host }: Deps) {
  async function locate(
    { runtimes = {} }: Owner,
    { runtime, instanceId, candidate, ...given }: RuntimeRequest,
    kind: ConnectionKind,
  ): Promise<Located> {
    // The request's own id goes before the candidate's. An id that is given must lead to an
    // installation of this runtime; without any id the search goes by environment further down.
    const id: unknown = instanceId ?? candidate?.instanceId;
    const saved = typeof id === 'string' && Object.hasOwn(runtimes, id) ? runtimes[id] : undefined;
    if (id !== undefined && saved?.runtime !== runtime) throw new Failure('runtime_instance_unavailable');

    const asked = text(given.binary);
    // The order matters: the found environment, then the binary saved for this kind, then the one
    // asked for, and last the installation's own.
    const known = candidate?.binary ?? saved?.connections?.[kind]?.binary ?? asked ?? saved?.binary;
    const detected = await native.detect(runtime, known).catch((error: unknown) => {
      // A binary that the caller named must work, so its failure is passed on. A path that was
      // merely remembered gets a second try without a path.
      if (candidate?.binary ?? asked) throw error;
      // What we remember may have moved with an update.
      return native.detect(runtime);
    });

    const { kinds, profilePerKind } = agentFacts(runtime)!;
    const home = candidate?.home ?? text(given.home) ?? saved?.home ?? (await native.home(runtime, detected.binary));
    const codexSocket = candidate?.codexSocket ?? text(given.codexSocket) ?? saved?.codexSocket;
    // Where profiles follow kinds, the kind itself is the profile, and a profile in the request is
    // ignored.
    const profile = profilePerKind
      ? (kind ?? saved?.profile ?? kinds[0])
      : (candidate?.profile ?? text(given.profile) ?? saved?.profile);
    const environment = { runtime, home, profile, codexSocket };
    // A request without an id still finds an installation that matches the environment, and so
    // renews it.
    const previous = saved ?? Object.values(runtimes).find((manifest) => isInstallationOf(manifest, environment));
    return { ...detected, ...environment, previous };
  }

  /** The kinds of conversations on which an installation was seen. Newer ones keep their connections themselves. */
  async function hostsOf(previous: Manifest, kind: ConnectionKind): Promise<Readonly<Record<string, number>>> {
    // The summary is asked when the manifest has no connections, or when the one of this kind is
    // marked legacy. Otherwise the answer is an empty record and not undefined, because
    // planInstallation reads undefined as "nothing is added".
    const older = !previous.connections || previous.connections[kind]?.legacy;
    const [row] = older ? await native.summary({ [previous.instanceId!]: previous }) : [];
    return row?.hosts ?? {};
  }

  /** Whether an added connection needs no installer. */
  async function isComplete(previous: Manifest, version: string): Promise<boolean> {
    const { sharesPlugin, pluginPerVersion } = agentFacts(previous.runtime)!;
    // Runtimes that share a plugin always go through the installer. With a plugin per version, a
    // saved 1.0.0 against a detected 2.0.0 does so too.
    if (sharesPlugin || (pluginPerVersion && version !== previous.version)) return false;
    // What the user or an update took out of the runtime's settings comes back with the next addition.
    return (await native.wired?.(previous, host.node()).catch(() => false)) ?? true;
  }

  async function runInstaller(
    { baseURL, spaceId }: Owner,
    { runtime, previous, home, profile, codexSocket, binary, version }: Located,
    adds: boolean,
  ): Promise<Manifest> {
    // The order of the members is a rule: the host's options may replace home, profile and
    // codexSocket, but not the service, space, binary or previous manifest that follow them. The
    // plugin source is prepared just for an earlier installation.
    return native.installers[runtime]!({
      ...(previous && { pluginSource: await packages.repair(previous, host.version()) }),
      home,
      profile,
      codexSocket,
      ...host.installationOptions(runtime),
      service: baseURL,
      space: spaceId,
      binary,
      previous,
      reuse: adds && agentFacts(runtime)?.sharesPlugin === true,
      // Hands over the version already detected, so the installer and the manifest agree on it.
      runVersion: () => version,
    });
  }

  return async function install(context: RuntimeContext, request: RuntimeRequest): Promise<Installed> {
    const owner = context.current();
    const kind = (request.candidate?.kind ?? request.kind) as ConnectionKind;
    const adds = request.action === 'install-connection';
    const located = await locate(owner, request, kind);
    const { previous } = located;
    const hosts = adds && previous ? await hostsOf(previous, kind) : undefined;
    // Last look at the context before the installer may touch the computer.
    context.assertCurrent();
    const { base, existing, connection } = planInstallation(located, kind, hosts);

    const complete = adds && previous && (await isComplete(previous, located.version));
    const installed = complete ? previous : await runInstaller(owner, located, adds);
    const { enabled, connections } = base ?? {};
    // Renewing must not turn a disabled runtime on again or drop its connections. If the earlier
    // manifest had no connections, those of the installed one stand.
    const renewed = { ...installed, ...(base && { enabled, ...(connections && { connections }) }) };
    const ofConnection = request.action !== 'install';
    const connected = ofConnection ? withConnection(renewed, kind, connection, { fresh: !previous }) : renewed;
    // Read at the end, from the manifest as it now is, so it reflects what the installer left.
    const manifest = { ...connected, pluginVersion: await packages.installedVersion(connected) };
    // An installer that did anything has written a manifest without connections.
    const changed = installed !== previous || !isDeepStrictEqual(manifest, previous);
    if (!ofConnection) return { manifest, changed };
    const answer = { connectionId: connectionId(manifest.instanceId!, kind), ...(existing && ({ existing } as const)) };
    return { manifest, changed, kind, answer };
  };
}
