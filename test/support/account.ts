import { randomBytes } from 'node:crypto';
import { onTestFinished } from 'vitest';
import { createAccountContexts } from '../../app/lib/application/account/account-context.js';
import { createAccountService, type Dependencies } from '../../app/lib/application/account/account-session.js';
import { createTavirnClient } from '../../app/lib/clients/tavirn.js';
import { request } from '../../app/lib/clients/transport.js';
import type { ReservedOperation } from '../../app/lib/contracts/operations.js';
import { serviceOrigin } from '../../app/lib/domain/account/service-address.js';
import { createAccountFiles } from '../../app/lib/host/account/account-files.js';
import { createSetupReset } from '../../app/lib/host/account/setup-reset.js';
import { createSecureStorage } from '../../app/lib/host/secure-storage.js';
import { startService } from '../../service/server.js';
import { temporaryFolder } from './temporary.js';
import { testVault } from './vault.js';

export async function localService() {
  const service = await startService();
  onTestFinished(service.stop);
  return service;
}

interface Options {
  root?: string;
  vault?: ReturnType<typeof testVault>;
  allowSelf?: boolean;
  lifecycle?: Partial<Dependencies['lifecycle']>;
}

/** The account core as the application builds it, over real files. `events` tells which hooks ran. */
export function accountCore({
  root = temporaryFolder(),
  vault = testVault(),
  allowSelf = true,
  lifecycle,
}: Options = {}) {
  const events: string[] = [];
  const state = { quitting: false, storageBlocked: false };
  const note = (event: string) => () => void events.push(event);
  const log = Object.assign(
    async (_module: string, message: string, details?: Record<string, unknown>) =>
      void events.push(`log ${message} ${JSON.stringify(details ?? {})}`),
    { prune: async () => {}, clear: async () => {}, idle: async () => {} },
  );

  const secureStorage = createSecureStorage(vault);
  const reset = createSetupReset({
    root: () => root,
    openClawDirectory: () => root,
    clearHistoryView: async () => {},
    clearStoredHistory: () => {},
  });
  const files = createAccountFiles({ root: () => root, secureStorage, reset: reset.resetLocalFiles, log });

  const account = createAccountService({
    files,
    client: {
      validateOrigin: (address) => serviceOrigin(address, true),
      capabilities: (login) => request(login.baseURL, login.key, '/api/v1/capabilities', undefined, login.deviceId),
      summary: (login) => request(login.baseURL, login.key, '/api/v1/account'),
      pauseDevice: async () => {},
    },
    lifecycle: {
      reserve(kind) {
        events.push(`reserve ${kind}`);
        const release: ReservedOperation = Object.assign(note(`release ${kind}`), {
          prepare: async () => account.drain(),
        });
        return release;
      },
      allowTrustedCallback: () => false,
      assertRecoverable: () => {},
      storageBlocked: () => state.storageBlocked,
      quitting: () => state.quitting,
      started: async () => {},
      cancelAuthorization: note('cancel authorization'),
      startAuthorization: note('start scheduler'),
      connecting: () => {},
      introduce: async () => {},
      drain: async () => {},
      loaded: (profile) => void events.push(`loaded ${profile?.accountId ?? profile?.mode ?? 'nothing'}`),
      connected: note('connected'),
      reset: () => {},
      cleared: note('cleared'),
      invalidated: note('invalidated'),
      ...lifecycle,
    },
    presentation: {
      changed: note('changed'),
      clearAvatar: () => {},
      clearSession: async () => {},
      status: async () => 'status',
      restart: note('restart'),
    },
    log,
    newDeviceId: () => randomBytes(16).toString('hex'),
    allowSelf,
  });

  const contexts = createAccountContexts({
    requireAccount: account.require,
    epoch: () => account.epoch,
    revision: () => account.session.state.revision,
    isCurrent: account.session.isCurrent,
    signal: () => account.signal,
  });
  const client = createTavirnClient({
    session: account.session,
    epoch: () => account.epoch,
    assertAvailable: () => {},
    send: request,
  });
  return { root, vault, state, events, files, account, contexts, client, secureStorage };
}
