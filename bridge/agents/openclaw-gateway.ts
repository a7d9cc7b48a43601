import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { Failure } from '../../app/lib/contracts/failure.js';
import { isLoopback } from '../../app/lib/domain/loopback.js';
import { openClawLimits } from '../../app/lib/host/openclaw/command-line.js';
import {
  incompleteList,
  readGatewaySessions,
  type GatewaySessions,
} from '../../app/lib/host/openclaw/gateway-sessions.js';
import { programToStart } from '../../app/lib/host/present-program.js';
import { environmentFor } from '../../app/lib/host/processes.js';
import { isStrangersPort } from '../../app/lib/host/tcp-table.js';
import type { Target } from '../store/records.js';

/** Asks OpenClaw's command line, and takes no answer but well-formed JSON. */
export type AskOpenClaw = (args: string[]) => Promise<any>;

const run = promisify(execFile);

/** Several conversations may ask the same at a time, and each command takes its time to start. */
export function createAskOpenClaw(binary: string, env: NodeJS.ProcessEnv): AskOpenClaw {
  const asked = new Map<string, Promise<any>>();

  async function answerTo(args: string[]): Promise<any> {
    try {
      // A thousand conversations take some megabytes.
      const limits = { timeout: openClawLimits.usual, killSignal: 'SIGKILL', maxBuffer: 32 * 2 ** 20 } as const;
      const program = await programToStart(binary, env);
      const { stdout } = await run(program, args, { env: environmentFor(program, env), ...limits });
      return JSON.parse(stdout) as unknown;
    } catch (error) {
      throw new Failure('original_session_unavailable', { cause: error });
    }
  }

  return (args) => {
    const question = args.join(' ');
    const answer = asked.get(question) ?? answerTo(args).finally(() => asked.delete(question));
    asked.set(question, answer);
    return answer;
  };
}

/** Fails unless exactly one conversation has this id, and it is that agent's. */
export async function checkConversation(ask: AskOpenClaw, { session_id, agent_id }: Target): Promise<void> {
  // Beside each other: every command takes its time to start.
  const listed = readGatewaySessions(ask);
  listed.catch(() => {});
  if (!(await isOwn(await ask(['gateway', 'status', '--json'])))) throw new Failure('openclaw_local_gateway_required');
  const matchesIn = ({ sessions }: GatewaySessions) => sessions.filter((row) => row?.sessionId === session_id);
  let found = await listed;
  // The list comes first, since many may share it. Of thousands of conversations it lacks some.
  if (!found.complete && matchesIn(found).length === 0) found = await readGatewaySessions(ask, session_id);
  const matches = matchesIn(found);
  if (matches.length === 0) throw found.complete ? new Failure('original_session_not_found') : incompleteList();
  if (matches.length > 1) throw new Failure('original_session_ambiguous');
  const { key } = matches[0]!;
  if (typeof key !== 'string' || !key.startsWith(`agent:${agent_id}:`)) {
    throw new Failure('openclaw_session_owner_mismatch');
  }
}

/** Neither elsewhere nor another user's: when a gateway has ended, everybody on this computer may take its port. */
async function isOwn(status: any): Promise<boolean> {
  const { gateway, config, rpc } = status ?? {};
  const addresses = [gateway?.probeUrl, rpc?.url].filter((address) => address !== undefined && address !== null);
  const isHere = (address: string) => URL.canParse(address) && isLoopback(new URL(address).hostname);
  if (config?.cli?.parsed?.gateway?.mode === 'remote' || rpc?.ok !== true || !addresses.every(isHere)) return false;
  const ports = new Set([gateway?.port, ...addresses.map((address) => new URL(address).port)].map(Number));
  return !(await Promise.all([...ports].map(isStrangersPort))).includes(true);
}
