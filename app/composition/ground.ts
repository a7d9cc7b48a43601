import { randomBytes } from 'node:crypto';
import { createChangeNotifications } from '../lib/application/coordination/change-notifications.js';
import {
  createOperationCoordinator,
  desktopOperationPolicy,
} from '../lib/application/coordination/operation-coordinator.js';
import { createPluginCallbacks } from '../lib/application/coordination/plugin-callbacks.js';
import { codeOf } from '../lib/contracts/failure.js';
import type { ProfileView } from '../lib/contracts/profile.js';
import { systemTimers } from '../lib/contracts/time.js';
import { accountBinding } from '../lib/domain/account/account-identity.js';
import { changeScope } from '../lib/domain/account/account-scope.js';
import { redact } from '../lib/domain/redact.js';
import { createLogger } from '../lib/host/activity-log.js';
import { readApplicationMetadata } from '../lib/host/application-files.js';
import { createQuittableVault } from '../lib/host/quittable-vault.js';
import { createSecureStorage } from '../lib/host/secure-storage.js';
import type { Shell } from '../shell/shell.js';
import { readBuild } from './ground/build.js';
import { createEnvironments } from './ground/environments.js';
import { createPlatformAddresses } from './ground/platform-addresses.js';
import { createLocations } from './ground/locations.js';
import { secretsOf } from './ground/secrets.js';
import type { Surroundings } from './ground/surroundings.js';

interface Dependencies {
  shell: Shell;
  surroundings: Surroundings;
  // Built later.
  accounts: {
    readonly profile: ProfileView | null;
    readonly revision: number;
    readonly epoch: number;
    readonly offeredKey: string | undefined;
  };
  desktop: { readonly quitRequested: boolean; readonly quitting: boolean };
}

/** What every part of the application stands on. */
export function composeGround({ shell, surroundings, accounts, desktop }: Dependencies) {
  const { app } = shell;
  const metadata = readApplicationMetadata(app.applicationFolder);
  const build = readBuild(app, metadata, surroundings);
  app.name = 'Tavirn';
  if (build.testData) app.dataFolder = build.testData;

  const profile = () => accounts.profile;
  const places = createLocations(app, build.testData, profile);
  const secrets = () => [...secretsOf(profile()), accounts.offeredKey];
  const scope = () => changeScope(profile(), accounts.revision, accounts.epoch);
  const { publish, subscribe } = createChangeNotifications({ scope, streamId: randomBytes(16).toString('hex') });

  const operations = createOperationCoordinator({ policy: desktopOperationPolicy });
  const vault = createQuittableVault({ vault: shell.vault, quitRequested: () => desktop.quitRequested });

  return {
    shell,
    app,
    surroundings,
    platform: surroundings.platform,
    metadata,
    build,
    places,
    environments: createEnvironments({
      packaged: app.packaged,
      surroundings,
      profile,
      quitRequested: () => desktop.quitRequested,
      now: Date.now,
    }),
    operations,
    withPluginCallback: createPluginCallbacks({ operations, timers: systemTimers }),
    ...createPlatformAddresses(build.platforms, shell.fetch),
    secureStorage: createSecureStorage(vault, surroundings.platform),
    /** Ends the wait for the keyring's password soon. */
    interrupt: vault.interrupt,
    log: createLogger(places.diagnosticRoot, secrets),
    secrets,
    /** Removes every secret of the account from a text that leaves the process. */
    clean: (error: unknown) => redact(codeOf(error), secrets()),
    publish,
    subscribe,
    profile,
    /** The current account, login revision and epoch as one text. */
    changeScope: scope,
    /** Names the current account. */
    accountBinding: () => accountBinding(profile()),
    quitRequested: () => desktop.quitRequested,
    /** A quit was requested, or an update is being installed. */
    leaving: () => desktop.quitRequested || desktop.quitting,
  };
}

export type Ground = ReturnType<typeof composeGround>;
