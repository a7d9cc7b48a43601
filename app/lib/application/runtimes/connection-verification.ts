import type { AccountService } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';
import { connectionAllows, resolveConnection, withConnection } from '../../domain/runtimes/agent-connections.js';
import type { ReceivingAgents } from '../../domain/runtimes/receiving-agents.js';
import { isCurrent, type ChangeContext, type createReceiverChanges, type ReceiverControl } from './receiver-changes.js';

interface Dependencies {
  account: Pick<AccountService, 'profile' | 'update' | 'require'>;
  receiver: Pick<ReceiverControl, 'bridge' | 'bridgeBusy' | 'routes' | 'starting'>;
  changes: Pick<ReturnType<typeof createReceiverChanges>, 'blocked' | 'runChange'>;
  quitting(): boolean;
}

export interface NativeConnection {
  runtime: string;
  connectionId: string;
  installationId: string;
}

/** Connections that have proved themselves or are back, and a receiver that learns of them. */
export function createConnectionVerification({ account, receiver, changes, quitting }: Dependencies) {
  /** The Bridge doesn't know the newest routes yet. */
  let verifiedRoutes: ChangeContext | null = null;

  function resolve(owner: ProfileView, input: NativeConnection) {
    const found = resolveConnection(owner.runtimes, input.connectionId, input.runtime);
    const allowed =
      found.manifest.installationId === input.installationId && connectionAllows(found.manifest, found.kind, false);
    if (!allowed) throw new Failure('runtime_instance_unavailable');
    return found;
  }

  /** A receiver leaves out the agents that weren't there when it started. */
  function noticeReady(context: ChangeContext, { openClaw, instances }: ReceivingAgents): void {
    const { routes } = receiver;
    if (!routes) return;
    const left = (openClaw && !routes.openClaw) || instances.some((id) => !routes.instances.includes(id));
    if (left) verifiedRoutes = context;
  }

  return {
    noticeReady,

    /** True when the connection was newly verified. */
    async verifyNativeConnection(
      context: ChangeContext,
      input: NativeConnection,
      assertTarget: (owner: ProfileView) => void = () => {},
    ): Promise<boolean> {
      const verified = (owner: ProfileView) => {
        assertTarget(owner);
        const { manifest, kind } = resolve(owner, input);
        return connectionAllows(manifest, kind);
      };
      context.assertCurrent();
      if (verified(account.require())) {
        const { manifest } = resolve(account.require(), input);
        noticeReady(context, { openClaw: false, instances: [manifest.instanceId!] });
        return false;
      }

      let changed = false;
      await account.update((owner) => {
        changed = !verified(owner);
        if (!changed) return owner;
        const { manifest, kind } = resolve(owner, input);
        const runtimes = { ...owner.runtimes };
        runtimes[manifest.instanceId!] = withConnection(manifest, kind, { verified: true });
        return { ...owner, runtimes };
      }, context.assertCurrent);
      if (changed && (receiver.bridge || receiver.starting)) verifiedRoutes = context;
      return changed;
    },

    async refreshVerifiedRoutes(): Promise<void> {
      // Stopping a Bridge waits for the agent it works with, and that agent may be the one that just bound something.
      if (!verifiedRoutes || receiver.bridgeBusy || changes.blocked() || quitting()) return;
      const context = verifiedRoutes;
      verifiedRoutes = null;
      if (!isCurrent(context) || !receiver.bridge || account.profile?.paused) return;
      await changes.runChange(context, 'verify-connection', () => {
        verifiedRoutes = null;
      });
    },
  };
}
