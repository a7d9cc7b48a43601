import { Failure } from '../../app/lib/contracts/failure.js';
import { createSteadyClock } from '../../app/lib/contracts/time.js';
import { hasReceipts } from '../../app/lib/domain/artifacts/reply-rules.js';
import { timeLimit, type Order, type Outcome, type Progress } from '../agents/agent.js';
import type { Agents } from '../agents/agents.js';
import { createChannelHealth } from '../agents/channel-health.js';
import type { Assignment } from '../configuration.js';
import type { Say } from '../desktop/status-lines.js';
import type { Ledger } from '../store/ledger.js';
import type { Batch, Target } from '../store/records.js';
import { bindingOf } from './bindings.js';
import { feedbackOf, type Payload } from './feedback.js';
import { composeMessage } from './message.js';
import { ownReplies, readReceipt, writeManifest } from './replies.js';

interface Dependencies {
  assignment: Pick<Assignment, 'configuration' | 'statePath'>;
  ledger: Ledger;
  agents: Agents;
  say: Say;
  wait(milliseconds: number): Promise<void>;
}

/** A batch in the hands of this process. */
export interface Activity {
  batch: Batch;
  /** The agent's name in status lines. */
  module: string;
  /** The agent has it, or may have it. */
  handedOver: boolean;
  waitsForUser: boolean;
  /** Nothing may be handed over any more. */
  calledOff: boolean;
}

/** So long the desktop may take to close a receipt after the agent has ended. */
const receiptPatience = 10_000;
const askForPermission = new Set(['codex', 'claude-code']);

export type Delivery = ReturnType<typeof createDelivery>;

/** Takes one batch to its conversation and writes down what became of it. */
export function createDelivery({ assignment, ledger, agents, say, wait }: Dependencies) {
  const { statePath } = assignment;
  const watch = createChannelHealth({ say, now: createSteadyClock() });

  /** Everything up to the agent, in this order. A failure's code says why the batch waits, or can't be delivered. */
  async function begin(activity: Activity): Promise<void> {
    const { batch } = activity;
    // The artifact's last run is over and its receipt closed: what that names is the agent's own writing.
    const own = ownReplies(statePath, ledger.batchesOf(batch.artifact));
    const foreign = (payload: Payload) => feedbackOf(payload).filter(({ key }) => !own.has(key));
    const isOwn = (payload: Payload) => foreign(payload).length === 0;
    // Then nobody has to be asked.
    if (batch.target && ledger.tasksOf(batch.id).every(({ payload }) => isOwn(payload))) {
      return void ledger.begin(batch.id, batch.target, isOwn);
    }

    const binding = bindingOf(assignment, batch);
    const { session_id, agent_id, work_context } = binding;
    const target: Target = { session_id, agent_id, ...(work_context && { work_context }) };
    activity.module = moduleOf(target);
    await watch(activity.module, agents.receiving(target).check(target));
    const [first = {}] = ledger.tasksOf(batch.id).flatMap(({ payload }) => feedbackOf(payload));
    await writeManifest(statePath, batch, binding, first);
    if (activity.calledOff) return;

    activity.handedOver = true;
    if (!ledger.begin(batch.id, target, isOwn)) return;
    const feedback = ledger.unsettled(batch.id).flatMap(({ payload }) => foreign(payload));
    const message = composeMessage(binding.object, batch.id, feedback);
    await follow(activity, { batch: batch.id, target, message });
  }

  /** An earlier process was handing the batch over, or had done so. */
  async function resume(activity: Activity): Promise<void> {
    const { id, target, state } = activity.batch;
    activity.handedOver = true;
    await follow(activity, { batch: id, target: target!, heard: state === 'running' });
  }

  async function follow(activity: Activity, order: Order): Promise<void> {
    const { batch } = activity;
    const started = performance.now();
    const outcome = await agents.of(order.target).run(order, progressOf(activity));
    if (outcome.kind === 'unheard') {
      ledger.putBack(batch.id);
      throw new Failure(outcome.error);
    }

    // Of one that an earlier process began nobody knows it: the clock may have been set since.
    const isWhole = order.message !== undefined;
    const duration = isWhole && { duration_ms: Math.round(performance.now() - started) };
    const details = { ...outcome.details, ...duration };
    say({ ...about(activity), status: 'execution_finished', exit_code: 0, ...details });
    if (outcome.details?.permission_tools) tellPermission(activity, 'review');
    const error = await openQuestion(batch.id, outcome);
    ledger.close(batch.id, { action: error ? 'uncertain' : 'ack', error, ...details });
    if (error) say({ ...about(activity), module: 'delivery', status: 'uncertain', error });
  }

  const about = ({ batch, module }: Activity) => ({ module, task_id: ledger.tasksOf(batch.id)[0]?.id });

  const tellPermission = ({ batch, module }: Activity, status: 'waiting' | 'review') => {
    if (askForPermission.has(module)) say({ module: 'native-approval', runtime: module, status, batch_id: batch.id });
  };

  function progressOf(activity: Activity): Progress {
    let begun = false;
    return {
      begun() {
        if (begun) return;
        begun = true;
        ledger.observe(activity.batch.id);
        say({ ...about(activity), status: 'executing' });
        if (activity.module !== 'openclaw') say({ ...about(activity), status: 'execution_enqueued' });
      },
      waits(reason) {
        const waitsForUser = reason === 'runtime_waiting_user';
        if (waitsForUser && !activity.waitsForUser) tellPermission(activity, 'waiting');
        activity.waitsForUser = waitsForUser;
        ledger.observe(activity.batch.id, reason);
      },
    };
  }

  /** What nobody can say of an ended run; nothing, when the agent has closed its receipt. */
  async function openQuestion(batch: string, outcome: Outcome): Promise<string> {
    const [task] = ledger.tasksOf(batch);
    if (!hasReceipts(task?.payload.object ?? {})) return outcome.kind === 'done' ? '' : outcome.error;
    const isLate = timeLimit(receiptPatience);
    while (!readReceipt(statePath, batch)?.complete) {
      if (outcome.kind !== 'done') return outcome.error;
      if (isLate()) return 'reply_outcome_unknown';
      await wait(250);
    }
    return '';
  }

  return { begin, resume };
}

export const moduleOf = ({ work_context }: Target) => work_context?.runtime ?? 'openclaw';
