import { join } from 'node:path';
import type { ExecutionRecord } from '../../../contracts/runtimes/installation.js';
import { isHex } from '../../../domain/ids.js';
import { changePrivate } from './private-files.js';

const mark = 'Tavirn 执行引用：tavirn-execution:v1:';

/** A delivered message names its delivery, for the runtime's hooks to follow it. */
export const markedMessage = (reference: string, message: string): string => `${mark}${reference}\n${message}`;

/** The delivery that a prompt is, undefined for what anybody else wrote. */
export function referenceIn(prompt: unknown): string | undefined {
  if (typeof prompt !== 'string' || !prompt.startsWith(mark)) return undefined;
  const reference = prompt.slice(mark.length).split('\n', 1)[0]!.trim();
  return isHex(reference, 64) ? reference : undefined;
}

export const executionFile = (root: string, reference: string): string => join(root, 'executions', `${reference}.json`);

/** What has ended stays as it is. */
export const changeExecution = (root: string, reference: string, change: Partial<ExecutionRecord>) =>
  changePrivate<ExecutionRecord>(executionFile(root, reference), (record) =>
    record && !record.finished ? { ...record, ...change } : undefined,
  );
