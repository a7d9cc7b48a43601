/*
 * Runs the setup of one brand's receiver app on top of the general authorization service, to which
 * it supplies account state, exclusive access and network calls. A request captures the account,
 * lets the service execute the input, adds a QR code where one is needed, and confirms that the
 * account is still the same before answering. Changes to the connection take a lease and stop all
 * collections first, then start collection again whatever the outcome. Failure codes leave under
 * the brand's own name.
 */
import {
  createPlatformAuthorizationService,
  type AuthorizationContext,
} from '../../../lib/application/sources/feishu/platform-authorization.js';
import type { Reconfigure } from '../../../lib/application/sources/feishu/platform-reconfiguration.js';
import type { FeishuReferenceReceiver } from '../../../lib/application/sources/feishu/reference-receiver.js';
import { checkCredentials } from '../../../lib/clients/sources/feishu/open-api.js';
import { createRegistrationClient } from '../../../lib/clients/sources/feishu/registration.js';
import { codeOf, Failure } from '../../../lib/contracts/failure.js';
import type { OperationLease } from '../../../lib/contracts/operations.js';
import type { ReceiverAppInput, ReceiverAppState } from '../../../lib/contracts/sources/receiver-apps.js';
import { createSteadyClock, systemTimers } from '../../../lib/contracts/time.js';
import type { DocumentProvider } from '../../../lib/domain/sources/feishu/provider.js';
import { qrCode } from '../../../lib/host/sources/qr-code.js';
import { cancelledBy } from '../../../lib/infrastructure/http.js';
import type { SourceNeeds } from '../needs.js';

interface Dependencies {
  needs: SourceNeeds;
  provider: DocumentProvider;
  receiver: FeishuReferenceReceiver;
  reconfigure: Reconfigure;
}

/** The user's own app on one brand: how it comes, and how it goes. */
export function composeReceiverApp({ needs, provider, receiver, reconfigure }: Dependencies) {
  const { ground, accounts, storage, reception, collections, router, coordination } = needs;
  const { operations, platformFetch } = ground;
  const { account, contexts } = accounts;
  // The profile key for an unfinished registration: 'lark' gives 'larkRegistration'. The same key
  // is used for reading, saving and the begun check.
  const registration = `${provider}Registration` as const;

  function captureContext(): AuthorizationContext {
    const context = contexts.capture((profile) => ({
      pending: profile[registration],
      application: profile[provider],
      notificationsReset: profile.notificationsReset,
    }));
    return {
      ...context,
      // Undefined means leave the field alone, while null is written. Saving { pending: null }
      // therefore clears the registration and keeps the application. The account check goes along
      // with the update, so that the change stays tied to the captured account.
      save: ({ application, pending, localReset }) =>
        account.update(
          (profile) => ({
            ...profile,
            ...(application !== undefined && { [provider]: application }),
            ...(pending !== undefined && { [registration]: pending }),
            ...(localReset !== undefined && { localReset }),
          }),
          context.assertCurrent,
        ),
    };
  }

  async function withChange(
    { assertCurrent }: { assertCurrent(): void },
    task: (lease: OperationLease) => Promise<void>,
  ): Promise<void> {
    // The order decides which failure is reported when several apply: a changed account comes
    // first, then quitting, then a busy connection, then active registrations.
    const assertAvailable = () => {
      assertCurrent();
      if (ground.quitRequested()) throw new Failure('application_is_quitting');
      if (operations.connectionBusy) throw new Failure('connection_operation_in_progress');
      if (operations.activeRegistrations > 0) throw new Failure('channel_operation_in_progress');
    };
    // Taken outside the try block. If the lease is refused, nothing has been stopped yet, so the
    // restart in the finally block must not run.
    const lease = operations.acquire('platform-authorization', { assertAvailable });
    try {
      await collections.stop();
      // Stopping the collections takes time, and the account may change meanwhile. Without this
      // second check the task could run for an account that is no longer current.
      assertCurrent();
      await task(lease);
    } finally {
      // Also reached when stopping or the task throws. The lease is given back before collection
      // starts again, so the restart doesn't happen while this operation still holds it.
      lease();
      void storage.maintenance.capture();
      reception.receiver.startLocalCollection();
    }
  }

  const steady = createSteadyClock();
  const service = createPlatformAuthorizationService({
    provider,
    captureContext,
    withChange,
    connection: {
      // The account is looked up on each call, not kept from composition, so state and
      // verification follow whoever is signed in.
      state: () => receiver.publicState(account.require()),
      verify: (signal) => receiver.verify(account.require(), signal),
      reconfigure,
    },
    // Wrapped in a function because the router is built later; nothing is asked of it during
    // composition.
    capabilities: () => router.backgroundApi('/api/v1/capabilities'),
    notifySettings: (enabled) => router.api('/api/v1/connections/feishu/notifications', { enabled }),
    validateCredentials: (credentials, signal) =>
      checkCredentials(credentials, cancelledBy(signal, platformFetch), provider),
    changed: () => ground.publish('connections.changed', provider),
    begun: () => Boolean(account.profile?.[registration]),
    canRun: () => coordination.canAuthorizePlatforms(),
    registration: createRegistrationClient(platformFetch, steady),
    timers: systemTimers,
    steady,
  });

  async function request(input?: ReceiverAppInput): Promise<ReceiverAppState> {
    // Captured before the first wait and checked again after the QR code is made, so one account's
    // state isn't handed to a window that now shows another.
    const { assertCurrent } = contexts.capture();
    const state = await service.execute(input);
    // Without a pending registration or an address, the qr key is left out altogether instead of
    // being present and undefined.
    const qr = state.pending && state.verificationURL ? { qr: await qrCode(state.verificationURL) } : {};
    assertCurrent();
    return { ...state, ...qr };
  }

  /** The codes are Feishu's, in whichever brand they happen. */
  const named = (code: string) => code.replaceAll('feishu', provider);

  return {
    start: service.start,
    stop: service.stop,
    async request(input?: ReceiverAppInput): Promise<ReceiverAppState> {
      // Only a Failure gets its code renamed, with the original kept as its cause. Other errors
      // pass through unchanged. For lark, each 'feishu' in the code becomes 'lark'; for feishu the
      // text stays as it was.
      const state = await request(input).catch((error: unknown) => {
        throw error instanceof Failure ? new Failure(named(codeOf(error)), { cause: error }) : error;
      });
      return { ...state, authorizationError: named(state.authorizationError) };
    },
  };
}
