import type { ProfileView } from '../../../contracts/profile.js';
import type { WorkContext } from '../../../data-contracts/index.js';
import { connectionAllows } from '../../../domain/runtimes/agent-connections.js';
import type { ReceiverMemory } from './receiver-state.js';

/** The conversation that a website review is for. Without a context it is one of OpenClaw. */
export interface ReviewTarget {
  work_context?: WorkContext;
}

/** Why a review for this conversation couldn't arrive now, or nothing. */
export function reviewReceptionError(
  { work_context: context }: ReviewTarget,
  { run, stopping, failure, pushEnabled, heard }: ReceiverMemory,
  profile: ProfileView | null,
): string {
  if (!run || stopping || failure || profile?.paused) return 'review_receiver_not_ready';
  const isRouted = () => {
    if (!context) return run.routes.openClaw;
    const { instanceId = '', host = '' } = context;
    const manifest = profile?.runtimes?.[instanceId];
    return run.routes.instances.includes(instanceId) && (!manifest || connectionAllows(manifest, host));
  };
  if (!isRouted()) return 'review_agent_not_receiving';
  if (!pushEnabled) return 'review_notifications_unavailable';
  return heard.pushState === 'connected' ? '' : 'review_notifications_connecting';
}
