import type { Manifest } from '../../../contracts/profile.js';
import type { ExecutionRecord } from '../../../contracts/runtimes/installation.js';
import type { Road } from '../driver/road.js';
import { changeExecution, markedMessage } from '../protocol/executions.js';
import { createAgentCommands } from '../runtime-host.js';
import { isLoaded, readThread, type CodexTurn } from './control.js';
import { ensureCodexControlSocket } from './daemon.js';
import { queueMessage, reachThread, withControlOf } from './messages.js';

interface Dependencies {
  environment(): NodeJS.ProcessEnv;
  wait(milliseconds: number): Promise<void>;
}

/** Codex's app server takes messages for the conversations of its home, those of terminals included. */
export function createCodexRoad({ environment, wait }: Dependencies): Road {
  const run = createAgentCommands(environment, 'CODEX_HOME');

  async function follow(manifest: Manifest, record: ExecutionRecord): Promise<ExecutionRecord> {
    const { reference, context, turn_id, phase } = record;
    if (!turn_id) return record;
    if (phase !== 'queued') await wait(1000);
    // An app server that is away for a moment has lost nothing yet.
    const read = withControlOf(manifest, (control) => readThread(control, context.conversationRef, true));
    const thread = await read.catch(() => undefined);
    if (!thread) return record;
    const turn = thread.turns?.find(({ id }) => id === turn_id);
    // One that it doesn't have open any more is at work on nothing.
    const end = outcomes[turn?.status ?? 'inProgress'] ?? (isLoaded(thread) ? undefined : lost);
    if (!end) return record;
    return (await changeExecution(manifest.root!, reference, { ...end, finished: Date.now() })) ?? record;
  }

  return {
    async check(manifest, { context }) {
      await ensureCodexControlSocket(manifest, context.host, run);
      await withControlOf(manifest, (control) => reachThread(control, context.host, context.conversationRef));
    },
    async start({ manifest, conversation, reference, message }) {
      const { host, conversationRef } = conversation.context;
      const { turn, resumed } = await queueMessage(manifest, host, conversationRef, markedMessage(reference, message));
      await changeExecution(manifest.root!, reference, { queue_accepted: Boolean(turn), resumed, turn_id: turn });
    },
    follow,
  };
}

const lost: Partial<ExecutionRecord> = { phase: 'failed', error: 'execution_outcome_unknown' };

const outcomes: Record<CodexTurn['status'], Partial<ExecutionRecord> | undefined> = {
  inProgress: undefined,
  completed: { phase: 'done' },
  interrupted: { phase: 'failed', error: 'runtime_execution_failed' },
  failed: { phase: 'failed', error: 'runtime_execution_failed' },
};
