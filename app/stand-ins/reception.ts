/*
 * Keeps everything around receiving callable while nothing is received: requests reject with
 * `not_available_yet`, hooks do nothing, and the receiver reports constant idle values. Only the
 * runtime error changes. It lives in a closure: reportError writes it and announces the change,
 * the getter reads it, and resetLogin may empty it.
 */
import type { FullStatus } from '../lib/contracts/desktop-status.js';
import { nothing, nothingAsync, notYet } from './not-yet.js';

/** The Bridge that delivers feedback, the signal inbox, reminders and the set-up that starts receiving. */

/** What others read of the receiver. */
export interface Receiver {
  readonly bridge: null;
  readonly bridgeBusy: boolean;
  readonly starting: Promise<unknown> | null;
  readonly startupRecovery: FullStatus['receivingRetry'];
  readonly stopping: boolean;
  readonly receivingFailure: FullStatus['receivingFailure'];
  readonly deviceCapabilities: Record<string, unknown> | null;
  readonly receiverStartRevision: number;
  readonly runtimeError: string;
  readonly reconnecting: boolean;
  readonly pushEnabled: boolean;
  readonly pushState: 'disabled';
  readonly pushHealth: Record<string, unknown>;
  readonly receiveEstablished: boolean;
  readonly stoppedByUser: boolean;
  readonly health: Record<string, unknown>;
  /**
   * Promise<never> can't resolve: awaiting it throws, so callers need a catch.
   */
  start(manual?: boolean): Promise<never>;
  stop(remember?: boolean): Promise<void>;
  reconnectReceiver(): Promise<never>;
  resume(): void;
  tick(): void;
  checkDevice(): Promise<void>;
  reportError(code: string): void;
  clearCapabilities(): void;
  resetLogin(clear: boolean): void;
}

/** Never receives, but shows the errors that others report to it. */
export function createReceiverService({ notifyReceiverChanged }: { notifyReceiverChanged(): void }): Receiver {
  let runtimeError = '';
  return {
    bridge: null,
    bridgeBusy: false,
    starting: null,
    startupRecovery: null,
    stopping: false,
    receivingFailure: null,
    deviceCapabilities: null,
    receiverStartRevision: 0,
    // A getter, since a plain property would copy the empty string at creation and never show a
    // later error.
    get runtimeError() {
      return runtimeError;
    },
    reconnecting: false,
    pushEnabled: false,
    pushState: 'disabled',
    pushHealth: {},
    receiveEstablished: false,
    stoppedByUser: false,
    health: {},
    start: notYet,
    stop: nothingAsync,
    reconnectReceiver: notYet,
    resume: nothing,
    tick: nothing,
    checkDevice: nothingAsync,
    // The variable is set before the notice, so a listener that reads runtimeError at once sees
    // the new code.
    reportError(code) {
      runtimeError = code;
      notifyReceiverChanged();
    },
    clearCapabilities: nothing,
    // With `clear` false only `login_required` goes: an error `read_failed` survives
    // resetLogin(false) but not resetLogin(true). Unlike reportError, this notifies nobody.
    resetLogin(clear) {
      if (clear || runtimeError === 'login_required') runtimeError = '';
    },
  };
}

export const createSignalReception = () => ({ start: nothing, stop: nothingAsync, refresh: nothing });
export const createSetupPreparation = () => ({
  execute: notYet,
  reconcile: nothingAsync,
  start: nothing,
  stop: nothingAsync,
});
export const createNotificationSettings = () => ({
  prepare: nothingAsync,
  afterRemote: nothing,
  execute: notYet,
  legacy: notYet,
});
export const syncReminderLocale = nothingAsync;
export const resetReminders = nothingAsync;
export const createExecutionAdminHost = () => ({ version: notYet });
/**
 * Rejects rather than resolves, so a caller that awaits it stops there instead of going on as if
 * the fence held.
 */
export const fenceDeletion = notYet;
export const createExecutionAdmin = () => ({ resolve: notYet, migrateDelivery: notYet });
export const deviceNotifications = notYet;
export const receiveDeviceNotifications = nothingAsync;
export const handleMacShare = notYet;
export const forgetSignalCapabilities = nothing;
export const clearSignalHistory = nothingAsync;
