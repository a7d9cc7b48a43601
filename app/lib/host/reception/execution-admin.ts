import { execFile } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { BridgeConfiguration } from '../../contracts/bridge.js';
import { codeOf, Failure, isCode } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { parseJSON } from '../../domain/json.js';
import { redact } from '../../domain/redact.js';
import { readIfPresent, unlessMissing } from '../files.js';
import { openClawLimits } from '../openclaw/command-line.js';

interface Dependencies {
  /** The Bridge's executable. */
  binary(): string;
  /** Writes the account's configuration and gives its path. */
  config(): Promise<string>;
  env(): NodeJS.ProcessEnv;
  /** What must not stand in a message. */
  secrets(): readonly (string | null | undefined)[];
  log: Log;
}

export type ResolutionAction = 'ack' | 'fail';

/** A pull request and the OpenClaw conversation that made it. */
export interface Registration {
  repo: string;
  pr: number;
  session: string;
  agent?: string;
  head_sha?: string;
}

interface DeletionFence {
  file: string;
  /** The device's batch queue. */
  queue: string;
  /** The binding. */
  id: string;
  device: string;
  partition: string;
  assertCurrent(): void;
}

interface Limits {
  env?: NodeJS.ProcessEnv;
  timeout?: number;
  maxBuffer?: number;
}

const execute = promisify(execFile);

const printedBy = (error: unknown) => ((error as { stderr?: string }).stderr ?? '').trim();

/** The Bridge's commands beside receiving, each a process of its own, and the files that it keeps. */
export function createExecutionAdminHost({ binary, config, env, secrets, log }: Dependencies) {
  const run = async (args: string[], { timeout = 30_000, ...limits }: Limits) =>
    (await execute(binary(), args, { timeout, ...limits })).stdout;

  return {
    /** Succeeds when this OpenClaw conversation can receive. */
    async checkSession(session: string, agent: string): Promise<void> {
      try {
        const args = ['-config', await config(), 'check-session', session, agent];
        await run(args, { env: env(), timeout: openClawLimits.usual + 10_000, maxBuffer: 32_768 });
      } catch (cause) {
        throw new Failure('current_openclaw_identity_unavailable', { cause });
      }
    },

    async register({ repo, pr, session, agent, head_sha }: Registration): Promise<{ ok: true }> {
      const args = ['-config', await config(), 'register', '--repo', repo, '--pr', String(pr), '--session', session];
      if (agent) args.push('--agent', agent);
      if (head_sha) args.push('--head-sha', head_sha);
      try {
        await run(args, { env: env(), maxBuffer: 131_072 });
      } catch (error) {
        throw new Failure(redact(printedBy(error) || codeOf(error), secrets()));
      }
      void log('binding', '已确认 PR 所属原对话', { repo, pr });
      return { ok: true };
    },

    async resolve(file: string, task: string, action: ResolutionAction): Promise<{ ok: true }> {
      try {
        await run(['-config', file, 'resolve', '--task', task, '--action', action], { env: env() });
        return { ok: true };
      } catch (error) {
        const printed = printedBy(error);
        throw new Failure(isCode(printed) ? printed : 'resolution_status_unavailable', { cause: error });
      }
    },

    /** Settles what is queued for a deleted binding while no Bridge runs. */
    async fenceDeletion({ file, queue, id, device, partition, assertCurrent }: DeletionFence): Promise<void> {
      if (!(await unlessMissing(stat(queue)))) return;
      assertCurrent();
      await run(['-config', file, 'delete-relationship', id, device, partition], { env: env(), maxBuffer: 32_768 });
    },

    version: async (): Promise<string> => (await run(['version'], { timeout: 5000 })).trim(),

    /** The ending of the journal that knows the task. */
    async journal(file: string, task: string): Promise<'.state' | '.notifications' | null> {
      const endings = task.startsWith('feishu-') ? (['.state', '.notifications'] as const) : (['.state'] as const);
      for (const ending of endings) {
        const text = await readIfPresent(file + ending);
        if (text === null) continue;
        const journal: { version?: number; results?: object } | undefined = parseJSON(text);
        // It is damaged. The Bridge's own books still tell, and it is asked next.
        if (!journal) return '.state';
        const { version, results } = journal;
        if (version !== undefined && version > 1) throw new Failure('unsupported_data_version');
        if (results && Object.hasOwn(results, task)) return ending;
      }
      return null;
    },

    savedConfig: async (file: string) => JSON.parse(await readFile(file, 'utf8')) as BridgeConfiguration,
  };
}

export type ExecutionAdminHost = ReturnType<typeof createExecutionAdminHost>;
