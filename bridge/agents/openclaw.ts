import type { Now } from '../../app/lib/contracts/time.js';
import { parseJSON } from '../../app/lib/domain/json.js';
import { forgetRun, hasEnded, lookAtRun, neverRan, startRun } from '../../app/lib/host/background-run.js';
import { timeLimit, type Agent, type Order, type Outcome, type Progress } from './agent.js';
import { checkConversation, type AskOpenClaw } from './openclaw-gateway.js';

interface Dependencies {
  binary: string;
  environment: NodeJS.ProcessEnv;
  ask: AskOpenClaw;
  /** The folder of a batch's run. */
  folderOf(batch: string): string;
  timeoutSeconds: number;
  now: Now;
  wait(milliseconds: number): Promise<void>;
}

/** So long a started process may take to show itself. */
const patience = 5000;

/** Each run is a process of its own that outlives this one: the next Bridge finds its outcome. */
export function createOpenClaw({ binary, environment, ask, folderOf, timeoutSeconds, now, wait }: Dependencies): Agent {
  function callOf({ batch, target, message = '' }: Order): string[] {
    const params = {
      sessionId: target.session_id,
      message,
      timeout: timeoutSeconds,
      idempotencyKey: batch,
      deliver: false,
    };
    const limit = String((timeoutSeconds + 10) * 1000);
    const call = ['gateway', 'call', 'agent', '--params', JSON.stringify(params)];
    return [binary, ...call, '--expect-final', '--json', '--timeout', limit];
  }

  async function run(order: Order, { begun }: Progress): Promise<Outcome> {
    const { batch, since } = order;
    const folder = folderOf(batch);
    const started = since ?? now();
    // One that was given up for lost may have come to life since.
    if (since === undefined && !lookAtRun(folder)) {
      await startRun(folder, { command: callOf(order), env: environment }, wait);
    }
    while (!lookAtRun(folder)) {
      if (now() - started > patience) return { kind: 'unheard', error: 'original_session_unavailable' };
      await wait(50);
    }
    begun();

    const isLate = timeLimit((timeoutSeconds + 20) * 1000 - (now() - started));
    for (;;) {
      const seen = lookAtRun(folder);
      if (seen?.code) {
        const result = outcome(batch, seen.code, seen.output);
        // The next attempt begins anew.
        if (result.kind === 'unheard') await forgetRun(folder);
        return result;
      }
      if (!seen?.alive || isLate()) return { kind: 'unclear', error: 'execution_outcome_unknown' };
      for (let looks = 0; looks < 20 && !hasEnded(folder); looks++) await wait(250);
    }
  }

  return { check: (target) => checkConversation(ask, target), run };
}

function outcome(batch: string, code: string, output: string): Outcome {
  if (neverRan(code)) return { kind: 'unheard', error: 'original_session_unavailable' };
  const { runId, status } = parseJSON(output) ?? {};
  const details = { exit_code: Number(code) };
  const done = code === '0' && runId === batch && status === 'ok';
  return done ? { kind: 'done', details } : { kind: 'unclear', error: 'execution_outcome_unknown', details };
}
