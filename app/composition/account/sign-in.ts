/*
 * Builds the device routes and the browser sign-in on one device route store, so that both work
 * with the same stored device data. The routes take profile updates and session checks from the
 * account. The sign-in gets its client, its listener and its access to the desktop here, and
 * passes the resulting key to connect.
 */
import { hostname } from 'node:os';
import { createDeviceRoutes } from '../../lib/application/account/device-routes.js';
import { createOfficialAuthorization } from '../../lib/application/account/official-authorization.js';
import type { PreferencesService } from '../../lib/application/account/preferences.js';
import { createOfficialAuthorizationClient } from '../../lib/clients/account/official.js';
import type { AccountService } from '../../lib/contracts/account.js';
import { Failure } from '../../lib/contracts/failure.js';
import { accountBinding } from '../../lib/domain/account/account-identity.js';
import { authorizationProof, createAuthorizationListener } from '../../lib/host/account/authorization-listener.js';
import { createDeviceRouteStore } from '../../lib/host/account/device-route-store.js';
import type { Fetcher } from '../../lib/infrastructure/http.js';
import type { Ground } from '../ground.js';

interface Dependencies {
  ground: Ground;
  account: AccountService;
  preferences: PreferencesService;
  /** The official service has refused a call for maintenance. */
  interrupted(report: unknown): void;
  fetcher: Fetcher;
  /** Takes the key of a sign-in. */
  connect(token: string): Promise<unknown>;
  stopReceiver(): Promise<unknown>;
  showWindow(): void;
  canReturnFromBrowser(): boolean;
}

/** This computer as the official service knows it, and the sign-in in the browser that proves it. */
export function composeSignIn({
  ground,
  account,
  preferences,
  interrupted,
  fetcher,
  connect,
  ...desktop
}: Dependencies) {
  const { shell, app, build, places, secureStorage, publish, log } = ground;
  const store = createDeviceRouteStore({ root: places.root, secureStorage, log });
  const routes = createDeviceRoutes({
    account,
    accountBinding,
    updateProfile: account.update,
    verify: account.session.ensure,
    ensure: store.ensureDeviceRoute,
  });
  const officialLogin = createOfficialAuthorization({
    client: createOfficialAuthorizationClient({ origin: build.officialURL, fetcher, interrupted }),
    host: {
      locale: preferences.displayLocale,
      proof: authorizationProof,
      // A function, so that a listener is made when the sign-in asks for one, not once at
      // composition.
      listener: () =>
        createAuthorizationListener({
          connected() {
            // The window comes first, so that there is something to see when the application takes
            // the focus.
            desktop.showWindow();
            app.takeFocus();
          },
          openApp: desktop.canReturnFromBrowser,
          log,
        }),
      label: hostname,
      open: shell.openAddress,
      // The store is tied to the official address here; the sign-in supplies just the challenge.
      deviceProofs: (challenge) => store.resumeDeviceProofs(build.officialURL, challenge),
    },
    connect,
    stopReceiver: desktop.stopReceiver,
    assertAvailable() {
      // The account's own error code is passed on, so the user learns the actual reason and not a
      // general refusal.
      if (account.error) throw new Failure(account.error);
    },
    changed: () => publish('authorization.changed'),
    log,
  });
  return { routes, officialLogin };
}
