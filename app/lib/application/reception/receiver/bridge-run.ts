import { codeOf } from '../../../contracts/failure.js';
import type { ReceivingAgents } from '../../../domain/runtimes/receiving-agents.js';
import type { ReceiverHandlers } from '../../../host/reception/receiver-process.js';
import type { ReceiverCore, Run } from './receiver-state.js';
import type { StatusLines } from './status-lines.js';

const exitedError = 'receiver_exited_check_diagnostics';
const lockError = 'bridge_already_running';

/** Launches the Bridge and follows the process until it has ended. */
export function createBridgeRuns(core: ReceiverCore, readStatus: StatusLines) {
  const { deps, state, health } = core;
  const { log } = deps;

  /** Nobody waits for these. */
  const inBackground = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => void log('runtime', codeOf(error), { error: codeOf(error) }));

  function ended(run: Run, failed: boolean) {
    run.failed = failed;
    state.run = null;
    state.busy = false;
    state.reconnecting = false;
    deps.signalReception.releaseBridge();
    inBackground(deps.collections.stop());
    inBackground(deps.notifications.stop());
    if (failed) state.runtimeError ||= run.lockConflict ? lockError : exitedError;
    core.changed();
  }

  /** The last diagnostic may come after the exit that it explains. */
  function explainExit({ failed, revision, epoch }: Run) {
    const isLatest = !state.run && revision === state.revision && epoch === deps.account.epoch;
    if (!failed || !isLatest || state.runtimeError !== exitedError) return;
    state.runtimeError = lockError;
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
        if (message !== lockError) return;
        run.lockConflict = true;
        explainExit(run);
      },
      error: (failure) => void log('bridge', failure.message, { level: 'error' }),
      exit(code, signal) {
        configurationRead();
        const failed = !state.stopping && code !== 0;
        void log('bridge', 'Bridge 已退出', { exit_code: code, signal, ...(failed && { level: 'error' }) });
        if (state.run === run) ended(run, failed);
      },
    };
    const run: Run = {
      handle: deps.host.launch(file, handlers),
      routes,
      revision: state.revision,
      epoch: deps.account.epoch,
      announced: new Set(),
      lockConflict: false,
      failed: false,
    };

    state.run = run;
    state.recovery = null;
    state.runtimeError = '';
    state.reconnecting = false;
    state.pushState = state.pushEnabled ? 'connecting' : 'disabled';
    state.pushHealth = {};
    state.laneErrors.clear();
    health.reset();
    if (state.capabilities?.handoffVersion === 2) deps.notifications.start();
    core.startLocalCollection();
    void log('bridge', 'Bridge 已启动');
  };
}
