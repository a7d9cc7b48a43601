import { Failure } from '../../app/lib/contracts/failure.js';
import { hasReceipts } from '../../app/lib/domain/artifacts/reply-rules.js';
import { timeLimit, type Order, type Outcome } from '../agents/agent.js';
import type { Agents } from '../agents/agents.js';
import type { ChannelHealth } from '../agents/channel-health.js';
import type { Assignment } from '../configuration.js';
import type { Say } from '../desktop/status-lines.js';
import type { Ledger } from '../store/ledger.js';
import type { Batch, Target } from '../store/records.js';
import { moduleOf, type Activity, type Follow } from './activity.js';
import { bindingOf } from './bindings.js';
import { deletedBy, feedbackOf, type Payload } from './feedback.js';
import { composeMessage } from './message.js';
import { ownReplies, readReceipt, writeManifest } from './replies.js';

interface Dependencies {
  assignment: Pick<Assignment, 'configuration' | 'statePath'>;
  ledger: Ledger;
  agents: Agents;
  health: Pick<ChannelHealth, 'watch'>;
  follow: Follow;
  say: Say;
  wait(milliseconds: number): Promise<void>;
}

/** So long the desktop may take to close a receipt after the agent has ended. */
const receiptPatience = 10_000;

export type Delivery = ReturnType<typeof createDelivery>;

/** Takes one batch to its conversation and writes down what became of it. */
export function createDelivery({ assignment, ledger, agents, health, follow, say, wait }: Dependencies) {
  const { statePath } = assignment;

  /** What of its feedback is for the agent. That holds until the next wait: people may delete more meanwhile. */
  function sift({ artifact }: Batch, own: ReadonlySet<string>) {
    const deleted = new Set(ledger.deletionsAt(artifact).flatMap(deletedBy));
    const left = (payload: Payload) => feedbackOf(payload).filter(({ key }) => !own.has(key) && !deleted.has(key));
    const skipReason = (payload: Payload) => {
      if (left(payload).length > 0) return undefined;
      return feedbackOf(payload).every(({ key }) => own.has(key)) ? 'confirmed_self_reply' : 'record_only';
    };
    return { left, skipReason };
  }

  /** Everything up to the agent, in this order. A failure's code says why the batch waits, or can't be delivered. */
  async function begin(batch: Batch, activity: Activity): Promise<void> {
    // The artifact's last run is over and its receipt closed: what that names is the agent's own writing.
    const own = ownReplies(statePath, ledger.batchesOf(batch.artifact));
    const early = sift(batch, own);
    // Then nobody has to be asked.
    if (batch.target && ledger.tasksOf(batch.id).every(({ payload }) => early.skipReason(payload))) {
      return void ledger.begin(batch.id, batch.target, early.skipReason);
    }

    const binding = bindingOf(assignment, batch);
    const { session_id, agent_id, work_context } = binding;
    const target: Target = { session_id, agent_id, ...(work_context && { work_context }) };
    activity.module = moduleOf(target);
    await health.watch(activity.module, batch.id, agents.receiving(target).check(target));
    const [first = {}] = ledger.tasksOf(batch.id).flatMap(({ payload }) => feedbackOf(payload));
    await writeManifest(statePath, batch, binding, first);
    if (activity.calledOff) return;

    activity.handedOver = true;
    const known = new Set(ledger.heardBefore(batch).flatMap((payload) => feedbackOf(payload).map(({ key }) => key)));
    const { left, skipReason } = sift(batch, own);
    if (!ledger.begin(batch.id, target, skipReason)) return;
    const feedback = ledger
      .unsettled(batch.id)
      .flatMap(({ payload }) => left(payload))
      .map((entry) => (known.has(entry.key) ? { ...entry, edited: true as const } : entry));
    const message = composeMessage(binding.object, batch.id, feedback);
    await see(batch, activity, { batch: batch.id, target, message });
  }

  /** An earlier process was handing the batch over, or had done so. */
  async function resume(batch: Batch, activity: Activity): Promise<void> {
    const { id, target, state } = batch;
    activity.handedOver = true;
    await see(batch, activity, { batch: id, target: target!, heard: state === 'running' });
  }

  async function see({ id }: Batch, activity: Activity, order: Order): Promise<void> {
    const task = ledger.tasksOf(id)[0]?.id;
    const outcome = await follow(order, { activity, task, observe: (reason) => ledger.observe(id, reason) });
    if (outcome.kind === 'unheard') {
      ledger.putBack(id);
      throw new Failure(outcome.error);
    }
    const error = await openQuestion(id, outcome);
    ledger.close(id, { action: error ? 'uncertain' : 'ack', error, ...outcome.details });
    if (error) say({ module: 'delivery', status: 'uncertain', task_id: task, error });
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
