import { execFile } from 'node:child_process';
import { codeOf, Failure, isCode } from '../../contracts/failure.js';
import type { PlatformApp } from '../../contracts/profile.js';
import type { LegacyReminderInput } from '../../contracts/reception/reminders.js';
import { redact } from '../../domain/redact.js';

type ReminderCommand = 'verify' | 'lookup' | 'groups' | 'test' | 'resolve' | 'pump';
export type RunReminder = (
  action: ReminderCommand,
  input: Record<string, unknown>,
  signal?: AbortSignal,
) => Promise<unknown>;

interface Dependencies {
  /** The Bridge's executable. */
  binary(): string;
  environment(): NodeJS.ProcessEnv;
  bridgeEnvironment(): NodeJS.ProcessEnv;
  /** What must not stand in a message. */
  secrets(): readonly (string | null | undefined)[];
}

const limits = { timeout: 30_000, maxBuffer: 65_536 };

/** The Bridge's commands about reminders, each a process of its own. */
export function createNotificationProcess({ binary, environment, bridgeEnvironment, secrets }: Dependencies) {
  /** Gives what the command prints. Aborted, it is asked to come to an end by the end of its input. */
  const execute = (args: string[], env: NodeJS.ProcessEnv, signal?: AbortSignal) =>
    new Promise<string>((resolve, reject) => {
      const child = execFile(binary(), args, { ...limits, env }, (error, stdout, stderr) => {
        signal?.removeEventListener('abort', finish);
        if (error) reject(Object.assign(error as Error, { printed: stderr.trim() }));
        else resolve(stdout);
      });
      const finish = () => void child.stdin?.end();
      // A command that ended by itself no longer takes it.
      child.stdin?.on('error', () => {});
      if (signal?.aborted) finish();
      else signal?.addEventListener('abort', finish, { once: true });
    });
  const printedBy = (error: unknown) => (error as { printed?: string }).printed ?? '';

  const run: RunReminder = async (action, input, signal) => {
    const env = { ...environment(), TAVIRN_NOTIFICATION_INPUT: JSON.stringify(input) };
    let output: string;
    try {
      output = await execute(['notifications', action], env, signal);
    } catch (cause) {
      const code = printedBy(cause);
      if (isCode(code)) throw new Failure(code, { cause });
      // Nobody knows whether the message has left.
      const provider = (input.target as { provider?: string } | undefined)?.provider === 'lark' ? 'lark' : 'feishu';
      const unknown = action === 'test' ? `${provider}_delivery_outcome_unknown` : 'notification_operation_failed';
      throw new Failure(unknown, { cause });
    }
    try {
      return JSON.parse(output);
    } catch (cause) {
      throw new Failure('notification_operation_failed', { cause });
    }
  };

  return {
    run,

    /** The older commands for the account's one Feishu app. */
    async legacy(input: LegacyReminderInput, candidate: Pick<PlatformApp, 'appId' | 'secret'>): Promise<unknown> {
      const args = ['feishu', input.action];
      if (input.action === 'lookup') args.push('--mobile', input.mobile!);
      if (input.action === 'test') args.push('--recipient', input.id!);
      const { appId: TAVIRN_FEISHU_APP_ID, secret: TAVIRN_FEISHU_SECRET } = candidate;
      try {
        const output = await execute(args, { ...bridgeEnvironment(), TAVIRN_FEISHU_APP_ID, TAVIRN_FEISHU_SECRET });
        return output.trim() ? JSON.parse(output) : {};
      } catch (error) {
        throw new Failure(redact(printedBy(error) || codeOf(error), [...secrets(), candidate.secret]));
      }
    },
  };
}
