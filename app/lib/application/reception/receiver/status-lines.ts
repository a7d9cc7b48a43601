import type { ReceiverRecord } from '../../../contracts/bridge.js';
import { pick } from '../../../domain/facts.js';
import { isHex } from '../../../domain/ids.js';
import {
  isAgentChannel,
  receiverDiagnosticMessage,
  shouldPauseReceiverFailure,
  type ReceiverLine,
} from '../../../domain/reception/receiver-health.js';
import { retryablePushError, retryableServiceError } from '../../../domain/reception/reception-state.js';
import { agentFacts } from '../../../domain/runtimes/agents.js';
import type { ReviewStatus } from '../../coordination/change-notifications.js';
import type { PauseAfterFailure } from './failure-pause.js';
import { isReconnecting, type ReceiverCore, type Run } from './receiver-state.js';

const pushStates = new Map([
  ['connected', 'connected'],
  ['connecting', 'connecting'],
  ['reconnecting', 'degraded'],
  ['blocked', 'blocked'],
] as const);
type PushStatus = typeof pushStates extends Map<infer Status, unknown> ? Status : never;

const deliveryTexts = new Map([
  ['waiting', '原对话投递正在等待'],
  ['fail', '原对话投递失败'],
  ['uncertain', '原对话投递结果需要核查'],
]);
const deliveryErrors = new Map([
  ['previous_batch_needs_review', '同一产物先前的投递待核查，当前事件正在等待'],
  ['reply_outcome_unknown', '同一产物的回帖回执待核查，当前事件正在等待'],
  ['execution_outcome_unknown', '原对话投递结果需要核查'],
]);

const mostAnnounced = 512;

/** Turns what the running Bridge says into what the desktop knows, shows and does. */
export function createStatusLines(core: ReceiverCore, pauseAfterFailure: PauseAfterFailure) {
  const { deps, state, health } = core;
  const { account, log, signalReception } = deps;
  const isPaused = () => Boolean(account.profile?.paused);
  const timestamp = () => new Date(deps.now()).toISOString();

  /** The log has a time of its own. */
  function logRecord(module: string, message: string, { time: _, ...record }: ReceiverRecord, more = {}) {
    void log(module, message, { ...record, ...more });
  }

  function historyChanged({ handle }: Run) {
    void deps.captureDomains().then(
      () => deps.publishHistoryPreview(handle),
      () => {},
    );
  }

  function announceApproval({ announced }: Run, { runtime = '', batch_id = '', status }: ReceiverRecord) {
    const { name = '', hasHooks } = agentFacts(runtime) ?? {};
    if (!hasHooks || !isHex(batch_id, 64) || announced.has(batch_id)) return;
    announced.add(batch_id);
    if (announced.size > mostAnnounced) announced.delete(announced.values().next().value!);
    deps.notices.permission({ name, runtime, status });
  }

  function pushChanged(run: Run, record: ReceiverRecord) {
    const pushState = pushStates.get(record.status as PushStatus);
    if (!pushState) return;
    const connected = pushState === 'connected';
    const before = state.heard.pushHealth;
    const { error = '', phase = '' } = record;
    const times = pick(record, ['duration_ms', 'connection_ms']);
    state.heard.pushState = pushState;
    state.heard.pushHealth = {
      ...pick(before, ['lastConnectedAt']),
      error,
      phase,
      ...times,
      retryAttempt: connected ? 0 : record.retry_attempt || before.retryAttempt || 0,
      retryStartedAt: connected ? null : (record.retry_started_at ?? before.retryStartedAt ?? null),
      nextRetryAt: connected ? null : (record.next_retry_at ?? null),
      checkedAt: timestamp(),
      ...(connected && { lastConnectedAt: timestamp() }),
    };
    const lost = pushState === 'blocked' || (pushState === 'degraded' && !retryablePushError(error));
    if (!lost || isPaused() || state.stopping) return;
    pauseAfterFailure(run, {
      state: 'error',
      target: 'push',
      error: error || 'push_disconnected',
      phase,
      ...times,
      stage: 'connect',
      lastErrorAt: timestamp(),
    });
  }

  /** Its own calls tell; without push and acknowledgements, an agent that works is proof enough. */
  const confirmsReceiving = ({ module, status, stage }: ReceiverLine) =>
    status === 'healthy' &&
    ((module === 'service' && stage === 'receive') ||
      (module === 'openclaw' && !state.pushEnabled && !state.receivedEnabled));

  function noteLane({ module = '', status, error }: ReceiverLine) {
    if (status === 'healthy') state.heard.laneErrors.delete(module);
    if (error) state.heard.laneErrors.set(module, error);
  }

  /** With several agents, one that is out doesn't stop receiving. */
  function blockingError(): string {
    const native = Object.values(account.profile?.runtimes ?? {}).some(({ enabled }) => enabled);
    const blocks = ([module, error]: [string, string]) =>
      !retryableServiceError(error) && (!native || !isAgentChannel(module) || /^server_http_\d{3}$/.test(error));
    return [...state.heard.laneErrors].find(blocks)?.[1] ?? '';
  }

  function followLane(run: Run, record: ReceiverRecord) {
    const shown = () =>
      JSON.stringify([
        state.heard.busy,
        isReconnecting(state, isPaused()),
        state.runtimeError,
        state.heard.pushState,
        state.heard.pushHealth.retryAttempt,
      ]);
    const before = shown();
    let line: ReceiverRecord & ReceiverLine = record;
    if (record.module === 'push') {
      pushChanged(run, record);
      // An outage of push is shown as its own, never as one of the service.
      const { error, ...rest } = record;
      line = error ? { ...rest, connection_error: error } : rest;
    }
    state.established ||= confirmsReceiving(line);
    const healthChanged = health.observe(line);
    if (isAgentChannel(record.module)) {
      if (record.status === 'executing') state.heard.busy = true;
      else if (/^execution_(finished|enqueued)$/.test(record.status ?? '') || record.exit_code !== undefined) {
        state.heard.busy = false;
      }
    }
    noteLane(line);
    const { service } = health.snapshot();
    state.heard.recovering =
      service.state === 'reconnecting' || (state.pushEnabled && state.heard.pushState === 'degraded');
    // Whoever stops the Bridge has said why; its last lines don't take that back.
    if (!state.stopping) state.runtimeError = blockingError();
    core.startLocalCollection();
    if (shouldPauseReceiverFailure(line)) {
      const lastErrorAt = service.lastErrorAt ?? timestamp();
      pauseAfterFailure(run, { ...service, state: 'error', error: line.error!, lastErrorAt });
    }
    if (healthChanged || shown() !== before) core.changed();
    logRecord(
      line.module || 'bridge',
      receiverDiagnosticMessage(line),
      line,
      line.connection_error && { level: 'warn' },
    );
  }

  return (run: Run, record: ReceiverRecord): void => {
    if (state.run !== run) return;
    const { module, status = '', error = '' } = record;
    if (module === 'signal-push') return signalReception.bridgeEvent(status, record.source);
    if (module === 'push' && /^(connecting|reconnecting|blocked)$/.test(status)) {
      signalReception.bridgeEvent('disconnected');
    }
    if (module === 'browser-review' && /^(rounds|events|intake)_changed$/.test(status)) {
      return deps.reviewsChanged(status as ReviewStatus);
    }
    if (error === 'service_maintenance' && deps.officialService()) {
      deps.maintenance.interrupted();
      return void deps.maintenance.check();
    }
    if (module === 'history' && status === 'changed') return historyChanged(run);
    if (module === 'native-approval') return announceApproval(run, record);
    if (module === 'delivery' && status === 'unconfirmed') return deps.notices.doubt();
    if (module === 'delivery') {
      const text = deliveryTexts.get(status);
      // Its reason stands in "error", but most wait only for their turn.
      if (text) logRecord(module, deliveryErrors.get(error) ?? text, record, status === 'waiting' && { level: 'info' });
      return;
    }
    if (module === 'notifications') return logRecord(module, '消息提醒记录需要检查', record);
    followLane(run, record);
  };
}

export type StatusLines = ReturnType<typeof createStatusLines>;
