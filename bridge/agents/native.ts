import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { DriverAnswer, DriverCommand, DriverInput } from '../../app/lib/contracts/runtime-driver.js';
import { Failure } from '../../app/lib/contracts/failure.js';
import type { Now } from '../../app/lib/contracts/time.js';
import type { Agent, Details, Order, Outcome, Progress } from './agent.js';

interface Needs {
  node: string;
  helper: string;
  environment: NodeJS.ProcessEnv;
  /** By instance id. */
  manifests: Readonly<Record<string, string>>;
  timeoutSeconds: number;
  now: Now;
  wait(milliseconds: number): Promise<void>;
}

/** Milliseconds for each command. */
const limits: Record<DriverCommand, number> = { check: 20_000, send: 60_000, observe: 35_000 };
const longestAnswer = 64 * 1024;
const unavailable = 'original_session_unavailable';

/** The runtimes that a driver speaks to, in one short process a step. Their runs belong to nobody here. */
export function createNativeAgent({ node, helper, environment, manifests, timeoutSeconds, now, wait }: Needs): Agent {
  async function ask(
    command: DriverCommand,
    { batch = '', target, message = '' }: Partial<Order>,
  ): Promise<DriverAnswer> {
    const context = target?.work_context;
    const manifest = manifests[context?.instanceId ?? ''];
    if (!context || !manifest) throw new Failure('agent_access_paused');
    const input: DriverInput = { context, reference: batch, message };
    return call([helper, command, manifest], JSON.stringify(input), limits[command]);
  }

  async function call(args: string[], input: string, timeout: number): Promise<DriverAnswer> {
    const child = spawn(node, args, {
      env: environment,
      stdio: ['pipe', 'pipe', 'ignore'],
      timeout,
      killSignal: 'SIGKILL',
    });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.length > longestAnswer) child.kill('SIGKILL');
    });
    child.stdin.on('error', () => {}).end(input);
    try {
      const [code] = (await once(child, 'exit')) as [number | null];
      // The rest of its output follows, unless a process that it started holds on to it.
      if (!child.stdout.readableEnded) await Promise.race([once(child.stdout, 'end'), wait(1000)]);
      if (code === 0) return JSON.parse(output) as DriverAnswer;
    } catch (error) {
      throw new Failure(unavailable, { cause: error });
    } finally {
      child.stdout.destroy();
    }
    throw new Failure(unavailable);
  }

  /** What the driver says, however often it has to be asked. */
  async function patiently(command: 'send' | 'observe', order: Order, until: number): Promise<DriverAnswer> {
    for (let pause = 1000; ; pause = Math.min(60_000, pause * 2)) {
      try {
        return await ask(command, order);
      } catch {
        if (now() > until) return { status: 'unknown' };
        await wait(pause);
      }
    }
  }

  async function run(order: Order, { begun, waits }: Progress): Promise<Outcome> {
    const latest = (order.since ?? now()) + timeoutSeconds * 1000;
    // Sending twice under one reference has the effect of once.
    let sent = order.since === undefined;
    let answer = await patiently(sent ? 'send' : 'observe', order, latest);
    for (;;) {
      const { status, error = '' } = answer;
      if (status === 'ok') return { kind: 'done', details: detailsOf(answer) };
      if (status === 'error')
        return { kind: 'unclear', error: error || 'execution_outcome_unknown', details: detailsOf(answer) };
      if (status === 'pending') {
        begun();
        waits(error);
      } else if (sent) return { kind: 'unclear', error: 'execution_outcome_unknown' };
      if (now() > latest) return { kind: 'unclear', error: 'execution_outcome_unknown' };
      const again = status === 'unknown';
      if (again) sent = true;
      // A driver that answers at once mustn't keep the computer busy.
      else await wait(500);
      answer = await patiently(again ? 'send' : 'observe', order, latest);
    }
  }

  async function check(target: Order['target']): Promise<void> {
    const { status, error } = await ask('check', { target });
    if (status !== 'ready') throw new Failure(error ?? unavailable);
  }

  return { check, run };
}

const detailsOf = ({ failure_cause, permission_tools }: DriverAnswer): Details => ({ failure_cause, permission_tools });
