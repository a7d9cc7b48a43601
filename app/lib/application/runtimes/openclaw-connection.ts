/*
 * Presents OpenClaw's gateway through the same interface as other connection sources, although
 * there is at most one connection. Its state lies in the profile, in the `integration` record and
 * the `openClawPaused` flag, which the methods read through `context.current()`. `scan` offers a
 * candidate, `add` takes its id back, and `resolve` gives the actions for the connection. Removing
 * marks the record and leaves the installation in place, so adding again can skip the install.
 */
import type { AccountService } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { ExecuteIntegration } from '../../contracts/openclaw/integration.js';
import type { IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import type { TestStatus } from '../../contracts/runtimes/connections.js';
import type { AgentAccess } from './agent-access.js';
import type { ConnectionsContext, ConnectionSource, Conversation } from './connection-sources.js';

interface Dependencies {
  account: Pick<AccountService, 'require' | 'update'>;
  access: Pick<AgentAccess, 'detect' | 'setAccess' | 'runChange'>;
  integration: { execute: ExecuteIntegration };
  /** Finds the executable. */
  probe: { detect(manual: null, saved: string): Promise<{ path: string; version: string }> };
  gateway: {
    /** Fails unless the executable talks to a gateway on this computer. */
    inspect(executable: string): Promise<void>;
    conversations(): Promise<Conversation[]>;
    testMessage(target: Conversation, testId: string, message: string): Promise<TestStatus>;
  };
}

/** There is only this one. */
export const gatewayConnection = 'openclaw:gateway';
/**
 * `scan` hands out this id and `add` accepts no other.
 */
const candidateId = 'openclaw-local';

/**
 * Installed and present are different things: a removed connection still has `installed` set.
 */
const isPresent = ({ integration }: Pick<ProfileView, 'integration'>): boolean =>
  Boolean(integration?.installed && !integration.connectionRemoved);

/** OpenClaw's gateway, shown as the one connection of an agent. */
export function createOpenClawConnection(deps: Dependencies): ConnectionSource {
  const { account, access, integration, gateway } = deps;

  // Merges the patch over the stored record, with `installed: false` as the base when there is
  // none. An omitted `openClawPaused` leaves the flag alone, whereas `false` clears it, hence the
  // comparison with undefined.
  const save = (context: ConnectionsContext, patch: Partial<IntegrationRecord>, openClawPaused?: boolean) =>
    account.update(
      (profile) => ({
        ...profile,
        ...(openClawPaused !== undefined && { openClawPaused }),
        integration: { installed: false, ...profile.integration, ...patch },
      }),
      context.assertCurrent,
    );

  async function find({ owner }: ConnectionsContext) {
    try {
      const { path, version } = await deps.probe.detect(null, owner.agent ?? '');
      await gateway.inspect(path);
      // Takes the version out of a longer text: "OpenClaw 1.2.3-beta.1 (local)" gives
      // "1.2.3-beta.1". Text without such a number is kept whole.
      return { path, version: /\d+\.\d+\.\d+(?:-[\w.]+)?/.exec(version)?.[0] ?? version };
    } catch (error) {
      // A missing executable means there is nothing to offer. Other errors, a failed gateway
      // inspection among them, go on to the caller.
      if (codeOf(error) === 'openclaw_not_found_select_executable') return null;
      throw error;
    }
  }

  return {
    async list(context) {
      if (!isPresent(context.current())) return [];
      const status = await integration.execute({ action: 'status' });
      // Read after the status has arrived, because the agent may have been paused during the wait.
      const enabled = !context.current().openClawPaused;
      const { activationPending, reloadRequired, error = '', connectionName: name = '' } = status;
      const works = status.enabled && !activationPending && !reloadRequired && !error;
      // Ready asks for more than a working plugin: the agent must not be paused and the connection
      // must have been verified.
      const ready = Boolean(works && enabled && status.verified);
      return [{ connectionId: gatewayConnection, runtime: 'openclaw', kind: 'gateway', name, enabled, ready, error }];
    },

    async scan(context) {
      const found = await find(context);
      if (!found) return [];
      const installed = isPresent(context.current());
      return [{ id: candidateId, kind: 'gateway', version: found.version, installed }];
    },

    async add(context, _runtime, id) {
      // Looks for the executable again, since it may have gone after the scan. A foreign id fails
      // without a search.
      const found = id === candidateId && (await find(context));
      if (!found) throw new Failure('runtime_candidate_unavailable');
      const owner = context.current();
      const existing = isPresent(owner);
      // Three cases: not installed runs the install, installed but removed restores the record,
      // and a present connection is left untouched with `existing` true.
      if (!owner.integration?.installed) {
        await access.detect(found.path);
        // The install takes no context, so the account has to be checked here, after the wait for
        // detection.
        context.assertCurrent();
        await integration.execute({ action: 'install' });
      } else if (!existing) {
        // Starts without the old name and verification, so the restored connection isn't ready
        // until it is verified anew.
        const anew = { connectionRemoved: false, connectionName: '', verified: false };
        await access.runChange(context, 'add', () => save(context, anew, false));
      }
      return { connectionId: gatewayConnection, existing };
    },

    resolve(context, _runtime, id) {
      const owner = context.current();
      if (id !== gatewayConnection || !isPresent(owner)) throw new Failure('runtime_instance_unavailable');
      return {
        enabled: !owner.openClawPaused,
        repair: () => integration.execute({ action: 'install', refreshRuntime: true }),
        rename: (connectionName) => save(context, { connectionName }),
        toggle: (enabled) => access.setAccess(account.require(), { runtime: 'openclaw', enabled }),
        remove: (assertIdle) =>
          access.runChange(context, 'remove-connection', () => {
            // Runs inside the change and not before it, so the agent is still known to be idle
            // when the record is saved.
            assertIdle();
            // Keeps `installed`, marks the connection as removed and pauses the agent; `add`
            // reverses both.
            return save(context, { connectionRemoved: true }, true);
          }),
        conversations: gateway.conversations,
        // Asks for the profile at the time of the call, since `owner` above may be out of date by
        // then.
        assertSame() {
          if (context.current().openClawPaused) throw new Failure('runtime_instance_unavailable');
        },
        send: gateway.testMessage,
        // Sets the flag that `list` requires for `ready`.
        verify: () => save(context, { verified: true }),
      };
    },
  };
}
