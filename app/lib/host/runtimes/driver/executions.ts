import { join } from 'node:path';
import { systemCode } from '../../../contracts/failure.js';
import type { Manifest } from '../../../contracts/profile.js';
import type { ExecutionRecord, NativeContext } from '../../../contracts/runtimes/installation.js';
import type { DriverAnswer } from '../../../contracts/runtimes/runtime-driver.js';
import { unlessMissing } from '../../files.js';
import { changeExecution, executionFile } from '../protocol/executions.js';
import { readPrivate, writePrivate } from '../protocol/private-files.js';
import type { Activity } from './road.js';

export const readExecution = (root: string, reference: string): Promise<ExecutionRecord | null> =>
  unlessMissing(readPrivate<ExecutionRecord>(executionFile(root, reference)));

/** Where the process of a delivery keeps its outcome. */
export const runFolder = ({ root = '' }: Manifest, reference: string): string => join(root, 'executions', reference);

/** False when the delivery was begun before: then nobody may begin it again. */
export async function beginExecution(
  root: string,
  reference: string,
  context: NativeContext,
  now: number,
): Promise<boolean> {
  const record: ExecutionRecord = {
    reference,
    context,
    phase: 'queued',
    error: '',
    queue_accepted: false,
    resumed: false,
    started: now,
  };
  try {
    await writePrivate(executionFile(root, reference), record, { createOnly: true });
  } catch (error) {
    if (systemCode(error) === 'EEXIST') return false;
    throw error;
  }
  await writePrivate(join(root, 'last-execution.json'), { reference });
  return true;
}

/** Brings the record of a delivery that an agent is at work on up to date. */
export async function noteActivity(
  root: string,
  record: ExecutionRecord,
  activity: Activity = 'idle',
): Promise<ExecutionRecord> {
  if (activity === 'idle' || activity === record.phase) return record;
  return (await changeExecution(root, record.reference, { phase: activity })) ?? record;
}

/** So long a queued message may lie before its turn begins, and nothing else be seen of it. */
export const quietStart = 30_000;

export function answerOf(record: ExecutionRecord | null, passed: (since: number) => number): DriverAnswer {
  if (!record) return { status: 'unknown' };
  const { phase, error, failure_cause, permission_tools, started } = record;
  if (phase === 'done') return { status: 'ok' };
  if (phase === 'failed') return { status: 'error', error, failure_cause, permission_tools };
  if (phase === 'waiting_user') return { status: 'pending', error: 'runtime_waiting_user' };
  return { status: phase === 'running' || passed(started) < quietStart ? 'pending' : 'unknown' };
}
