/*
 * Keeps the state of one plugin integration operation and tells the rest of the program when it
 * moves. A caller takes a handle from begin() and reports stages on it, then ends with complete()
 * or fail(); each of these goes through set(), which replaces the shown operation, raises the
 * revision and calls changed(). The handle holds its own working copy, and the closure holds what
 * is shown. Progress is also written to the log.
 */
import { codeOf, isCode } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { IntegrationOperation } from '../../contracts/openclaw/integration.js';
import type { IntegrationRecord } from '../../contracts/profile.js';
import type { Now } from '../../contracts/time.js';
import { pluginConfigurationDiagnostic } from '../../host/openclaw/configuration.js';
import { StepFailure } from '../../host/openclaw/setup/installer-steps.js';

interface Dependencies {
  changed(): void;
  log: Log;
  now: Now;
}

/** The one operation that the window shows: the running one, or the last. */
export function createOperationProgress({ changed, log, now }: Dependencies) {
  let operation: IntegrationOperation | null = null;
  // Shared by successive operations and not put back by reset(), so a higher number means a later
  // state.
  let revision = 0;

  function set(next: Omit<IntegrationOperation, 'revision'>) {
    operation = { ...next, revision: ++revision };
    changed();
  }

  return {
    get operation() {
      return operation;
    },
    get revision() {
      return revision;
    },
    /** For another account. */
    reset() {
      operation = null;
      // The revision still moves on, but changed() is not called here: telling others is left to
      // the caller.
      revision++;
    },
    /** An inspection has found everything in order since. */
    clearError() {
      // A running operation keeps its state, and one without an error causes no needless revision.
      if (!operation?.error || operation.running) return;
      const { error: _settled, ...rest } = operation;
      set(rest);
    },

    begin(binding: string, kind: IntegrationOperation['kind']) {
      const startedAt = now();
      // Nothing is shown yet: the first stage() or the end publishes it. Until then the stage is
      // empty and shares its start time with the operation.
      let current = { binding, kind, startedAt, stage: '', stageStartedAt: startedAt, running: true };
      const duration = () => ({ duration_ms: now() - startedAt });

      return {
        stage(stage: string) {
          current = { ...current, stage, stageStartedAt: now() };
          set(current);
          void log('plugin', '插件接入阶段', { stage, status: 'installing' });
        },
        complete({ activationPending, reloadRequired, reloadIssue, reloadWarning, cliExitCode }: IntegrationRecord) {
          // startedAt is carried over, while stageStartedAt becomes the moment of completion.
          current = { ...current, stage: 'complete', stageStartedAt: now(), running: false };
          set(current);
          // A pending activation outranks a required reload when both are set. A reload warning
          // alone raises the log level to warn but leaves the status at configured.
          const [message, status] = activationPending
            ? ['插件启用结果待确认', 'activation_pending']
            : reloadRequired
              ? ['插件已保存，尚未完成加载', 'reload_required']
              : ['OpenClaw 已加载插件', 'configured'];
          void log('plugin', message, {
            level: activationPending || reloadRequired || reloadWarning ? 'warn' : 'info',
            stage: 'complete',
            status,
            ...duration(),
            ...(reloadIssue && { error: reloadIssue }),
            ...(reloadWarning && { warning: reloadWarning }),
            ...(cliExitCode !== undefined && { cli_exit_code: cliExitCode }),
          });
        },
        /** Gives the code under which it failed. */
        fail(failure: unknown): string {
          const code = codeOf(failure);
          // A value that isCode() does not accept is replaced by a general code, so the view, the
          // log and the caller get the same one.
          const error = isCode(code) ? code : 'openclaw_integration_failed';
          // The stage stays as it was, which shows where the operation stopped.
          set({ ...current, running: false, error });
          const exitCode = failure instanceof StepFailure ? failure.cliExitCode : undefined;
          void log('plugin', '插件接入命令未完成', {
            level: 'error',
            stage: current.stage,
            status: 'failed',
            error,
            ...(exitCode !== undefined && { cli_exit_code: exitCode }),
            ...pluginConfigurationDiagnostic(failure),
            ...duration(),
          });
          return error;
        },
      };
    },
  };
}
