/*
 * Routes requests about agents to the checks, the connections or the configuration, and announces
 * a change after a command that made one. The action picks the target, and `selected` sends
 * connection actions past the connections service to the configuration. Failures of some
 * installations are turned into short codes on the way out, with the original kept as the cause.
 */
import type { AccountContext } from '../../contracts/account.js';
import { codeOf, Failure, systemCode } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { agentFacts } from '../../domain/runtimes/agents.js';
import { changes, installs, type RuntimeRequest } from './runtime-configuration.js';

interface Dependencies {
  configuration: { execute(request?: RuntimeRequest, selected?: boolean): Promise<unknown> };
  connections: { execute(request: RuntimeRequest): Promise<unknown> };
  checks: {
    start(request: RuntimeRequest): Promise<unknown>;
    status(request: RuntimeRequest): Promise<unknown>;
    invalidate(context: AccountContext<unknown>, connectionId: unknown): void;
  };
  captureContext(): AccountContext<unknown>;
  /** Something about the agents is new. */
  changed(): Promise<unknown>;
  log: Log;
}

const connectionReads = new Set(['list', 'scan', 'conversations', 'test-message', 'test-status']);
/**
 * 'repair-connection' is also an install of the configuration: unselected it goes to the
 * connections, selected it goes to the configuration, which refuses it otherwise.
 */
const connectionChanges = new Set(['add', 'rename', 'remove-connection', 'toggle-connection', 'repair-connection']);

/** Everything that is asked about the agents on this computer enters here. */
export function createRuntimeRequests(deps: Dependencies) {
  const { configuration, connections, checks } = deps;

  async function changeConnection(request: RuntimeRequest & { connectionId?: unknown }): Promise<unknown> {
    // Removing a connection or turning it off ends its checks; a missing `enabled` counts as off.
    // The context is captured before the command, so the checks dropped are those of the account
    // that asked, even if another is current by then.
    const ends = request.action === 'remove-connection' || (request.action === 'toggle-connection' && !request.enabled);
    const context = ends ? deps.captureContext() : undefined;
    const answer = await connections.execute(request);
    // Reached after success alone: a command that throws leaves the checks as they are and
    // announces nothing.
    if (context) checks.invalidate(context, request.connectionId);
    await deps.changed();
    return answer;
  }

  /** `selected`: the request comes from a connection that the user has chosen. */
  return async function configureRuntime(input?: unknown, selected = false): Promise<unknown> {
    const request = input as RuntimeRequest | undefined;
    const { action = '', runtime } = request ?? {};
    if (!request) return configuration.execute();
    if (action === 'start-connection-check') return checks.start(request);
    if (action === 'connection-check-status') return checks.status(request);
    if (!selected && connectionReads.has(action)) return connections.execute(request);
    if (!selected && connectionChanges.has(action)) return changeConnection(request);
    let answer;
    try {
      answer = await configuration.execute(request, selected);
    } catch (error) {
      const { name, failsObscurely } = agentFacts(runtime) ?? {};
      // Other runtimes and other actions keep their own error. Just installs of runtimes marked as
      // failing obscurely are logged and renamed.
      if (!failsObscurely || !installs.has(action)) throw error;
      const reason = installationFailure(error);
      void deps.log(runtime, `${name} connection failed`, { error: reason });
      throw new Failure(reason, { cause: error });
    }
    // Reads such as 'detect' change nothing and are not announced.
    if (changes.has(action) || action === 'set-access') await deps.changed();
    return answer;
  };
}

export type ConfigureRuntime = ReturnType<typeof createRuntimeRequests>;

/** The agent's commands and the system fail with texts that say nothing to the user. */
function installationFailure(error: unknown): string {
  // A code made of 1 to 80 lower-case letters and underscores, such as
  // 'runtime_instance_unavailable', is already meant for the user and passes. 'ENOSPC' does not
  // match and is translated below.
  if (/^[a-z_]{1,80}$/.test(codeOf(error))) return codeOf(error);
  const code = systemCode(error) ?? '';
  if (code === 'ENOSPC') return 'runtime_install_storage_full';
  return code === 'EACCES' || code === 'EPERM' ? 'runtime_install_permission_denied' : 'runtime_install_failed';
}
