import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type {
  ExecuteIntegration,
  IntegrationAnswers,
  IntegrationInput,
  IntegrationOperation,
  IntegrationResult,
  OperationInput,
} from '../../contracts/openclaw/integration.js';
import type { PluginDiagnosticsSnapshot } from '../../contracts/openclaw/plugin-diagnostics.js';
import type { PluginUpdate } from '../../contracts/openclaw/plugin-update.js';
import type { Frozen, IntegrationRecord } from '../../contracts/profile.js';
import type { Now } from '../../contracts/time.js';
import { openClawFeatures } from '../../domain/openclaw/integration.js';
import { assertOpenClawPolicy } from '../../domain/openclaw/plugin-policy.js';
import { officialProtocolReady } from '../../domain/product.js';
import type { OpenClawHost } from '../../host/openclaw/openclaw-host.js';
import { assertSocketPath } from '../../host/openclaw/plugin-socket.js';
import type { IntegrationReservation } from '../runtimes/receiver-changes.js';
import { createIntegrationInspection, type IntegrationContext } from './integration-inspection.js';
import { createOperationProgress } from './operation-progress.js';

interface Dependencies {
  captureContext(): IntegrationContext;
  host: OpenClawHost;
  /** OpenClaw may need a Node.js that lies on the search path of the user's terminals. */
  searchPathKnown(): Promise<unknown>;
  updates(force: boolean): Promise<PluginUpdate | null>;
  updateSnapshot(): PluginUpdate | null;
  /** Waits until plugin work may begin. */
  reserve(context: IntegrationContext): Promise<IntegrationReservation>;
  saveIntegration(context: IntegrationContext, result: IntegrationRecord): Promise<void>;
  saveVersion(context: IntegrationContext, version: string): Promise<void>;
  capabilities(): Promise<Record<string, unknown>>;
  diagnostics(): PluginDiagnosticsSnapshot;
  changed(): void;
  log: Log;
  now: Now;
  /** For pauses. */
  steady: Now;
}

type Recorded = Frozen<IntegrationRecord>;
type Stage = (stage: string) => void;

interface Inspection {
  /** How OpenClaw's files stood before it. */
  trace: string;
  assertCurrent(): void;
  result: Promise<IntegrationRecord>;
}

/** A pending activation is looked at no more often: each look starts a command of OpenClaw. */
const observeEvery = 30_000;

/** Without any sign of a change, an OpenClaw that is in order is asked again after this time. */
const trustedFor = 30 * 60_000;

function holds({ assertCurrent }: { assertCurrent(): void }): boolean {
  try {
    assertCurrent();
    return true;
  } catch {
    return false;
  }
}

/** The plugin inside OpenClaw: its installation, its updates, and whether it is in order. */
export function createOpenClawIntegration(deps: Dependencies) {
  const { captureContext, host, updates, steady } = deps;
  const progress = createOperationProgress(deps);
  const inspectInstallation = createIntegrationInspection(deps);
  let health: { binding: string; result: IntegrationRecord; assertCurrent(): void } | null = null;
  /** When OpenClaw was last found in order, and how its files stood. */
  let sound = { at: -Infinity, trace: '' };
  /** How they stood before and after the latest look. */
  let latest = { before: '', after: '' };
  let observedAt = -Infinity;
  let running: Inspection | null = null;

  /** Fails once an operation or another writer has overtaken what is being looked at. */
  function installationGuard(context: IntegrationContext) {
    const { revision } = progress;
    return () => {
      const { integration } = context.current();
      const same = progress.revision === revision && integration === context.owner.integration;
      if (!same || progress.operation?.running) throw new Failure('connection_operation_in_progress');
    };
  }

  /** Whoever asks meanwhile shares the answer, unless something has changed since the question. */
  async function inspect(context = captureContext()): Promise<IntegrationRecord> {
    if (progress.operation?.running) return { installed: false, ...context.owner.integration };
    const assertCurrent = installationGuard(context);
    if (context.owner.integration?.installed) await deps.searchPathKnown();
    const trace = await host.trace();
    assertCurrent();
    if (running?.trace === trace && holds(running)) return running.result;

    const mine: Inspection = { trace, assertCurrent, result: look() };
    running = mine;
    try {
      return await mine.result;
    } finally {
      if (running === mine) running = null;
    }

    async function look(): Promise<IntegrationRecord> {
      const result = await inspectInstallation(context, assertCurrent);
      const after = await host.trace();
      assertCurrent();
      if (running !== mine) return result;
      if (result.installed && result.enabled && !result.error) progress.clearError();
      health = { binding: context.scope, result, assertCurrent: installationGuard(context) };
      const inOrder = result.installed && !result.error && !result.activationPending;
      // OpenClaw may change a file by answering: twice in a row, and only then, it was no user.
      const isItsOwn = trace === latest.after && latest.before !== latest.after;
      latest = { before: trace, after };
      sound = { at: inOrder ? steady() : -Infinity, trace: isItsOwn ? after : trace };
      return result;
    }
  }

  const currentHealth = () => (health && holds(health) ? { binding: health.binding, result: health.result } : null);

  function assertOperable(kind: IntegrationOperation['kind'], record: Recorded | undefined) {
    if (kind === 'install') return;
    if (!record?.installed) throw new Failure('openclaw_plugin_not_installed');
    if (kind === 'update' && record.installPersisted) throw new Failure('openclaw_plugin_reload_required');
  }

  async function operate(input: OperationInput): Promise<IntegrationResult> {
    const context = captureContext();
    const kind = input.action;
    assertOperable(kind, context.owner.integration);
    const reservation = await deps.reserve(context);
    const operation = progress.begin(context.scope, kind);
    try {
      operation.stage(kind === 'reload' ? 'plugin_reload_check' : 'plan_check');
      // An installation looks for OpenClaw itself.
      if (kind !== 'install') await deps.searchPathKnown();
      // Another operation may have ended while this one waited.
      const record = context.current().integration;
      assertOperable(kind, record);
      const plain = kind === 'reload' && !record?.installPersisted;
      const result = plain
        ? await reload(context, record!, operation.stage)
        : await install(context, record, input, reservation, operation.stage);
      context.assertCurrent();
      operation.stage('saving');
      await save(context, result);
      operation.complete(result);
      const pluginUpdate = await updates(!result.reused || Boolean(deps.updateSnapshot()?.needsRepair));
      context.assertCurrent();
      return { ...result, pluginUpdate, operation: progress.operation };
    } catch (error) {
      throw new Failure(operation.fail(error), { cause: error });
    } finally {
      reservation.release();
    }
  }

  async function save(context: IntegrationContext, result: IntegrationRecord) {
    health = null;
    await deps.saveIntegration(context, result);
    health = null;
    if (!result.reloadRequired && !result.activationPending) await host.confirmBackup(result.installationId);
    context.assertCurrent();
  }

  /** Lets OpenClaw load the copy that is there. Everything else goes on meanwhile. */
  async function reload(context: IntegrationContext, record: Recorded, stage: Stage): Promise<IntegrationRecord> {
    const { owner } = context;
    if (!host.available()) throw new Failure('openclaw_plugin_not_installed');
    const update = await updates(true);
    context.assertCurrent();
    if (update?.error) throw new Failure(update.error);
    if (update?.needsRepair || update?.state === 'not_installed') throw new Failure('openclaw_plugin_not_installed');
    if (update?.available) throw new Failure('openclaw_plugin_update_required');
    assertOpenClawPolicy(await host.plugins(), openClawFeatures(owner.agentVersion), true);

    const { version, service, space, socket, installationId } = await host.readConnection({ checkDirectory: true });
    context.assertCurrent();
    const here = version === 1 && service === owner.baseURL && space === owner.spaceId && socket === host.socket();
    if (!here || !record.installationId || installationId !== record.installationId) {
      throw new Failure('selected_service_or_space_changed');
    }
    const reloaded = await host.reload(stage);
    const { error: _settled, ...rest } = record;
    return { ...rest, ...reloaded, enabled: true, activationPending: false };
  }

  async function install(
    context: IntegrationContext,
    previous: Recorded | undefined,
    input: OperationInput,
    reservation: IntegrationReservation,
    stage: Stage,
  ): Promise<IntegrationRecord> {
    const { owner, assertCurrent } = context;
    // The plugin couldn't reach the desktop.
    assertSocketPath(host.socket());
    let { source } = await host.bundled();
    assertCurrent();
    const existingOnly = input.action === 'update';
    if (input.action === 'update') {
      const update = await updates(true);
      assertCurrent();
      if (!update?.available || update.planId !== input.planId) throw new Failure('openclaw_plugin_plan_changed');
      if (update.distribution === 'npm' && update.candidate) {
        stage('downloading');
        ({ source } = await host.download(update.candidate));
        assertCurrent();
      }
    } else if (owner.mode === 'official' && !officialProtocolReady(await deps.capabilities())) {
      throw new Failure('service_protocol_not_ready');
    }
    stage('environment_check');
    if (!existingOnly || !host.available()) await host.detect();
    stage('waiting');
    await reservation.pause();
    return host.install({
      source,
      connection: { socket: host.socket(), service: owner.baseURL, space: owner.spaceId },
      previous,
      onProgress: stage,
      existingOnly,
      refreshRuntime: input.action === 'install' && input.refreshRuntime === true,
      assertCurrent,
    });
  }

  const answers: { [Action in IntegrationInput['action']]: (input: any) => Promise<IntegrationAnswers[Action]> } = {
    async operation() {
      const { operation } = progress;
      return operation?.binding === captureContext().scope ? operation : null;
    },
    status: () => inspect(),
    async diagnostics() {
      return { ...deps.diagnostics(), updateAvailable: deps.updateSnapshot()?.available ?? false };
    },
    checkUpdate: () => updates(true),
    install: operate,
    update: operate,
    reload: operate,
  };

  const execute: ExecuteIntegration = async (input) => {
    const action: (typeof input)['action'] = input?.action;
    if (!Object.hasOwn(answers, action)) throw new Failure('invalid_integration_action');
    return answers[action](input);
  };

  return {
    execute,
    /** The running operation, or the last one. */
    operation: () => progress.operation,
    /** What the last inspection found, as long as it holds. */
    health: currentHealth,
    /** For whoever asks regularly: each inspection starts a whole program, so it waits for a reason. */
    async keepInspected(): Promise<void> {
      const trusted = currentHealth() && steady() - sound.at < trustedFor && (await host.trace()) === sound.trace;
      if (!trusted) await inspect();
    },
    /** The next regular look asks in any case. */
    doubt() {
      sound.at = -Infinity;
      running = null;
    },
    invalidateHealth: () => void (health = null),
    /** Finds out how an activation ended whose command took too long. */
    async observe(): Promise<void> {
      const context = captureContext();
      const pending = context.owner.integration?.activationPending && !progress.operation?.running;
      if (!pending || steady() - observedAt < observeEvery) return;
      observedAt = steady();
      const result = await inspect(context);
      if (result.activationPending || result.activationCheckError || result.error) return;
      await deps.saveIntegration(context, result);
      deps.changed();
    },
    /** For another account. */
    reset() {
      health = null;
      progress.reset();
    },
  };
}
