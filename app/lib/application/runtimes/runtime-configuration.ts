/*
 * Carries out commands on the native runtimes of the current account: it reads their state,
 * installs, updates, and turns them on or off. A request is checked first, then bound to a context
 * captured once, and goes either to the reads or to the changes, whose writes run inside
 * access.runChange. Account and installation can change during any wait, so the code checks the
 * context, and often the manifest's identity, again after waiting. Changes to a manifest end in
 * one save, which writes to the host before the account.
 */
import type { AccountContext } from '../../contracts/account.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, ProfileView } from '../../contracts/profile.js';
import type { RuntimeAnswers } from '../../contracts/runtimes/connections.js';
import type { NativeUpdatePlan } from '../../contracts/runtimes/plugin-releases.js';
import { isNativeRuntime } from '../../domain/runtimes/agents.js';
import type { RuntimeHost } from '../../host/runtimes/runtime-host.js';
import type { InstallerOptions } from '../../host/runtimes/setup/installation.js';
import type { AgentAccess } from './agent-access.js';
import type { NativePackages } from './native-packages.js';
import { createRuntimeInstallation, type InstallRequest } from './runtime-installation.js';

export type RuntimeContext = AccountContext<Pick<ProfileView, 'baseURL' | 'spaceId' | 'runtimes'>>;

/** The agents on this computer. */
interface NativeRuntime {
  summary(runtimes: ProfileView['runtimes']): Promise<RuntimeRow[]>;
  detect(runtime: string, binary?: string): Promise<{ binary: string; version: string }>;
  home(runtime: string, binary: string): Promise<string | undefined>;
  installers: Readonly<Record<string, (options: InstallerOptions) => Promise<Manifest>>>;
  /** Whether the runtime's own settings still lead to the installation, and to the executable of today. */
  wired?(manifest: Manifest, node: string): Promise<boolean>;
  /** A running agent goes on with the plugin that it has loaded, until it is told. */
  activate?(manifest: Manifest, kind: string): Promise<unknown>;
}

export interface RuntimeConfigurationDependencies {
  captureContext(): RuntimeContext;
  account: { require(): ProfileView };
  saveManifest(context: RuntimeContext, manifest: Manifest): Promise<void>;
  access: Pick<AgentAccess, 'setAccess' | 'runChange'>;
  runtime: NativeRuntime;
  packages: Pick<NativePackages, 'installedVersion' | 'check' | 'stage' | 'apply' | 'repair'>;
  /** Looks for a new plan of one installation. */
  refreshUpdates(
    scope: string,
    runtimes: ProfileView['runtimes'],
    rows: RuntimeRow[],
    id: string,
  ): Promise<NativeUpdatePlan>;
  host: RuntimeHost;
}

/** From the window. Every member may be anything. */
export interface RuntimeRequest extends InstallRequest {
  action: string;
  runtime?: any;
  instanceId?: any;
  enabled?: unknown;
  version?: unknown;
  revision?: unknown;
}

type RuntimeAnswer = RuntimeAnswers[keyof RuntimeAnswers];

const connectionInstalls = new Set(['install-connection', 'repair-connection']);
/**
 * Shared with the request router, which uses it to decide whose failures get a plainer code.
 */
export const installs = new Set(['install', ...connectionInstalls]);
const reads = new Set(['detect', 'refresh-updates', 'check-update']);
export const changes = new Set(['update', 'toggle', ...installs]);

/** Changes the installations of native runtimes, one at a time and with the receiver at rest. */
export function createRuntimeConfigurationService(deps: RuntimeConfigurationDependencies) {
  const { runtime: native, packages, host, access } = deps;
  const install = createRuntimeInstallation(deps);

  const gone = () => new Failure('runtime_instance_unavailable');

  // Finds the installation a request names, or throws. The lookup takes own properties alone, so
  // an id such as 'constructor' finds nothing. The runtime must match as well: the id of a
  // claude-code installation sent with 'codex' is refused. A missing manifest fails the same
  // comparison, which holds because execute has checked the runtime before.
  function manifestOf(context: RuntimeContext, { runtime, instanceId }: RuntimeRequest): Manifest {
    const { runtimes = {} } = context.current();
    const manifest = Object.hasOwn(runtimes, String(instanceId)) ? runtimes[instanceId] : undefined;
    if (manifest?.runtime !== runtime) throw gone();
    return manifest!;
  }

  /** Nobody has touched the installation since. */
  function assertSame(context: RuntimeContext, request: RuntimeRequest, manifest: Manifest): void {
    // Compares by identity, not by content: a manifest saved anew in the meantime is another
    // object, even with equal fields.
    if (manifestOf(context, request) !== manifest) throw gone();
  }

  async function rows(context: RuntimeContext): Promise<RuntimeRow[]> {
    const summary = await native.summary(context.current().runtimes);
    // The summary takes time. Without this check, rows of an account that was left could reach the
    // next one.
    context.assertCurrent();
    return summary;
  }

  // Looks up the release on offer and ties it to the manifest it was looked up for. Both
  // check-update and update go through here, so the version and revision that were shown are
  // derived in the same way as those compared later.
  async function release(context: RuntimeContext, request: RuntimeRequest) {
    const manifest = manifestOf(context, request);
    const found = await packages.check(manifest, host.version());
    assertSame(context, request, manifest);
    // A candidate without an integrity value gets the fixed revision 'bundled'; no candidate gives
    // undefined.
    const revision = found.candidate && (found.candidate.integrity ?? 'bundled');
    return { manifest, ...found, version: found.candidate?.version, revision };
  }

  async function read(context: RuntimeContext, request: RuntimeRequest): Promise<RuntimeAnswer> {
    if (request.action === 'detect') {
      const { version } = await native.detect(request.runtime);
      context.assertCurrent();
      return { version };
    }
    if (request.action === 'check-update') {
      const { status, version, revision } = await release(context, request);
      return { status, version, revision };
    }
    const manifest = manifestOf(context, request);
    const { runtimes } = context.current();
    const summary = await rows(context);
    assertSame(context, request, manifest);
    // The epoch is part of the key, so plans made under epoch 1 of 'account' ('1:account') stay
    // apart from those under epoch 2 ('2:account').
    const scope = `${context.epoch}:${context.scope}`;
    const plan = await deps.refreshUpdates(scope, runtimes, summary, request.instanceId);
    assertSame(context, request, manifest);
    return plan;
  }

  /** The download comes before anything is stopped. */
  async function stageUpdate(context: RuntimeContext, request: RuntimeRequest) {
    const { manifest, status, candidate, version, revision } = await release(context, request);
    // The user agreed to one exact release. If 0.2.0 was shown with revision 'sha512-old' and the
    // lookup now finds 'sha512-x', the update is refused although the version is equal.
    const shown = status === 'available' && version === request.version && revision === request.revision;
    if (!shown) throw new Failure('plugin_update_changed');
    const folder = await packages.stage(manifest, host.version(), candidate);
    context.assertCurrent();
    // Runs later, inside runChange. The manifest is read again because it may have been saved anew
    // during the download, for instance by a toggle. That is accepted and the newer one is
    // updated, as long as the installationId is still the one the folder was staged for.
    return async () => {
      const current = manifestOf(context, request);
      if (current.installationId !== manifest.installationId) throw gone();
      return packages.apply(current, folder, host.version(), context.assertCurrent);
    };
  }

  // The host's copy is written first. If the context ends during that write, the account's copy is
  // left alone.
  async function save(context: RuntimeContext, manifest: Manifest): Promise<void> {
    await host.persistManifest(manifest);
    context.assertCurrent();
    await deps.saveManifest(context, manifest);
  }

  async function change(context: RuntimeContext, request: RuntimeRequest): Promise<RuntimeAnswer> {
    const { action, enabled } = request;
    // Checked before runChange, so a bad toggle disturbs nothing. manifestOf is called here for
    // its throw; the manifest itself is read again inside the task.
    if (action === 'toggle') {
      manifestOf(context, request);
      if (typeof enabled !== 'boolean') throw gone();
    }
    const update = action === 'update' ? await stageUpdate(context, request) : undefined;
    const result = await access.runChange(context, action as Parameters<AgentAccess['runChange']>[1], async () => {
      if (installs.has(action)) {
        const { manifest, changed, kind, answer } = await install(context, request);
        if (changed) await save(context, manifest);
        // Comes after the save and also when nothing changed, since a repair should reach an agent
        // that is already running.
        if (action === 'repair-connection') await activate(manifest, kind);
        return answer;
      }
      // A toggle saves a copy and does not alter the manifest in place, so commands that hold the
      // old object notice the change.
      const manifest = update ? await update() : { ...manifestOf(context, request), enabled: enabled as boolean };
      await save(context, manifest);
      if (update) await activate(manifest);
      return undefined;
    });
    // Connection commands answer with the connection's id, the others with rows read after the
    // change.
    return connectionInstalls.has(action) ? result : rows(context);

    // The kind falls back to 'cli' for updates, which name no connection. A runtime without
    // `activate` skips the call, but the context is still checked.
    async function activate(manifest: Manifest, kind = 'cli') {
      context.assertCurrent();
      await native.activate?.(manifest, kind);
      context.assertCurrent();
    }
  }

  return {
    /** `selected`: the request comes from a connection that the user has chosen. */
    async execute(request?: RuntimeRequest, selected = false): Promise<RuntimeAnswer> {
      const { action = '', runtime } = request ?? {};
      const allowed = selected || !connectionInstalls.has(action);
      // A missing request is valid and asks for the rows. Unknown actions, and connection installs
      // that were not selected, fail before a context is captured.
      const known = !request || action === 'set-access' || reads.has(action) || changes.has(action);
      if (!known || !allowed) throw new Failure('invalid_runtime_action');
      const context = deps.captureContext();
      context.assertCurrent();
      if (!request) return rows(context);
      // Goes before the runtime check, so access requests are not held to the native runtimes
      // here.
      if (action === 'set-access') return access.setAccess(deps.account.require(), request);
      if (!isNativeRuntime(runtime)) throw new Failure('invalid_runtime_action');
      return reads.has(action) ? read(context, request) : change(context, request);
    },
  };
}
