/*
 * Wires the artifact service, the relationship service and the upkeep of bindings to one account,
 * one storage and one callback client. An agent's operation comes with a lease: callbackContext
 * captures the current owner for it, and its calls to the service go through callback. Work of the
 * application itself, such as syncDeletions, goes through the router's backgroundApi instead.
 * Parts that are built later are read only inside functions, so composing touches none of their
 * members.
 */
import type { RequestHandlers } from '../window-bridge/registry.js';
import type { ArtifactContext, ArtifactPlatforms } from '../lib/application/artifacts/artifact-resolution.js';
import { createArtifactService } from '../lib/application/artifacts/artifact-service.js';
import { createBindingMaintenance } from '../lib/application/artifacts/binding-maintenance.js';
import { syncArtifactDeletions } from '../lib/application/artifacts/binding-sync.js';
import { queryEventsEndpoint } from '../lib/application/artifacts/event-query.js';
import { createRelationshipDeletion } from '../lib/application/artifacts/relationship-deletion.js';
import { createRelationshipQuery } from '../lib/application/artifacts/relationship-query.js';
import { createRelationshipService } from '../lib/application/artifacts/relationship-service.js';
import { createFormerRoundClosing } from '../lib/application/sources/reviews/former-rounds.js';
import { createArtifactCallbackClient } from '../lib/clients/artifacts/artifact-callback.js';
import type { Capabilities, ServiceCall } from '../lib/contracts/account.js';
import type { ListedReview } from '../lib/contracts/artifacts/relationship-views.js';
import type { DomainContext } from '../lib/contracts/domain-context.js';
import { Failure } from '../lib/contracts/failure.js';
import type { OperationLease } from '../lib/contracts/operations.js';
import { signBinding } from '../lib/domain/artifacts/binding-request.js';
import { withIntegration } from '../lib/domain/openclaw/integration.js';
import { reviewOperation } from '../lib/domain/sources/reviews/operations.js';
import { writeTimelineFile } from '../lib/host/artifacts/timeline-file.js';
import type { ExecutionAdminHost } from '../lib/host/reception/execution-admin.js';
import { createArtifactRouting } from '../lib/repositories/artifacts/artifact-routing.js';
import * as artifactBindings from '../lib/repositories/artifacts/artifact-store.js';
import { createTimelineDiagnostics } from '../lib/repositories/relations/timeline-diagnostics-sqlite.js';
import type { Accounts } from './account.js';
import type { Ground } from './ground.js';
import type { Storage } from './storage.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  storage: Storage;
  // Built later.
  reception: {
    /**
     * Read receiver and commands at the time of use. Destructuring them while composing would ask
     * for parts that don't exist yet.
     */
    readonly receiver: {
      readonly bridge: unknown;
      readonly starting: unknown;
      readonly stopping: boolean;
      readonly deviceCapabilities: Record<string, unknown> | null;
      startLocalCollection(): void;
    };
    readonly commands: Pick<ExecutionAdminHost, 'checkSession' | 'register'>;
  };
  openclaw: { record(context: ArtifactContext, event: string, details: Record<string, unknown>): void };
  sources: {
    readonly artifacts: ArtifactPlatforms;
    readonly reviews: { list(options: { includeMissingConversations: boolean }): Promise<ListedReview[]> };
  };
  router: { backgroundApi: ServiceCall };
  coordination: { notifyAgentConnectionsChanged(): Promise<void> };
  desktop: { chooseNewFile(name: string): Promise<{ canceled: boolean; path?: string }> };
}

/** What agents made, the conversations that made it, and the feedback on it. */
export function composeArtifacts(needs: Dependencies) {
  const { ground, accounts, storage, reception, openclaw, sources, router, coordination, desktop } = needs;
  const { operations, places, publish } = ground;
  const { account, session, contexts } = accounts;

  const callbacks = createArtifactCallbackClient({
    assertLease: operations.assertTrustedCallback,
    // The order decides which reason is reported when several hold: with maintenance active and
    // the storage blocked, the failure is service_maintenance.
    assertAvailable() {
      if (accounts.maintenanceActive()) throw new Failure('service_maintenance');
      if (storage.blocked) throw new Failure('storage_migration_failed');
      if (account.error) throw new Failure(account.error);
    },
    session,
    // A function, because the epoch can move on after composition; a plain value would stay at the
    // first one.
    epoch: () => account.epoch,
    send: accounts.request,
    reviewOperation,
  });
  const callback = (lease: OperationLease, endpoint: string, data?: unknown) =>
    callbacks.request(lease, account.profile, endpoint, data);

  /** The fence of one operation of an agent, with its narrow way to the service. */
  function callbackContext(lease: OperationLease) {
    // Captured once for the whole operation, so that owner, statePath and assertCurrent belong to
    // the same moment.
    const context = contexts.capture();
    return {
      ...context,
      statePath: places.statePath(context.owner),
      async send(endpoint: string, data?: unknown): Promise<any> {
        // Needed before each call, because callback sends with the profile that is current now,
        // not with the captured owner. Without the check, an operation that outlived its account
        // would speak for the next one.
        context.assertCurrent();
        return callback(lease, endpoint, data);
      },
    };
  }

  const artifacts = createArtifactService({
    withCallback: ground.withPluginCallback,
    captureContext: callbackContext,
    request: callback,
    route: accounts.routes.ensure,
    platforms: () => sources.artifacts,
    executor: () => reception.commands,
    async saveVerified({ owner, assertCurrent }) {
      // An owner already marked as verified costs no write and no notification, so this may be
      // called after every verification.
      if (owner.integration?.verified) return;
      // The update receives assertCurrent, so it can refuse to mark an account that has replaced
      // the verified one.
      await account.update((profile) => withIntegration(profile, { verified: true }), assertCurrent);
      // Not awaited: the notification refreshes the agent probes, and saving needn't wait for
      // that.
      void coordination.notifyAgentConnectionsChanged();
    },
    record: (...event) => openclaw.record(...event),
    committed() {
      // The capture isn't awaited either, so the local collection is started without waiting for
      // it to finish.
      void storage.maintenance.capture();
      reception.receiver.startLocalCollection();
    },
  });

  const deletion = createRelationshipDeletion(storage.relations, createArtifactRouting(artifactBindings));
  const closeFormerRounds = createFormerRoundClosing();
  const timelines = createTimelineDiagnostics(artifactBindings);
  const queries = createRelationshipQuery(storage.relations);
  const relationships = createRelationshipService({
    captureContext: storage.domainContext,
    assertAvailable() {
      // Read anew at each check, since the receiver changes these while it runs. One of the four
      // conditions is enough: a receiver that is still starting blocks relationships just as a
      // quit request does.
      const { starting, stopping } = reception.receiver;
      const changing = operations.connectionBusy || starting || stopping || ground.quitRequested();
      if (changing) throw new Failure('connection_operation_in_progress');
    },
    withDeletion: (task) => operations.run('relationship-deletion', {}, task),
    deletion,
    cleanupRoutes: storage.maintenance.cleanupRoutes,
    captureError: () => storage.maintenance.error,
    reviewList: () => sources.reviews.list({ includeMissingConversations: true }),
    changed: () => publish('relationships.changed'),
    query: queries.queryRelationships,
    lookupEvent: queries.lookupEventTimeline,
    // State path and device come from the captured context, here and in the check below, so a
    // timeline is compared with the same store that it was read from.
    readTimeline: ({ statePath, device }, id) => timelines.readTimelineDiagnostics(statePath, device, id),
    checkTimeline: ({ statePath, device }, timeline) => timelines.assertTimelineSnapshot(statePath, device, timeline),
    chooseTimelineFile: (name) => desktop.chooseNewFile(name),
    writeTimelineFile,
  });

  return {
    artifacts,
    callbackContext,
    recoverDeletions: deletion.recoverRelationshipDeletions,
    /** Tells the service what has ended on this computer. */
    async syncDeletions(context: DomainContext) {
      // Taken once per run, so that sending and identifying use the same way to the service.
      const { backgroundApi } = router;
      const send = async (endpoint: string, data: unknown) => {
        // Stops the run at its next call once the account has changed, so that deletions of one
        // account aren't reported for another.
        context.assertCurrent();
        return backgroundApi(endpoint, data);
      };
      async function identify() {
        // The capabilities come first because the routes need them to settle the identity. They
        // are asked for anew at each identification, so each proof is signed with the capabilities
        // and identity of that moment.
        const caps: Capabilities = await backgroundApi('/api/v1/capabilities');
        return { caps, identity: await accounts.routes.ensure(caps, backgroundApi) };
      }
      // The bindings go first and are awaited. If this throws, the former rounds aren't closed in
      // this run.
      await syncArtifactDeletions({
        ...context,
        send,
        // The service's field names are turned into those of the signature: { binding_id: 'b1',
        // object_key: 'o1' } is signed as { id: 'b1', object: 'o1' }.
        async prove({ binding_id: id, object_key: object }) {
          const { caps, identity } = await identify();
          return signBinding({ id, object }, caps, context.owner, identity);
        },
      });
      // The device is handed over as a function, so the identity is fetched only when the closing
      // asks for it.
      await closeFormerRounds({ ...context, send, device: async () => (await identify()).identity.device });
    },
    /** Asks the service about bindings whose outcome is unknown. */
    maintainBindings: createBindingMaintenance({
      account,
      receiver: () => reception.receiver,
      operations,
      loginSession: session,
      accountBinding: ground.accountBinding,
      statePath: places.statePath,
      quitting: ground.leaving,
      // Wrapped, so that the router is looked up at each call and not while composing.
      api: (...call) => router.backgroundApi(...call),
      log: ground.log,
    }),
    async queryEvents(context: { assertCurrent(): void }, endpoint: string) {
      // Checked on both sides of the query. The first check keeps a stale request from reading the
      // store; the second keeps an answer that was read for one account from being returned after
      // a change to another.
      context.assertCurrent();
      // Nothing is awaited since the check, so this is still the account that the context was
      // confirmed for.
      const owner = accounts.account.require();
      const { statePath, signalFile } = ground.places;
      const answer = await queryEventsEndpoint(statePath(owner), owner.deviceId, endpoint, signalFile(owner));
      context.assertCurrent();
      return answer;
    },
    requests: {
      register: artifacts.register,
      relationships: relationships.execute,
    } satisfies Partial<RequestHandlers>,
  };
}

export type Artifacts = ReturnType<typeof composeArtifacts>;
