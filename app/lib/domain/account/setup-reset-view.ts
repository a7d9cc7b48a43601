import type { ProfileView } from '../../contracts/profile.js';

type ResetConnection = Omit<ProfileView, 'key' | 'mode'>;

/** What a setup reset leaves of a profile: the account and the device, everything else as on the first day. */
export function freshConnection({ baseURL, spaceId, accountId, deviceId }: ProfileView): ResetConnection {
  return {
    baseURL,
    spaceId,
    ...(accountId ? { accountId } : {}),
    deviceId,
    agent: '',
    agentVersion: '',
    integration: { installed: false },
    onboardingComplete: false,
    setupPrepared: false,
    paused: true,
    integrationFence: true,
    localReset: true,
    notificationsReset: true,
  };
}

/** The service's state as this device shows it: after a setup reset the reminder settings count as unset. */
export function deviceSnapshot<State>(
  state: State,
  profile: Pick<ProfileView, 'notificationsReset' | 'localNotificationContact'>,
): State {
  if (!profile.notificationsReset) return state;
  return { ...state, default_contact: profile.localNotificationContact ?? '', notifications_enabled: false };
}
