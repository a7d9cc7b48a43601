/*
 * Composes the installation of the plugin from a host that works on OpenClaw, an update check that
 * finds candidates, and the integration that runs the operations and saves their results in the
 * profile. The update check reads the integration's health, and the integration calls the update
 * check, so one of the two directions goes through a function. The plugins and other parts built
 * later are likewise reached from callbacks. Beside the operations it offers a check of the
 * connection for conversations and a background inspection that announces changes.
 */
import { rm } from 'node:fs/promises';
import { createOpenClawIntegration } from '../../lib/application/openclaw/integration.js';
import { createPluginUpdates } from '../../lib/application/openclaw/plugin-updates.js';
import type { AgentAccess } from '../../lib/application/runtimes/agent-access.js';
import { createPluginRegistry } from '../../lib/clients/openclaw/plugin-registry.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import { codeOf, Failure } from '../../lib/contracts/failure.js';
import type { PluginDiagnosticsSnapshot } from '../../lib/contracts/openclaw/plugin-diagnostics.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import type { ConnectionsState } from '../../lib/contracts/sources/connections-state.js';
import { createSteadyClock } from '../../lib/contracts/time.js';
import { accountBinding } from '../../lib/domain/account/account-identity.js';
import { pick } from '../../lib/domain/facts.js';
import { pluginUpdatePlatforms } from '../../lib/domain/openclaw/active-platforms.js';
import { checkOpenClawConnection, createOpenClawHost } from '../../lib/host/openclaw/openclaw-host.js';
import { inspectPluginUpdate } from '../../lib/host/openclaw/setup/plugin-plan.js';
import type { Accounts } from '../account.js';
import type { Ground } from '../ground.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  // Built later.
  plugins: {
    diagnostics(): PluginDiagnosticsSnapshot;
    listening(): boolean;
    scopeOf(owner: ProfileView): string;
    rules: { source(scope: string): ConnectionsState };
  };
  /**
   * These parts don't exist yet during composition. Their members may be read inside callbacks,
   * not taken out of them while composing.
   */
  runtimes: { access: Pick<AgentAccess, 'binary' | 'detect' | 'reserveIntegration'> };
  router: { api: ServiceCall };
}

type CheckedOwner = Pick<ProfileView, 'baseURL' | 'spaceId' | 'integration'>;

/** Installing the plugin into OpenClaw, and keeping it in order. */
export function composeIntegration({ ground, accounts, plugins, runtimes, router }: Dependencies) {
  const { account, contexts } = accounts;
  const { environments, log, metadata, places, publish } = ground;
  const registry = createPluginRegistry({ origin: ground.build.pluginRegistry });

  const host = createOpenClawHost({
    destination: places.openClawDirectory,
    desktopVersion: metadata.version,
    bundledSource: places.pluginSource,
    agent: () => runtimes.access.binary,
    env: environments.agentEnv,
    socket: places.socketFile,
    // Wrapped in a function so that `runtimes.access` is read at the call, when it has been built.
    detect: () => runtimes.access.detect(),
    async download(candidate) {
      // Only one is installed at a time, and none is read afterwards.
      await rm(places.pluginCache(), { recursive: true, force: true });
      // The cache was emptied just before; `force` lets the removal pass when there is no cache
      // yet.
      return registry.downloadNpmPlugin(candidate, places.pluginCache());
    },
  });
  // `health` needs its arrow function: `integration` is declared below, and reading it while this
  // object is made would throw.
  const updates = createPluginUpdates({
    account,
    metadata,
    openclawIntegration: { health: () => integration.health() },
    inspectPluginUpdate,
    npmPluginCandidate: registry.npmPluginCandidate,
    // The rules are looked up by the account's binding, whereas `pluginScope` below also tells
    // installations of one account apart. The two keys can't be swapped.
    pluginPlatforms: (owner) => pluginUpdatePlatforms(plugins.rules.source(accountBinding(owner))),
    pluginScope: (owner) => plugins.scopeOf(owner),
    paths: { source: places.pluginSource, destination: places.openClawDirectory },
    socketFile: places.socketFile,
    now: createSteadyClock(),
  });
  // The context captured at the start of an operation travels to the saving callbacks, whose
  // `assertCurrent` goes along with the update as its guard against a change of account.
  const integration = createOpenClawIntegration({
    captureContext: () => contexts.capture(),
    host,
    async searchPathKnown() {
      await environments.shellAnswer();
      // A quit has ended the wait, and would leave OpenClaw's command behind.
      if (ground.quitRequested()) throw new Failure('application_is_quitting');
    },
    updates: updates.check,
    updateSnapshot: updates.snapshot,
    reserve: (context) => runtimes.access.reserveIntegration(context),
    saveIntegration: (context, result) =>
      account.update((profile) => {
        // Read from the profile inside the update, so that a choice made while the operation ran
        // isn't lost. The spread order decides: with "Desk" as the stored `connectionName`,
        // `verified` true, and "Mac" in the result, the profile keeps "Desk" and true. Without a
        // stored integration `verified` becomes false, whatever the result says.
        const { verified = false } = profile.integration ?? {};
        const chosen = pick(profile.integration, ['connectionName', 'connectionRemoved']);
        return { ...profile, integration: { ...result, ...chosen, verified } };
      }, context.assertCurrent),
    saveVersion: (context, agentVersion) =>
      account.update((profile) => ({ ...profile, agentVersion }), context.assertCurrent),
    capabilities: () => router.api('/api/v1/capabilities'),
    diagnostics: () => plugins.diagnostics(),
    changed: () => publish('operation.changed'),
    log,
    now: Date.now,
    steady: createSteadyClock(),
  });

  /** May start a command of OpenClaw, for which neither the start-up nor a status waits. */
  async function inspect() {
    // `JSON.stringify` leaves out undefined members, so a new `configurationCheckedAt` alone makes
    // no difference. With no health yet the text is `{}`, and the first result that has other
    // members counts as a change.
    const found = () => JSON.stringify({ ...integration.health()?.result, configurationCheckedAt: undefined });
    // Has to be taken before the inspection, which may replace the health that `found` reads.
    const before = found();
    await integration.keepInspected();
    if (found() !== before) publish('agents.changed');
  }

  return {
    integration,
    host,
    /** What the status probes ask for. */
    updates: {
      snapshot: updates.snapshot,
      // A version error ends here and the check resolves with undefined; other errors go on to the
      // caller.
      check: () =>
        updates.check().catch((error: unknown) => {
          // An OpenClaw that we don't support is shown as such, and keeps nothing else from the status.
          if (!codeOf(error).startsWith('openclaw_version_')) throw error;
        }),
    },
    /** Fails unless a conversation could reach this desktop through the plugin. */
    async checkConnection({ baseURL: service, spaceId: space, integration }: CheckedOwner) {
      // This `integration` is the record in the owner's profile and hides the service of the same
      // name above.
      const { installationId, installPersisted, reloadIssue } = integration ?? {};
      const expected = { socket: places.socketFile(), service, space, installationId };
      const [destination, listening] = [places.openClawDirectory(), plugins.listening()];
      await checkOpenClawConnection({ ...expected, destination, listening });
      // Comes after the check of the socket and the installation, so a failure there is reported
      // first. A copy that is persisted but still waits for its reload gives the known
      // `reloadIssue`, or else the general request to reload.
      if (installPersisted) throw new Failure(reloadIssue ?? 'openclaw_plugin_reload_required');
      // Asking OpenClaw for its plugins runs its command, so the shell's answer about the
      // environment is awaited first.
      await environments.shellAnswer();
      if (!(await host.linked(await host.plugins()))) throw new Failure('openclaw_connection_binding_stale');
    },
    // Returns at once and drops errors of the inspection. Nothing is started without a profile or
    // for a plugin that isn't installed.
    inspect: () => void (ground.profile()?.integration?.installed && inspect().catch(() => {})),
  };
}
