/*
 * Looks after the account's local stores from start to clean end: migrating them, recovering them,
 * bringing them up to date and clearing them. Startup runs the migrations and marks the stores as
 * opened only if the stored account's own data is usable; otherwise the recovery holds the failure
 * and the window can ask for another attempt. Damage found later relaunches the application so
 * that the next start deals with it. Once open, maintenance and the operations of other parts work
 * through a fresh domain context, which ties each one to the current account.
 */
import { fork } from 'node:child_process';
import { dirname, join } from 'node:path';
import type { RequestHandlers } from '../window-bridge/registry.js';
import { publishCaptureChanges } from '../lib/application/coordination/change-notifications.js';
import { createDataMaintenance } from '../lib/application/storage/data-maintenance.js';
import { createFormerIdentity } from '../lib/application/storage/former-identity.js';
import { createHistoryClearing } from '../lib/application/storage/history-clearing.js';
import { createDomainIngestion } from '../lib/application/storage/ingestion/domain-ingestion.js';
import {
  createStorageRecovery,
  storageRecoveryCode,
  tellsOfDamage,
} from '../lib/application/storage/storage-recovery.js';
import type { FullStatus, RuntimeRow } from '../lib/contracts/desktop-status.js';
import type { DomainContext } from '../lib/contracts/domain-context.js';
import { codeOf, type Failure } from '../lib/contracts/failure.js';
import type { OperationLifecycle } from '../lib/contracts/operations.js';
import type { ProfileView } from '../lib/contracts/profile.js';
import type { StorageTrouble } from '../lib/contracts/storage/recovery.js';
import { historyPartition } from '../lib/domain/account/account-scope.js';
import { projectRelationships } from '../lib/domain/artifacts/relationship-projection.js';
import { integrationReady } from '../lib/domain/openclaw/integration.js';
import { createSetupReset } from '../lib/host/account/setup-reset.js';
import { clearHistoryView } from '../lib/host/events/history-view.js';
import { createFileMemory } from '../lib/host/file-memory.js';
import { directoryBytes } from '../lib/host/files.js';
import { runStartupMigrations } from '../lib/host/storage/startup-migrations.js';
import { agentsRepository } from '../lib/repositories/agents-sqlite.js';
import { createArtifactRouting } from '../lib/repositories/artifacts/artifact-routing.js';
import * as artifactBindings from '../lib/repositories/artifacts/artifact-store.js';
import { eventsRepository } from '../lib/repositories/events/events-sqlite.js';
import { signalDatabaseFile, takeOverSignals } from '../lib/repositories/reception/signal-inbox.js';
import { createRelationsRepository } from '../lib/repositories/relations/relations-sqlite.js';
import { formerDevices } from '../lib/repositories/storage/former-devices.js';
import {
  clearStoredHistory,
  createAccountMigration,
  domainFile,
  finishAccountClearings,
  noteCleanEnd,
} from '../lib/repositories/storage/index.js';
import type { Accounts } from './account.js';
import type { Ground } from './ground.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  // Built later.
  artifacts: {
    recoverDeletions(context: DomainContext): Promise<unknown>;
    syncDeletions(context: DomainContext): Promise<unknown>;
  };
  reception: {
    /** This process is sending the account's reminders. */
    readonly sendingReminders: boolean;
    /**
     * Takes the context without its fence, because the fence is itself built from this function
     * and the rest of the context.
     */
    fenceDeletion(binding: string, context: Omit<DomainContext, 'fence'>): Promise<unknown>;
    clearSignalHistory(owner: ProfileView, options: { preservePending: boolean }): Promise<unknown>;
  };
  openclaw: { observe(): unknown };
  runtimes: {
    /** The selected OpenClaw executable. */
    readonly agent: string;
    summary(runtimes: ProfileView['runtimes']): Promise<RuntimeRow[]>;
  };
  coordination: {
    canMaintainData(): boolean;
    lifecycle: OperationLifecycle;
    refresh(options?: { updates: boolean }): Promise<unknown>;
  };
  desktop: { listenToPlugins(): Promise<void>; relaunch(): void };
}

/** What this computer keeps of the account: events, agents and relationships. */
export function composeStorage(needs: Dependencies) {
  const { ground, accounts, artifacts, reception, openclaw, runtimes, coordination, desktop } = needs;
  const { app, places, log, publish } = ground;

  const { version } = ground.metadata;
  // Both flags decide whether close may note a clean end: the stores must have opened, and no
  // damage may have been found since.
  let opened = false;
  let damaged = false;
  /** Why an account's stores can't be used, by state path. It keeps out only who is signed in to that account. */
  const failures = new Map<string, Failure>();
  /** The state path of the account that isn't loaded for it. */
  let waiting: string | null = null;
  // The folder that holds the events database, used wherever damage has to be pointed out to the
  // user.
  const folderOf = (statePath: string) => dirname(domainFile(statePath, 'events'));
  const stores = createAccountMigration({
    fork,
    worker: join(app.applicationFolder, 'dist/storage-worker.js'),
    // The failure is recorded before leaveDamaged runs, because that function looks it up in the
    // map. The other way round, the first report of damage would be passed over.
    failed(statePath, error) {
      failures.set(statePath, error);
      const code = storageRecoveryCode(error);
      void log('data-domains', code, { error: code, folder: folderOf(statePath) });
      leaveDamaged(ground.profile());
    },
  });

  /** The next start verifies before it opens anything, and offers the recovery. */
  function leaveDamaged(owner: ProfileView | null): void {
    const failure = owner && failures.get(places.statePath(owner));
    // Failures that don't tell of damage stay in the map but cause no relaunch, and neither does
    // damage to an account that isn't the given owner's.
    if (!failure || !tellsOfDamage(storageRecoveryCode(failure))) return;
    // Set before relaunching, so that close on the way out doesn't note a clean end for damaged
    // stores.
    damaged = true;
    desktop.relaunch();
  }
  // Damage may be recorded before anyone is signed in to that account. Checking again on loading
  // and on connecting catches it then.
  accounts.follow({ loaded: leaveDamaged, connected: leaveDamaged });

  const recovery = createStorageRecovery({
    // Begins by forgetting the outcome of the last attempt, so a retry isn't held back by failures
    // that have since been dealt with.
    async migrate() {
      opened = false;
      waiting = null;
      failures.clear();
      const { migrate: migrateAccounts } = stores;
      await runStartupMigrations(places.root(), { applicationVersion: version, migrateAccounts, log });
      // The stored account is read only if some migration failed. If account A's stores failed but
      // B is the stored one, there is no failure for B and startup goes on; if A is stored, its
      // failure is thrown and A becomes the waiting account.
      const owner = failures.size > 0 ? await accounts.stored() : null;
      const failure = owner && failures.get(places.statePath(owner));
      if (failure) {
        waiting = places.statePath(owner);
        throw failure;
      }
      // Reached only when the stored account has no failure. The clearings below get the failures
      // of the others and run on without being awaited, so an error there is logged instead of
      // failing the start.
      opened = true;
      // A long history takes a while, and nobody has to wait for it.
      finishAccountClearings(places.root(), failures).catch(
        (error: unknown) => void log('data-domains', '后台任务未完成', { task: 'clear-history', error: codeOf(error) }),
      );
    },
    // Gives true without loading when the application is already quitting, so no account is
    // brought up on the way out.
    loadAccount: async () => ground.quitRequested() || accounts.account.load(),
    clearCredentialError: () => accounts.account.clearReadError(),
    recovered: () => desktop.listenToPlugins(),
    errorCode: storageRecoveryCode,
  });

  /** A fresh fence for one operation on the account's local stores. */
  function domainContext(): DomainContext {
    // Captured for each call, so assertCurrent refers to the account at the start of this
    // operation. Keeping a context for later operations would check against an outdated capture.
    const { owner, revision, assertCurrent } = accounts.contexts.capture();
    const context = {
      owner,
      statePath: places.statePath(owner),
      device: owner.deviceId,
      partition: historyPartition(owner),
      revision,
      senderActive: reception.sendingReminders,
      assertCurrent,
    };
    // The fence receives the same context that the caller works with, so both speak of the same
    // account, device and partition.
    return { ...context, fence: (binding) => reception.fenceDeletion(binding, context) };
  }

  // The relations and the routing below are built on the same binding functions, so they agree on
  // where bindings are kept.
  const relations = createRelationsRepository(artifactBindings);
  const bindings = createArtifactRouting(artifactBindings);
  const ingest = createDomainIngestion({
    eventsStore: eventsRepository,
    agentsStore: agentsRepository,
    relationsStore: relations,
    bindingsStore: bindings,
    project: projectRelationships,
    log,
  });
  const bringAlong = createFormerIdentity({
    ingest,
    bindings,
    relations,
    // Both inboxes lie in the same folder and differ only in the partition that names them.
    // Signals move from the former partition's file into the current one's.
    takeOverSignals({ statePath, partition }, former) {
      const inbox = (name: string) => signalDatabaseFile(dirname(statePath), name);
      takeOverSignals(inbox(partition), inbox(former));
    },
  });
  // Separate from rememberedAgents further down: this one guards writes to the agents file, the
  // other one reads from it.
  const recordedAgents = createFileMemory<FullStatus['domainAgents']>();
  const maintenance = createDataMaintenance({
    scope: ground.changeScope,
    canRun: () => coordination.canMaintainData(),
    captureContext: domainContext,
    recover: (context) => artifacts.recoverDeletions(context),
    // The former identity is brought along first, so that ingestion already finds the older
    // records under the current one.
    async ingest(context) {
      await bringAlong(context);
      return ingest(context);
    },
    observeAgent: () => openclaw.observe(),
    runtimeRows: (records) => runtimes.summary(records),
    // Device, rows and OpenClaw state are turned into one text that serves as the key. A change in
    // any of them gives a different key, while the same observation over an unchanged file needn't
    // be written again.
    recordAgents({ statePath, device }, rows, openClaw) {
      const observed = JSON.stringify([device, rows, openClaw]);
      recordedAgents([domainFile(statePath, 'agents')], observed, () =>
        agentsRepository.record(statePath, device, rows, openClaw),
      );
    },
    // Worked out from the profile: a missing integration counts as not installed, and a missing
    // pause flag counts as enabled.
    openClawStatus: ({ owner: { integration, openClawPaused } }) => ({
      installed: Boolean(integration?.installed),
      enabled: !openClawPaused,
      ready: integrationReady({ agent: runtimes.agent, openClawPaused, integration }),
    }),
    cleanupRoutes: (context) => artifacts.syncDeletions(context),
    changed: (hints) => publishCaptureChanges(publish, hints),
    report: (details) =>
      void log('data-domains', '部分记录尚未保存，当前显示已保存的记录。详情请查看诊断。', { ...details }),
  });

  // The file work behind clearing the history and resetting the setup. The two functions below say
  // how the visible history and the stored history are each emptied.
  const setupReset = createSetupReset({
    root: places.root,
    openClawDirectory: places.openClawDirectory,
    async clearHistoryView(owner) {
      // First: once their stored events are gone, saved signals would be shown in place of them.
      await reception.clearSignalHistory(owner, { preservePending: true });
      await clearHistoryView(places.statePath(owner), log);
    },
    // Records may still lie under ids this device had before, so those are cleared first and the
    // current id last. They run one after another, and an error ends the loop before the remaining
    // ids.
    async clearStoredHistory(statePath, device) {
      for (const id of [...formerDevices(statePath, device), device]) await clearStoredHistory(statePath, id);
    },
  });
  const clearEventHistory = createHistoryClearing({
    account: accounts.account,
    lifecycle: { reserve: (...operation) => coordination.lifecycle.reserve(...operation) },
    // Clearing is held off while the application is leaving, account maintenance is active, or an
    // official login is starting or under way, since each of these may be using the account's
    // data.
    busy: () =>
      ground.leaving() ||
      accounts.maintenanceActive() ||
      accounts.officialLogin.starting ||
      Boolean(accounts.officialLogin.current),
    clear: setupReset.clearLocalHistoryFiles,
    publish,
  });

  // Status is asked for often, so the agents are remembered by agents file and device. A different
  // device gives a different key.
  const rememberedAgents = createFileMemory<FullStatus['domainAgents']>();
  function agentsOf(owner: ProfileView) {
    const [statePath, device] = [places.statePath(owner), owner.deviceId];
    return rememberedAgents([domainFile(statePath, 'agents')], device, () => agentsRepository.all(statePath, device));
  }

  // Adds the folder to look at when the recovery is held by damage to a known account. Any other
  // trouble is returned as it is, and null means there is none.
  function trouble(): StorageTrouble | null {
    const held = recovery.snapshot();
    if (!held || !waiting || !tellsOfDamage(held.error)) return held;
    // For artifact_storage_corrupt this is the folder around the state path itself; for other
    // damage it is the one holding the events database.
    const folder = held.error === 'artifact_storage_corrupt' ? dirname(waiting) : folderOf(waiting);
    return { ...held, damagedHistory: folder };
  }

  function status(): Pick<FullStatus, 'storageRecovery' | 'domainAgents' | 'dataCaptureError'> {
    const owner = ground.profile();
    const storageRecovery = trouble();
    const dataCaptureError = maintenance.error;
    // Agents are shown only for a connected account that has a device id. In other cases the list
    // is empty and the store isn't read.
    const readable = owner?.deviceId && accounts.session.state.connected;
    try {
      const domainAgents = readable ? agentsOf(owner) : [];
      return { storageRecovery, domainAgents, dataCaptureError };
    } catch {
      // A failed read must not take the whole status down. The recovery state is kept, the agents
      // are left empty, and an earlier maintenance error is preferred to the general
      // 'domain_capture_pending'.
      return { storageRecovery, domainAgents: [], dataCaptureError: dataCaptureError || 'domain_capture_pending' };
    }
  }

  return {
    // Worked out on each access, so it turns false as soon as the recovery no longer holds any
    // trouble.
    get blocked() {
      return recovery.snapshot() !== null;
    },
    initialize: recovery.initialize,
    interrupt: stores.stop,
    percentVerified: stores.percent,
    /** Nobody works with the stores any more. */
    close() {
      // Without this note the next start can't take the stores as properly closed, so it is
      // written only when they were opened and stayed undamaged.
      if (opened && !damaged) noteCleanEnd(places.root(), version);
    },
    domainContext,
    relations,
    maintenance,
    // The files go first, then the signals. Unlike clearing the history, this drops pending
    // signals too.
    async resetLocalFiles(owner: ProfileView) {
      await setupReset.resetLocalFiles(owner);
      await reception.clearSignalHistory(owner, { preservePending: false });
    },
    status,
    requests: {
      async recoverStorage({ beginAnew = false } = {}) {
        // Copied before recovering, because migrate sets waiting back to null. With beginAnew but
        // no waiting account, the value is null and an ordinary recovery runs, so nothing is
        // replaced without a known damaged account.
        const account = beginAnew && waiting;
        const result = await recovery.recover(account ? () => stores.replaceDamaged(account) : undefined);
        // The account was only loaded now: nobody has looked for its agents yet.
        await coordination.refresh({ updates: false });
        return result;
      },
      // Measures the folders on each request. The logs are measured separately, from the 'logs'
      // folder under the diagnostic root.
      async storage() {
        const { root, diagnosticRoot } = places;
        const bytes = await directoryBytes(root());
        return {
          path: root(),
          bytes,
          logBytes: await directoryBytes(join(diagnosticRoot(), 'logs')),
          formatVersion: 2,
        };
      },
      clearEventHistory,
    } satisfies Partial<RequestHandlers>,
  };
}

/**
 * Derived from what composeStorage returns, so a member added there reaches those who depend on
 * this type without a second declaration.
 */
export type Storage = ReturnType<typeof composeStorage>;
