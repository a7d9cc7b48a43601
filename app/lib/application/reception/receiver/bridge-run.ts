import { codeOf } from '../../../contracts/failure.js';
import { receptionRetryDelay } from '../../../domain/reception/reception-state.js';
import type { ReceivingAgents } from '../../../domain/runtimes/receiving-agents.js';
import type { ReceiverHandlers } from '../../../host/reception/receiver-process.js';
import { freshHeard, type ReceiverCore, type Run } from './receiver-state.js';
import type { StatusLines } from './status-lines.js';

const exitedError = 'receiver_exited_check_diagnostics';
/** Its last words that say more, and what to do about it. */
const exitReasons = new Set(['bridge_already_running', 'unsupported_local_batch_version']);
/** A Bridge that has lived so long has proved that it can. */
const soundAfter = 60_000;

/** Launches the Bridge and follows the process until it has ended. */
export function createBridgeRuns(core: ReceiverCore, readStatus: StatusLines) {
  const { deps, state, health } = core;
  const { log } = deps;

  /** Nobody waits for these. */
  const inBackground = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => void log('runtime', codeOf(error), { error: codeOf(error) }));

  /** Whoever killed it, nobody may be there to start it again. */
  function startAgain({ attempt, launchedAt }: Run) {
    const next = deps.now() - launchedAt < soundAfter ? attempt + 1 : 1;
    const nextRetryAt = deps.now() + receptionRetryDelay(next, deps.random);
    state.recovery = { error: '', attempt: next, nextRetryAt, mayEnable: false };
  }

  function ended(run: Run, { failed, killed }: { failed: boolean; killed: boolean }) {
    run.failed = failed;
    state.run = null;
    state.heard.busy = false;
    deps.signalReception.releaseBridge();
    inBackground(deps.collections.stop());
    inBackground(deps.notifications.stop());
    if (failed) state.runtimeError ||= run.exitReason ?? exitedError;
    else if (!state.stopping && !state.failure) {
      // What it said of its agents, the next one finds out.
      state.runtimeError = '';
      if (killed) startAgain(run);
    }
    core.changed();
  }

  /** The last diagnostic may come after the exit that it explains. */
  function explainExit({ failed, revision, epoch }: Run, reason: string) {
    const isLatest = !state.run && revision === state.revision && epoch === deps.account.epoch;
    if (!failed || !isLatest || state.runtimeError !== exitedError) return;
    state.runtimeError = reason;
    core.changed();
  }

  return function launch(file: string, routes: ReceivingAgents, configurationRead: () => void): void {
    const handlers: ReceiverHandlers = {
      record(record) {
        configurationRead();
        readStatus(run, record);
      },
      diagnostic(message, fields) {
        configurationRead();
        void log('bridge', message, fields);
        if (!exitReasons.has(message)) return;
        run.exitReason = message;
        explainExit(run, message);
      },
      error: (failure) => void log('bridge', failure.message, { level: 'error' }),
      exit(code, signal) {
        configurationRead();
        const unasked = !state.stopping && code !== 0;
        void log('bridge', 'Bridge 已退出', { exit_code: code, signal, ...(unasked && { level: 'error' }) });
        const killed = signal !== null;
        if (state.run === run) ended(run, { failed: unasked && !killed, killed });
      },
    };
    const run: Run = {
      handle: deps.host.launch(file, handlers),
      routes,
      revision: state.revision,
      epoch: deps.account.epoch,
      attempt: state.recovery?.attempt ?? 0,
      launchedAt: deps.now(),
      announced: new Set(),
      failed: false,
    };

    state.run = run;
    state.recovery = null;
    state.runtimeError = '';
    state.heard = freshHeard(state.pushEnabled);
    health.reset();
    if (state.capabilities?.handoffVersion === 2) deps.notifications.start();
    core.startLocalCollection();
    void log('bridge', 'Bridge 已启动');
  };
}
