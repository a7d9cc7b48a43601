/*
 * Hands out one device identity for each combination of account binding, device credential and
 * epoch. A call is answered from `cached`, joins the run in `resolving`, or starts `resolve`,
 * which gives the injected `ensure` callbacks that check the account around each step. The device
 * id and public key reach the profile before the identity is cached, so a failed run leaves no
 * entry and the next call starts over.
 */
import type { AccountService, Capabilities, LoginSession, ServiceCall } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { ProfileView, UpdateProfile } from '../../contracts/profile.js';
import type { BindRequest, DeviceRouteIdentity } from '../../host/account/device-route-store.js';

interface Dependencies {
  account: Pick<AccountService, 'epoch' | 'profile'>;
  accountBinding: (profile: ProfileView | null) => string;
  updateProfile: UpdateProfile;
  ensure: (request: BindRequest) => Promise<DeviceRouteIdentity>;
  verify: LoginSession['ensure'];
}

/** The one device route of the current account, made and bound on first use. */
export function createDeviceRoutes({ account, accountBinding, updateProfile, ensure, verify }: Dependencies) {
  let cached: { key: string; identity: DeviceRouteIdentity } | undefined;
  let resolving: { key: string; identity: Promise<DeviceRouteIdentity> } | undefined;

  async function resolve(key: string, caps: Capabilities, send: ServiceCall): Promise<DeviceRouteIdentity> {
    const { profile, epoch } = account;
    if (!profile) throw new Failure('service_not_connected');
    const binding = accountBinding(profile);
    const assertCurrent = () => {
      if (account.epoch !== epoch || accountBinding(account.profile) !== binding) {
        throw new Failure('selected_service_or_space_changed');
      }
    };
    const patch = async (change: Pick<ProfileView, 'deviceId' | 'routePublicKey'>) => {
      const names = Object.keys(change) as (keyof typeof change)[];
      // Without a difference nothing is stored, so confirming a known route causes no profile
      // update.
      const news = names.some((name) => account.profile?.[name] !== change[name]);
      // The change is applied to the latest profile, so other fields keep their newest values, and
      // the guard stops it if the account has moved on meanwhile.
      if (news) await updateProfile((latest) => ({ ...latest, ...change }), assertCurrent);
      assertCurrent();
    };

    const identity = await ensure({
      profile,
      caps,
      async send(endpoint, data) {
        assertCurrent();
        const answer = await send(endpoint, data);
        // The account may change while the answer is on its way, and `ensure` must not go on with
        // it then.
        assertCurrent();
        return answer;
      },
      async save(deviceId) {
        assertCurrent();
        // The profile carries the new device id before the login is verified, so the verification
        // concerns the id that will be used.
        await patch({ deviceId });
        await verify();
        assertCurrent();
      },
    });
    assertCurrent();
    await patch({ deviceId: identity.device, routePublicKey: identity.publicKey.x });
    cached = { key, identity };
    return identity;
  }

  return {
    /** `send` is the caller's own way to the service. */
    ensure(caps: Capabilities, send: ServiceCall): Promise<DeviceRouteIdentity> {
      // The epoch is part of the key, so a new epoch misses the cache even when the binding is the
      // same.
      const key = [accountBinding(account.profile), caps.deviceCredential, account.epoch].join('|');
      if (cached?.key === key) return Promise.resolve(cached.identity);
      if (resolving?.key === key) return resolving.identity;
      const identity = resolve(key, caps, send).finally(() => {
        // A run for another key may have taken the slot, and this one must not clear it.
        if (resolving?.identity === identity) resolving = undefined;
      });
      resolving = { key, identity };
      return identity;
    },

    reset(): void {
      cached = undefined;
    },
  };
}
