import { spawn } from 'node:child_process';
import { constants, existsSync, readFileSync } from 'node:fs';
import { access, mkdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { birthOf } from '../../../../integrations/local-runtime-origin/processes.js';
import { changeExecution } from '../../../../integrations/local-runtime-origin/executions.js';
import { Failure } from '../../../contracts/failure.js';
import type { ExecutionRecord, SessionRecord } from '../../../contracts/runtimes/installation.js';
import { executableOf, isBusy, type Manifest } from './conversation.js';
import type { Delivery, Road } from './driver.js';

interface Dependencies {
  environment(): NodeJS.ProcessEnv;
  wait(milliseconds: number): Promise<void>;
}

/** Claude Code goes on with a conversation in the background, and may use what needs no permission. */
const answerTools = '--allowedTools=mcp__tavirn__tavirn_reply';
const goOn = (conversation: string) => ['--resume', conversation, '--print', '--output-format', 'json', answerTools];

/** Those of the process that started us would make it take itself for another one. */
const foreign = ['DESKTOP_RUN_SCRIPT', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_MESSAGING_SOCKET'];

/** The outcome is there as soon as `code` is. Whoever writes `pid` first is the one that calls. */
const script = `d=$1; shift; set -C; echo $$ 2>/dev/null >"$d/pid" || exit 0; set +C
"$@" <"$d/message" >"$d/out" 2>"$d/err"; echo $? >"$d/code.new"; mv "$d/code.new" "$d/code"`;

const folderOf = ({ root = '' }: Manifest, reference: string) => join(root, 'executions', reference);

/** Each delivery is a process of its own, which outlives us. */
export function createClaudeCommandLine({ environment, wait }: Dependencies): Road {
  async function check(manifest: Manifest, conversation: SessionRecord): Promise<void> {
    const { context, cwd = '', transcript } = conversation;
    const found = await access(executableOf(manifest, context.host), constants.X_OK).then(
      () => true,
      () => false,
    );
    if (!found) throw new Failure('claude_not_found');
    if (transcript && !existsSync(transcript)) throw new Failure('original_session_not_found');
    const folder = await stat(cwd).catch(() => null);
    if (!folder?.isDirectory()) throw new Failure('original_session_unavailable');
    if (isBusy(conversation)) throw new Failure('runtime_busy');
  }

  async function start({ manifest, conversation, reference, message }: Delivery): Promise<void> {
    const folder = folderOf(manifest, reference);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(join(folder, 'message'), message, { mode: 0o600 });
    const { context, cwd } = conversation;
    const command = [executableOf(manifest, context.host), ...goOn(context.conversationRef)];
    const inherited = Object.entries(environment()).filter(([name]) => !foreign.includes(name));
    const child = spawn('/bin/sh', ['-c', script, 'tavirn-run', folder, ...command], {
      ...{ cwd, detached: true, stdio: 'ignore', env: Object.fromEntries(inherited) },
    });
    // Without a shell no `pid` appears.
    child.on('error', () => {}).unref();
    for (let looks = 0; looks < 100 && !existsSync(join(folder, 'pid')); looks++) await wait(50);
  }

  async function follow(manifest: Manifest, record: ExecutionRecord): Promise<ExecutionRecord> {
    const folder = folderOf(manifest, record.reference);
    const change = progress(folder);
    if (!change || change.phase === record.phase) return record;
    const changed = await changeExecution(manifest.root!, record.reference, change);
    // It holds what people wrote.
    if (change.finished) await rm(folder, { recursive: true, force: true });
    return changed ?? record;
  }

  return { check, start, follow };
}

/** Undefined while nothing is seen of a run. */
function progress(folder: string): Partial<ExecutionRecord> | undefined {
  const read = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '');
  // Read first: it may say its last word between two looks.
  const pid = read('pid').trim();
  const alive = pid !== '' && birthOf(Number(pid)) !== '';
  const code = read('code').trim();
  if (code) return { ...outcome(code, read('out')), finished: Date.now() };
  if (alive) return { phase: 'running', queue_accepted: true, resumed: true };
  if (!pid) return undefined;
  return { phase: 'failed', error: 'execution_outcome_unknown', finished: Date.now() };
}

function outcome(code: string, output: string): Partial<ExecutionRecord> {
  const { is_error, permission_denials } = resultIn(output);
  const refused = Array.isArray(permission_denials) ? permission_denials : [];
  const permission_tools = [...new Set(refused.map((denial) => String(denial?.tool_name)))].slice(0, 20);
  if (permission_tools.length) {
    const error = 'claude_background_permission_required';
    return { phase: 'failed', error, failure_cause: error, permission_tools };
  }
  if (code === '0' && is_error === false) return { phase: 'done' };
  // The shell found no program that it could run.
  const never = code === '126' || code === '127';
  return { phase: 'failed', error: never ? 'runtime_execution_not_started' : 'runtime_execution_failed' };
}

function resultIn(output: string): { is_error?: unknown; permission_denials?: any[] } {
  try {
    return (JSON.parse(output) as object | null) ?? {};
  } catch {
    return {};
  }
}
