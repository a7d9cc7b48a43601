import type { ShellWindow, Sender, Shell } from '../shell/shell.js';
import { codeOf, Failure } from '../lib/contracts/failure.js';
import type { Log } from '../lib/contracts/log.js';
import {
  requestChannel,
  requestNames,
  type RequestAnswer,
  type RequestArguments,
  type RequestName,
  type Requests,
} from './requests.js';

export type RequestHandlers = {
  [Name in RequestName]: (...args: RequestArguments<Name>) => RequestAnswer<Name> | Promise<RequestAnswer<Name>>;
};

/** What decides whether a request may run now. Each is read anew at every request. */
export interface RequestGates {
  window(): ShellWindow | null;
  /** Settles with the start-up. */
  started(): Promise<unknown>;
  /** Settles, never with a failure, when the service has said whether the stored login holds, or couldn't be asked. */
  loginChecked(): Promise<unknown>;
  maintenance(): boolean;
  storageFailed(): boolean;
  quitting(): boolean;
  admissionClosed(): boolean;
  recoveringCredentials(): boolean;
  clearingAccount(): boolean;
}

interface Dependencies {
  requests: Shell['requests'];
  handlers: RequestHandlers;
  gates: RequestGates;
  log: Log;
  /** Removes every secret from a text that leaves for the window. */
  clean(text: string): string;
}

type Names = ReadonlySet<keyof Requests>;

const unguarded: Names = new Set(['quit', 'startupStatus']);
/** What this computer answers by itself, and the ways to another account. */
const withoutLogin: Names = new Set([
  'status',
  'recoverStorage',
  'recoverCredentials',
  'recoverPreferences',
  'preferences',
  'copy',
  'storage',
  'update',
  'connect',
  'disconnect',
  'clearCredentials',
  'official',
  'logs',
  'exportLogs',
  'openURL',
]);
const duringStorageRecovery: Names = new Set(['status', 'recoverStorage', 'logs', 'exportLogs', 'update', 'openURL']);
const refusedWhileQuitting: Names = new Set(['preferences', 'recoverPreferences']);
const withoutAdmission: Names = new Set(['status', 'logs', 'storage', 'accountAvatar', 'openURL', 'copy']);

/** Puts every request of the window behind the same gates and hands back one answer or one clean failure. */
export function registerDesktopIpc({ requests, handlers, gates, log, clean }: Dependencies): void {
  for (const name of requestNames) {
    requests.answer(requestChannel(name), async (sender, ...args) => {
      assertSender(sender);
      if (unguarded.has(name)) return run(name, args);

      await gates.started().catch((cause: unknown) => {
        throw new Failure('desktop_startup_failed', { cause });
      });
      if (!withoutLogin.has(name)) await gates.loginChecked();
      assertSender(sender);
      if (gates.maintenance() && name !== 'status') throw new Failure('service_maintenance');

      try {
        assertAdmitted(name, args);
        return await run(name, args);
      } catch (error) {
        const message = codeOf(error);
        // A full disk must not hide what went wrong.
        await log('desktop', message).catch(() => {});
        throw new Failure(clean(message));
      }
    });
  }

  function assertSender(sender: Sender) {
    const window = gates.window();
    if (!window || window.destroyed || !window.isMainFrame(sender)) throw new Failure('invalid_ipc_sender');
  }

  function assertAdmitted(name: RequestName, args: unknown[]) {
    if (gates.storageFailed() && !duringStorageRecovery.has(name)) throw new Failure('storage_migration_failed');
    if (gates.quitting() && refusedWhileQuitting.has(name)) throw new Failure('application_is_quitting');
    if (gates.admissionClosed() && !withoutAdmission.has(name) && !joinsRecovery(name, args)) {
      throw new Failure('connection_operation_in_progress');
    }
    if (gates.clearingAccount() && name !== 'status') throw new Failure('connection_operation_in_progress');
  }

  function joinsRecovery(name: RequestName, [input]: unknown[]) {
    if (name !== 'recoverCredentials' || !gates.recoveringCredentials()) return false;
    const action = (input as { action?: unknown } | null | undefined)?.action;
    return action === undefined || action === 'read';
  }

  function run(name: RequestName, args: unknown[]) {
    return (handlers[name] as (...args: unknown[]) => unknown)(...args);
  }
}
