/*
 * Condenses the receiver's state and the profile's pause into the plain status object that others
 * read. It changes nothing and keeps nothing, so each call reflects the moment it is made.
 */
import type { FullStatus } from '../../../contracts/desktop-status.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { PushHealth, ReceiverHealth } from '../../../contracts/reception/receiving.js';

/** What others read of the receiver. */
export interface ReceiverState {
  readonly bridge: unknown;
  readonly bridgeBusy: boolean;
  readonly starting: unknown;
  readonly startAhead: boolean;
  readonly startupRecovery: FullStatus['receivingRetry'] | undefined;
  readonly stopping: boolean;
  readonly receivingFailure: FullStatus['receivingFailure'] | undefined;
  readonly runtimeError: string;
  readonly reconnecting: boolean;
  readonly pushEnabled: boolean;
  readonly pushState: FullStatus['pushState'];
  readonly pushHealth: PushHealth;
  readonly receiveEstablished: boolean;
  readonly stoppedByUser: boolean;
  health(): ReceiverHealth;
}

/**
 * A start that still waits for the search path counts as well, although no promise exists for it
 * yet.
 */
export const isStarting = ({ starting, startAhead }: Pick<ReceiverState, 'starting' | 'startAhead'>): boolean =>
  Boolean(starting) || startAhead;

export function receiverStatus(receiver: ReceiverState, profile: Pick<ProfileView, 'paused'> | null) {
  const paused = profile?.paused === true;
  const retry = receiver.startupRecovery;
  const starting = isStarting(receiver);

  // The order decides: push that is off hides a pause, and a pause hides what the Bridge says. The
  // Bridge's own state counts only while there is one; a leftover `degraded` without a Bridge
  // gives `disconnected`, or `connecting` during a start.
  function pushState(): FullStatus['pushState'] {
    if (!receiver.pushEnabled) return 'disabled';
    if (paused) return 'paused';
    if (receiver.bridge) return receiver.pushState;
    return starting ? 'connecting' : 'disconnected';
  }

  // The retry is copied field by field, so that anything else the receiver keeps with it stays
  // inside. Push health is null while push is off, which differs from an empty object: on, with
  // nothing heard yet.
  return {
    running: Boolean(receiver.bridge),
    paused,
    starting,
    busy: receiver.bridgeBusy,
    stopping: receiver.stopping,
    runtimeError: receiver.runtimeError,
    reconnecting: receiver.reconnecting,
    pushState: pushState(),
    receiverHealth: receiver.health(),
    receiveEstablished: receiver.receiveEstablished,
    receivingRetry: retry ? { error: retry.error, attempt: retry.attempt, nextRetryAt: retry.nextRetryAt } : null,
    stoppedByUser: receiver.stoppedByUser,
    pushHealth: receiver.pushEnabled ? { ...receiver.pushHealth } : null,
    receivingFailure: receiver.receivingFailure ?? null,
  };
}
