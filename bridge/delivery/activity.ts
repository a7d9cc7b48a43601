import { agentFacts } from '../../app/lib/domain/runtimes/agents.js';
import type { Agents } from '../agents/agents.js';
import type { Details, Order, Outcome } from '../agents/agent.js';
import type { Say } from '../desktop/status-lines.js';
import type { Target } from '../store/records.js';

/** One run in the hands of this process. */
export interface Activity {
  /** The agent's name in status lines. */
  module: string;
  /** The agent has it, or may have it. */
  handedOver: boolean;
  waitsForUser: boolean;
  /** Nothing may be handed over any more. */
  calledOff: boolean;
}

interface Follower {
  activity: Activity;
  /** What the lines are about. */
  task?: string;
  /** The agent surely has it; then, it waits for something, or goes on. */
  observe(reason?: string): void;
}

export const moduleOf = ({ work_context }: Target) => work_context?.runtime ?? 'openclaw';

/** Whether the desktop tells the user when this agent asks for a permission. */
export const announcesPermissions = (target: Target): boolean => agentFacts(moduleOf(target))?.hasHooks === true;

/** Hands work over, or finds what was handed over, and tells the desktop how it goes on. */
export function createFollower({ agents, say }: { agents: Pick<Agents, 'of'>; say: Say }) {
  /** Runs of OpenClaw. */
  let working = 0;
  /** The desktop takes the latest word on any run for the word on all agents. */
  const remind = () => working > 0 && say({ module: 'openclaw', status: 'executing' });

  return async function follow(order: Order, { activity, task, observe }: Follower): Promise<Outcome> {
    const { module } = activity;
    const about = { module, task_id: task };
    const tellPermission = (status: 'waiting' | 'review') => {
      const line = { module: 'native-approval', runtime: module, status, batch_id: order.batch };
      if (announcesPermissions(order.target)) say(line);
    };

    const started = performance.now();
    let begun = false;
    let details: Details | undefined;
    try {
      const outcome = await agents.of(order.target).run(order, {
        begun() {
          if (begun) return;
          observe();
          begun = true;
          say({ ...about, status: 'executing' });
          if (module === 'openclaw') return void working++;
          say({ ...about, status: 'execution_enqueued' });
          remind();
        },
        waits(reason) {
          const waitsForUser = reason === 'runtime_waiting_user';
          if (waitsForUser && !activity.waitsForUser) tellPermission('waiting');
          activity.waitsForUser = waitsForUser;
          observe(reason);
        },
      });
      if (outcome.kind === 'unheard') return outcome;

      // Of one that an earlier process began nobody knows it: the clock may have been set since.
      const isWhole = order.message !== undefined;
      const duration = isWhole && { duration_ms: Math.round(performance.now() - started) };
      details = { ...outcome.details, ...duration };
      if (details.permission_tools) tellPermission('review');
      return { ...outcome, details };
    } finally {
      if (begun && module === 'openclaw') working--;
      if (begun || details) {
        say({ ...about, status: 'execution_finished', exit_code: 0, ...details });
        remind();
      }
    }
  };
}

export type Follow = ReturnType<typeof createFollower>;
