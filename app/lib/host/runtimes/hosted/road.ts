import { join } from 'node:path';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import type {
  ExecutionRecord,
  RuntimeConnectionConfig,
  SessionRecord,
} from '../../../contracts/runtimes/installation.js';
import { findOwnSocket } from '../../own-socket.js';
import type { RoadNeeds } from '../agent.js';
import { findConversation } from '../driver/conversation.js';
import { quietStart } from '../driver/executions.js';
import type { Road } from '../driver/road.js';
import { localRequest } from '../protocol/connection.js';
import { changeExecution } from '../protocol/executions.js';
import { readPrivate } from '../protocol/private-files.js';
import type { HostAction, HostAnswer } from './transport.js';

/** The status asks for all conversations at once, so a runtime that hangs mustn't hold it up. */
const checkLimit = 1000;
const limit = 10_000;

/** Our plugin in the runtime's own process takes the messages, and knows what became of them. */
export function createHostedRoad({ now, wait }: Pick<RoadNeeds, 'now' | 'wait'>): Road {
  async function ask(
    manifest: Manifest,
    { context, hostKey }: SessionRecord,
    action: HostAction,
    fields: object = {},
  ): Promise<HostAnswer> {
    const endpoint = join(manifest.root!, hostKey ? `host-${hostKey}.json` : 'host.json');
    const named = await readPrivate<{ socket: string }>(endpoint).catch(isClosed);
    const socket = findOwnSocket(named.socket) ?? isClosed();
    const config = { ...manifest, version: 1, socket } as RuntimeConnectionConfig;
    return localRequest(config, `/${action}`, { context, ...fields }, action === 'check' ? checkLimit : limit).catch(
      isClosed,
    );
  }

  async function observe(manifest: Manifest, { context, reference }: ExecutionRecord): Promise<HostAnswer> {
    const conversation = await findConversation(manifest, context);
    const look = () => ask(manifest, conversation, 'observe', { reference });
    const first = await look();
    if (first.status !== 'unknown') return first;
    // Between its queue and its turn a message is nowhere for a moment.
    await wait(1000);
    return look();
  }

  async function follow(manifest: Manifest, record: ExecutionRecord): Promise<ExecutionRecord> {
    if (record.phase !== 'queued') await wait(1000);
    // A runtime that was closed goes on, or has the outcome, when it is there again.
    const answer = await observe(manifest, record).catch(() => undefined);
    const change = answer && progress(answer, Math.abs(now() - record.started));
    if (!change || change.phase === record.phase) return record;
    return (await changeExecution(manifest.root!, record.reference, change)) ?? record;
  }

  function progress({ status, error }: HostAnswer, age: number): Partial<ExecutionRecord> | undefined {
    if (status === 'pending') return { phase: 'running', queue_accepted: true };
    if (status === 'ok') return { phase: 'done', finished: now() };
    if (status === 'error') return { phase: 'failed', error, finished: now() };
    return age < quietStart ? undefined : { phase: 'failed', error: 'execution_outcome_unknown', finished: now() };
  }

  return {
    async check(manifest, conversation) {
      await ask(manifest, conversation, 'check');
    },
    /** It knows a message that it already has, so that any failure may be followed by another try. */
    async start({ manifest, conversation, reference, message }) {
      await ask(manifest, conversation, 'send', { reference, message });
    },
    follow,
  };
}

/** Nobody answers: the runtime, or the window with that project, isn't there. */
function isClosed(cause?: unknown): never {
  const answered = cause instanceof Failure && codeOf(cause) !== 'runtime_request_timeout';
  throw answered ? cause : new Failure('original_session_unavailable', { cause });
}
