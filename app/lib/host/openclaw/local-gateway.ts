import { Failure } from '../../contracts/failure.js';
import { isLoopback } from '../../domain/loopback.js';
import { runCommand, type RunCommand } from '../commands.js';
import { runOpenClaw, type OpenClawCommandLine } from './command-line.js';
import {
  incompleteList,
  readGatewaySessions,
  turnCommand,
  turnLimit,
  type GatewaySession,
} from './gateway-sessions.js';
import { commandOf, listensLocally } from './listening-process.js';

interface GatewayStatus {
  gateway?: { port?: unknown; probeUrl?: unknown };
  config?: { cli?: { parsed?: { gateway?: { mode?: unknown } } } };
  rpc?: { ok?: unknown; url?: unknown };
  service?: { runtime?: { pid?: unknown } };
  port?: { port?: unknown; listeners?: unknown };
}

interface GatewayConversation {
  id: string;
  label: string;
}

type GatewayTestResult = { status: 'ok' } | { status: 'unknown'; error: 'execution_outcome_unknown' };

async function readJSON(openClaw: OpenClawCommandLine, args: string[], timeout?: number): Promise<any> {
  return JSON.parse((await runOpenClaw(openClaw, args, { timeout, maxOutput: 4 * 1024 * 1024 })).stdout);
}

const isProcess = (value: unknown): value is number => Number.isInteger(value) && (value as number) > 1;

/** Without a registered service, the one process that listens on the gateway's port. */
function gatewayProcess({ service, port: used }: GatewayStatus, port: number): number | undefined {
  const registered = service?.runtime?.pid;
  if (isProcess(registered)) return registered;
  if (used?.port !== port || !Array.isArray(used.listeners)) return undefined;
  const found = new Set(used.listeners.map((listener: { pid?: unknown } | null) => listener?.pid).filter(isProcess));
  return found.size === 1 ? [...found][0] : undefined;
}

function isHere(address: unknown, port: number): boolean {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const url = new URL(address);
  const usualPort = { 'ws:': 80, 'wss:': 443 }[url.protocol];
  return usualPort !== undefined && isLoopback(url.hostname) && Number(url.port || usualPort) === port;
}

/** A gateway that can't be asked is none that we can use. */
async function reached<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (cause) {
    throw cause instanceof Failure ? cause : new Failure('openclaw_local_gateway_required', { cause });
  }
}

/** Proves that this OpenClaw talks to a gateway on this computer, and that it is one. */
export async function inspectLocalGateway(openClaw: OpenClawCommandLine): Promise<void> {
  const refuse = () => new Failure('openclaw_local_gateway_required');
  const status = (await readJSON(openClaw, ['gateway', 'status', '--json'])) as GatewayStatus | null;
  const port = status?.gateway?.port;
  if (!status || !Number.isInteger(port) || Number(port) < 1 || Number(port) > 65_535) throw refuse();
  if (status.config?.cli?.parsed?.gateway?.mode === 'remote' || status.rpc?.ok !== true) throw refuse();
  const addresses = [status.gateway?.probeUrl ?? `ws://127.0.0.1:${Number(port)}`, status.rpc.url ?? undefined];
  if (!addresses.every((address) => address === undefined || isHere(address, Number(port)))) throw refuse();

  const pid = gatewayProcess(status, Number(port));
  if (!pid) throw refuse();
  const system = { run: openClaw.exec, env: openClaw.env };
  if (!(await listensLocally(system, pid, Number(port)))) throw refuse();
  if (!/(?:^|[\s/])openclaw(?:[\s/.]|-gateway)/i.test(await commandOf(system, pid))) throw refuse();
}

interface Dependencies {
  /** The selected OpenClaw executable. */
  binary(): string;
  environment(): NodeJS.ProcessEnv;
  run?: RunCommand;
}

const unknownOutcome = { status: 'unknown', error: 'execution_outcome_unknown' } as const;

/** The conversations that live in OpenClaw's gateway. */
export function createLocalGatewayConnections({ binary, environment, run = runCommand }: Dependencies) {
  const commandLine = (agent: string): OpenClawCommandLine => ({ agent, exec: run, env: environment() });

  async function list(openClaw: OpenClawCommandLine): Promise<GatewayConversation[]> {
    await inspectLocalGateway(openClaw);
    const { sessions, complete } = await readGatewaySessions((args) => readJSON(openClaw, args));
    if (!complete) throw incompleteList();
    const seen = new Map<unknown, number>();
    for (const session of sessions) seen.set(session?.sessionId, (seen.get(session?.sessionId) ?? 0) + 1);
    return sessions
      .filter(isConversation)
      .filter(({ sessionId }) => seen.get(sessionId) === 1)
      .map(({ sessionId, key }) => ({ id: sessionId, label: `${key} · ${sessionId}` }));
  }

  return {
    inspect: (file: string) => reached(inspectLocalGateway(commandLine(file))),
    conversations: () => reached(list(commandLine(binary()))),

    /** Only a finished run that names this very test counts as delivered. */
    async testMessage(target: { id: string }, testId: string, message: string): Promise<GatewayTestResult> {
      const openClaw = commandLine(binary());
      const conversations = await reached(list(openClaw));
      if (!conversations.some(({ id }) => id === target.id)) throw new Failure('original_session_not_found');
      const idempotencyKey = `tavirn-connection-test-${testId}`;
      const turn = { sessionId: target.id, message, timeout: 90, idempotencyKey };
      try {
        const run = await readJSON(openClaw, turnCommand(turn), turnLimit(turn.timeout));
        return run?.runId === idempotencyKey && run.status === 'ok' ? { status: 'ok' } : unknownOutcome;
      } catch {
        return unknownOutcome;
      }
    },
  };
}

const isConversation = (session: GatewaySession | null): session is { sessionId: string; key: string } =>
  typeof session?.sessionId === 'string' &&
  /^[\w-]{1,128}$/.test(session.sessionId) &&
  typeof session.key === 'string' &&
  /^agent:[^:]+:./.test(session.key);
