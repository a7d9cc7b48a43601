import type { RuntimeRow } from '../../contracts/desktop-status.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import { captureCode } from '../../domain/events/capture-errors.js';
import type { OpenClawStatus } from '../../repositories/agents-sqlite.js';
import { createCaptureReports, type CaptureReport } from './capture-reports.js';

interface Dependencies {
  /** The current account, login revision and epoch as one text. */
  scope(): string;
  canRun(): boolean;
  captureContext(): DomainContext;
  /** Finishes the local part of deletions that were left unfinished. */
  recover(context: DomainContext): Promise<unknown>;
  ingest(context: DomainContext): Promise<Captured>;
  /** Completes a pending activation of OpenClaw. */
  observeAgent(): unknown;
  runtimeRows(runtimes: DomainContext['owner']['runtimes']): Promise<RuntimeRow[]> | RuntimeRow[];
  recordAgents(context: DomainContext, rows: RuntimeRow[], openClaw: OpenClawStatus): unknown;
  openClawStatus(context: DomainContext): Promise<OpenClawStatus> | OpenClawStatus;
  /** Tells the service about deleted bindings. */
  cleanupRoutes(context: DomainContext): Promise<unknown>;
  changed(hints: { events: boolean; relationships: boolean }): void;
  report(details: CaptureReport): unknown;
}

/** What an ingestion pass tells of itself. */
export interface Captured {
  event_revision: number;
  relationship_revision: number;
  /** How many sources couldn't be read yet, and why. */
  pending: number;
  pending_reasons: Record<string, number>;
}

interface Watermark {
  identity: string;
  events: number;
  relationships: number;
}

const nothingOwed = { events: false, relationships: false };

/** Brings what the Bridge received into the account's stores, one capture at a time. */
export function createDataMaintenance(deps: Dependencies) {
  const reports = createCaptureReports(deps.report);
  let pending: Promise<void> | null = null;
  let stopping = false;
  let shown = { scope: null as string | null, error: '' };
  let watermark: Watermark | null = null;
  let unpublished = nothingOwed;

  async function run(): Promise<void> {
    const scope = deps.scope();
    let next = watermark;
    try {
      const context = deps.captureContext();
      await deps.recover(context);
      const captured = await deps.ingest({ ...context, assertCurrent: () => assertGoingOn(context) });
      context.assertCurrent();
      next = {
        identity: JSON.stringify([context.partition, context.device, context.revision]),
        events: captured.event_revision,
        relationships: captured.relationship_revision,
      };
      await recordAgents(context);
      if (scope !== deps.scope()) return;

      const error = captured.pending > 0 ? 'domain_capture_pending' : '';
      if (error) reports.write(scope, new Failure(error), captured.pending_reasons);
      else reports.forget(scope);
      publish(scope, error, next);
    } catch (error) {
      if (stopping || scope !== deps.scope() || codeOf(error) === 'selected_service_or_space_changed') return;
      reports.write(scope, error);
      publish(scope, shownError(error), next);
    }
  }

  function assertGoingOn(context: DomainContext): void {
    context.assertCurrent();
    if (stopping) throw new Failure('connection_operation_in_progress');
  }

  async function recordAgents(context: DomainContext): Promise<void> {
    try {
      await deps.observeAgent();
    } catch {
      // The activation stays pending and is tried again with the next capture.
    }
    context.assertCurrent();
    const observation = deps.captureContext();
    const rows = await deps.runtimeRows(observation.owner.runtimes);
    observation.assertCurrent();
    const openClaw = await deps.openClawStatus(observation);
    const { owner } = deps.captureContext();
    const same = (['runtimes', 'integration', 'openClawPaused'] as const).every(
      (name) => owner[name] === observation.owner[name],
    );
    // What was observed of a configuration that was replaced meanwhile says nothing.
    if (same && deps.canRun()) deps.recordAgents(observation, rows, openClaw);
  }

  function publish(scope: string, error: string, next: Watermark | null): void {
    const first = shown.scope !== scope || watermark?.identity !== next?.identity;
    const events = first || unpublished.events || watermark?.events !== next?.events;
    const relationships =
      first || unpublished.relationships || watermark?.relationships !== next?.relationships || shown.error !== error;
    shown = { scope, error };
    watermark = next;
    if (!events && !relationships) return;
    try {
      deps.changed({ events, relationships });
      unpublished = nothingOwed;
    } catch {
      unpublished = { events, relationships };
    }
  }

  return {
    /** Joins the capture in flight, or starts one. Never fails: its failure is the shown error and a line of the log. */
    capture(): Promise<void> {
      if (pending) return pending;
      if (!deps.canRun()) return Promise.resolve();
      pending = Promise.resolve()
        .then(run)
        .finally(() => {
          pending = null;
          stopping = false;
        });
      return pending;
    },
    async cleanupRoutes(): Promise<void> {
      if (deps.canRun()) await deps.cleanupRoutes(deps.captureContext());
    },
    /** The capture in flight. It ends soon: what is left of a backlog waits for the next one. */
    drain(): Promise<void> | undefined {
      stopping = pending !== null;
      return pending ?? undefined;
    },
    get error(): string {
      return shown.scope === deps.scope() ? shown.error : '';
    },
  };
}

const shownCodes = new Set(['domain_backup_invalid', 'domain_reference_missing', 'domain_source_commit_conflict']);

function shownError(error: unknown): string {
  const code = codeOf(error);
  const shown = shownCodes.has(code) || code.startsWith('domain_storage_');
  return shown ? captureCode(code) : 'domain_capture_pending';
}
