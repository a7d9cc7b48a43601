import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { Failure } from '../../app/lib/contracts/failure.js';
import type { DriverAnswer, DriverCommand, DriverInput } from '../../app/lib/contracts/runtimes/runtime-driver.js';
import { timeLimit, type Agent, type Order, type Outcome, type Progress } from './agent.js';

interface Dependencies {
  node: string;
  helper: string;
  environment: NodeJS.ProcessEnv;
  /** By instance id. */
  manifests: Readonly<Record<string, string>>;
  timeoutSeconds: number;
  wait(milliseconds: number): Promise<void>;
}

/** Milliseconds for each command. */
const limits: Record<DriverCommand, number> = { check: 20_000, send: 60_000, observe: 35_000 };
const longestAnswer = 64 * 1024;
const unavailable = 'original_session_unavailable';

/** The runtimes that a driver speaks to, in one short process a step. Their runs belong to nobody here. */
export function createNativeAgent({ node, helper, environment, manifests, timeoutSeconds, wait }: Dependencies): Agent {
  async function ask(
    command: DriverCommand,
    { batch = '', target, message = '' }: Partial<Pick<Order, 'batch' | 'target' | 'message'>>,
    known?: string,
  ): Promise<DriverAnswer> {
    const context = target?.work_context;
    const manifest = manifests[context?.instanceId ?? ''];
    if (!context || !manifest) throw new Failure('agent_access_paused');
    const input: DriverInput = { context, reference: batch, message, known };
    return call([helper, command, manifest], JSON.stringify(input), limits[command]);
  }

  async function call(args: string[], input: string, timeout: number): Promise<DriverAnswer> {
    const child = spawn(node, args, {
      env: environment,
      stdio: ['pipe', 'pipe', 'ignore'],
      timeout,
      killSignal: 'SIGKILL',
    });
    const ended = once(child, 'exit') as Promise<[number | null]>;
    // Without a free descriptor there are no streams either.
    if (child.pid === undefined)
      throw new Failure(unavailable, { cause: await ended.catch((error: unknown) => error) });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (output.length > longestAnswer) child.kill('SIGKILL');
    });
    child.stdin.on('error', () => {}).end(input);
    try {
      const [code] = await ended;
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

  /** What became of it, however often the driver has to be asked. */
  async function observe(order: Order, isLate: () => boolean, known?: string): Promise<DriverAnswer> {
    for (let pause = 1000; ; pause = Math.min(60_000, pause * 2)) {
      try {
        return await ask('observe', order, known);
      } catch {
        if (isLate()) return { status: 'error', error: 'execution_outcome_unknown' };
        await wait(pause);
      }
    }
  }

  async function run(order: Order, { begun, waits }: Progress): Promise<Outcome> {
    const isLate = timeLimit(timeoutSeconds * 1000);
    const isNew = order.message !== undefined;
    // Whoever fails to send may have sent; only a trace of it tells.
    let answer = isNew ? await ask('send', order).catch(() => null) : null;
    let accepted = isNew ? answer !== null : order.heard;
    answer ??= await observe(order, isLate);
    while (answer.status === 'pending' && !isLate()) {
      accepted = true;
      begun();
      waits(answer.error ?? '');
      // A driver that answers at once mustn't keep the computer busy.
      await wait(500);
      answer = await observe(order, isLate, answer.error);
    }
    const { status, error = 'execution_outcome_unknown', failure_cause, permission_tools } = answer;
    if (status === 'ok') return { kind: 'done' };
    // Sent again under the same reference, it can't run twice.
    if (status === 'unknown' && !accepted) return { kind: 'unheard', error: unavailable };
    return { kind: 'unclear', error, details: { failure_cause, permission_tools } };
  }

  async function check(target: Order['target']): Promise<void> {
    const { status, error } = await ask('check', { target });
    if (status !== 'ready') throw new Failure(error ?? unavailable);
  }

  return { check, run };
}
