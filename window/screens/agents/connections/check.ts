/*
 * Describes the life of one connection check as a state and a step function that returns the next
 * state for an event. Nothing is requested or timed here: whoever sends the events does that and
 * keeps the result. Errors are turned into readable text on the way in, and `promptOf` supplies
 * the words the user hands to the agent.
 */
import type { CheckStatus, StartedCheck } from '../../../../app/lib/contracts/runtimes/connections.js';
import { errorCode } from '../../../foundation/errors.js';
import { connectionError } from './names.js';

export type Check = Omit<StartedCheck, 'status'> & CheckStatus & { connectionId: string; readyBefore: boolean };

export interface CheckState {
  /** The one that runs, or ran last. */
  check: Check | null;
  /** Nobody can answer before the prompt was copied. */
  copied: boolean;
  generating: boolean;
  /** The agent lacks the plugin that would answer. */
  pluginNeeded: boolean;
  error: string;
}

export type CheckEvent =
  | { type: 'starting' | 'copied' | 'passed' | 'expired' | 'opened' }
  | { type: 'started'; check: Check }
  | { type: 'answered'; answer: CheckStatus }
  | { type: 'failed' | 'start-failed' | 'check-failed'; error: unknown };

export const noCheck: CheckState = { check: null, copied: false, generating: false, pluginNeeded: false, error: '' };

/**
 * With one of these codes a new prompt would not help; the plugin has to be installed first.
 */
const withoutPlugin = ['hermes_connection_check_upgrade_required', 'hermes_connection_check_not_loaded'];

export function checkStep(state: CheckState, event: CheckEvent): CheckState {
  const { check } = state;
  // Ends the check with a status but keeps the prompt and the copied flag. Without a check it
  // stays null and only the error changes.
  const became = (status: Check['status'], error = '') => ({ ...state, check: check && { ...check, status }, error });
  switch (event.type) {
    case 'opened':
      // Check and copied flag survive, so a drawer that is opened again can go on with its prompt.
      return { ...state, generating: false, pluginNeeded: false, error: '' };
    case 'starting':
      // Built on `noCheck`, which discards the previous check before the new one is there.
      return { ...noCheck, generating: true };
    case 'started':
      return { ...noCheck, check: event.check };
    case 'start-failed':
      return {
        ...noCheck,
        error: connectionError(event.error),
        pluginNeeded: withoutPlugin.includes(errorCode(event.error)),
      };
    case 'copied':
      return { ...state, copied: true };
    case 'answered': {
      // The answer is laid over the check, so fields it does not mention, such as the connection
      // id, remain.
      const next = { ...state, check: check && { ...check, ...event.answer } };
      if (next.check?.status !== 'error') return next;
      // An error status without a code still gets a text.
      return { ...next, error: connectionError(next.check.error || 'runtime_test_unavailable') };
    }
    case 'passed':
      return became('ok');
    case 'expired':
      return became('expired', connectionError('runtime_test_expired'));
    case 'check-failed':
      return became('error', connectionError(event.error));
    case 'failed':
      // Unlike `check-failed`, this leaves the status of the check alone and only shows the text.
      return { ...state, error: connectionError(event.error) };
  }
}

/** The words are part of the protocol: Hermes knows its prompt by them. */
export const promptOf = (runtime: string): string =>
  runtime === 'hermes'
    ? '请检查当前对话的 Tavirn 连接。\nTavirn check: {p0}'
    : '请调用 Tavirn 的 tavirn_origin 工具，参数为 action: check_connection、request_id: {p0}，检查当前对话是否已接入。只做这次检查。如果工具不可用，请告诉我。';
