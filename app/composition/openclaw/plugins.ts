/*
 * Answers the requests that plugins send over a local socket and keeps the collaboration rules in
 * a file of the account. A request goes from the socket through `commands.dispatch` to the rules,
 * artifacts, reviews or connection checks, and its events land in the diagnostics under a scope
 * made of account and installation. Both the rules and the commands can report that a plugin has
 * become active, and `activate` then updates the profile before it tells the integration. The
 * socket is the one thing held here; it opens when `listenToPlugins` is called, not during
 * composition.
 */
import { createPluginCommands, pluginEndpoints } from '../../lib/application/openclaw/plugin-commands.js';
import { createPluginDiagnostics, type PluginEventInput } from '../../lib/application/openclaw/plugin-diagnostics.js';
import { createRulesService, type RulesService } from '../../lib/application/openclaw/rules.js';
import type { CheckConfirmation } from '../../lib/application/runtimes/connection-check.js';
import type { NativeConnection } from '../../lib/application/runtimes/connection-verification.js';
import type { ChangeContext } from '../../lib/application/runtimes/receiver-changes.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import { codeOf } from '../../lib/contracts/failure.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { partition } from '../../lib/domain/account/account-scope.js';
import { withIntegration } from '../../lib/domain/openclaw/integration.js';
import { pluginError } from '../../lib/domain/openclaw/plugin-errors.js';
import { connectionKinds } from '../../lib/domain/runtimes/agent-connections.js';
import { listenPluginSocket, type PluginServer } from '../../lib/host/openclaw/plugin-socket.js';
import { readRules, writeRules } from '../../lib/host/openclaw/rules-file.js';
import { consumeProof, toolArguments } from '../../lib/host/runtimes/protocol/proofs.js';
import type { RequestHandlers } from '../../window-bridge/registry.js';
import type { Accounts } from '../account.js';
import type { Artifacts } from '../artifacts.js';
import type { Ground } from '../ground.js';

type Owner = Pick<ProfileView, 'baseURL' | 'spaceId' | 'accountId' | 'integration'>;

export interface PluginNeeds {
  ground: Ground;
  accounts: Accounts;
  artifacts: Artifacts;
  // Built later.
  sources: { reviews: { plugin(input: Record<string, unknown>): Promise<unknown> } };
  /**
   * Implemented by parts that are composed afterwards, which is why the code below reads their
   * members inside callbacks.
   */
  runtimes: {
    confirmConnection(input: CheckConfirmation): Promise<unknown>;
    access: { verifyNativeConnection(context: ChangeContext, connection: NativeConnection): Promise<boolean> };
  };
  router: { api: ServiceCall };
  coordination: { notifyAgentConnectionsChanged(): Promise<void> };
}

interface Dependencies extends PluginNeeds {
  integration: {
    /** An installation of the plugin goes on for this account. */
    running(binding: string): boolean;
    /** The copy of the plugin that was just installed has proved that it runs. */
    activated(installationId: string): Promise<unknown>;
  };
}

/** What the agents' plugins ask over the socket, and the rules that they hand to their agents. */
export function composePlugins(needs: Dependencies) {
  const { ground, accounts, artifacts, integration, sources, runtimes, router, coordination } = needs;
  const { operations, places, publish } = ground;

  const diagnostics = createPluginDiagnostics({ write: ground.log });
  /** One installation of one account. */
  const scopeOf = (owner: Owner) => `${partition(owner)}:${owner.integration?.installationId ?? 'legacy'}`;
  // Files the event under the owner given, not under whoever is signed in when it is written.
  // Callers don't wait for the record.
  const record = ({ owner }: { owner: Owner }, event: string, details?: PluginEventInput) =>
    void diagnostics.record(scopeOf(owner), event, details);

  // Marks the installation as running. `installPersisted` has to become false here, since
  // `checkConnection` of the integration refuses conversations while it is set.
  async function activate({ assertCurrent }: { assertCurrent(): void }, installationId: string) {
    const active = {
      enabled: true,
      reloadRequired: false,
      reloadIssue: null,
      activationPending: false,
      installPersisted: false,
    };
    await accounts.account.update((profile) => withIntegration(profile, active), assertCurrent);
    // Follows the saved profile: when the update fails, for instance because `assertCurrent`
    // throws, the integration isn't told and the backup stays unconfirmed.
    await integration.activated(installationId);
  }

  const rules: RulesService = createRulesService({
    // Fixes the file together with the context, so one operation reads and writes the rules of the
    // same account throughout. Requires an account.
    captureContext: () => ({
      ...accounts.contexts.capture(),
      file: places.rulesFile(accounts.account.require()),
    }),
    storage: {
      read: ({ file }) => readRules(file),
      async write(context, data) {
        // Checked right before the write, because the account may have changed since the context
        // was captured.
        context.assertCurrent();
        await writeRules(context.file, data);
      },
    },
    sourceState: () => router.api('/api/v1/state'),
    activate,
    // The rules service passes no owner, so the event goes to the account that is present now.
    record: (event, details) => record({ owner: accounts.account.require() }, event, details),
    // Rules show up in two places of the window, so both topics are published.
    changed() {
      publish('rules.changed');
      publish('receiver.changed');
    },
  });

  const commands = createPluginCommands({
    captureContext: () => accounts.contexts.capture(),
    native: {
      // The proof is checked against the connection kinds of the runtime named in the manifest, so
      // a new runtime needs its kinds in `connectionKinds` as well.
      consume: (manifest, tool, body) => consumeProof(manifest, tool, body, connectionKinds(manifest.runtime)),
      arguments: toolArguments,
    },
    integration: { running: ({ scope }) => integration.running(scope) },
    activate,
    // `runtimes` is read at the call, since it is built after the commands.
    connectionCheck: (input) => runtimes.confirmConnection(input),
    // The verification is awaited, so its failure reaches the plugin. The notice follows for a new
    // connection alone, and a repeated verification causes none.
    async verifyNativeConnection(context, connection) {
      const isNew = await runtimes.access.verifyNativeConnection(context, connection);
      // The agent waits for its answer.
      if (isNew) void coordination.notifyAgentConnectionsChanged();
    },
    rules,
    artifacts: artifacts.artifacts,
    reviews: { plugin: (input) => sources.reviews.plugin(input) },
    record,
    errorCode: pluginError,
    changed: () => publish('receiver.changed'),
    operations,
  });
  // Stays undefined until listening has succeeded; `listening` then answers false and
  // `closeSocket` does nothing.
  let socket: PluginServer | undefined;

  return {
    rules,
    scopeOf,
    /** Notes an event of the plugin for the account of this context. */
    record,
    /** What the plugin of the current account did since the start. */
    diagnostics: () => {
      const profile = ground.profile();
      return diagnostics.snapshot(profile ? scopeOf(profile) : '');
    },
    async listenToPlugins() {
      try {
        // A later call finds the server and opens no second one, while after a failure it tries
        // again. Closing leaves the server in this variable, so listening isn't resumed by calling
        // this once more.
        socket ??= await listenPluginSocket({
          directory: places.root(),
          file: places.socketFile(),
          endpoints: pluginEndpoints,
          dispatch: commands.dispatch,
          safeError: ground.clean,
        });
      } catch (error) {
        // Agents can't be connected then, which says so; everything else works.
        if (codeOf(error) !== 'agent_socket_path_too_long') throw error;
        // The start-up goes on without a socket, and `listening` stays false, which
        // `checkConnection` hands to its check.
        void ground.log('plugin', codeOf(error));
      }
    },
    closeSocket: () => void socket?.close(),
    /** Whether plugins can reach the desktop. */
    listening: () => socket?.listening ?? false,
    requests: {
      agentRules(input) {
        // A missing input, a missing action and `get` count as reading and run at once. Anything
        // else waits its turn as the operation `rules-write`, so a new reading action must be
        // added here or it is treated as a write.
        const reads = input?.action === undefined || input.action === 'get';
        const query = () => rules.query(input);
        return reads ? query() : operations.run('rules-write', {}, query);
      },
    } satisfies Partial<RequestHandlers>,
  };
}

export type Plugins = ReturnType<typeof composePlugins>;
