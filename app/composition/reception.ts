/*
 * Puts together the signal inbox, the reminders, the Bridge's receiver and the preparation of the
 * set-up, and offers them as one part with its requests. Signals come first because the receiver
 * takes their reception; the reminders and the receiver need each other, so the reminders get the
 * receiver through a function. The set-up then uses the finished receiver to start it and to
 * notice restarts. Requests that change settings mostly run as named operations, while reads of
 * the status go straight through.
 */
import type { RequestHandlers } from '../window-bridge/registry.js';
import { receiverStatus } from '../lib/application/reception/receiver/receiver-status.js';
import { createSetupPreparation } from '../lib/application/reception/receiver/setup-preparation.js';
import type { DesktopStatus } from '../lib/contracts/desktop-status.js';
import { Failure } from '../lib/contracts/failure.js';
import type { RulesPolicy } from '../lib/contracts/openclaw/rules.js';
import { integrationReady } from '../lib/domain/openclaw/integration.js';
import { composeReceiver, type ReceiverNeeds } from './reception/receiver.js';
import { composeReminders, type ReminderNeeds } from './reception/reminders.js';
import { composeSignals, type SignalNeeds } from './reception/signals.js';

interface Dependencies extends ReceiverNeeds, SignalNeeds {
  // Built later.
  openclaw: ReceiverNeeds['openclaw'] & {
    /**
     * Narrower than the whole rules service: the set-up reads providers and rules, and calls
     * `query` without an input, which means reading.
     */
    readonly rules: { query(): Promise<Pick<RulesPolicy, 'providers' | 'rules'>> };
  };
  sources: ReceiverNeeds['sources'] & ReminderNeeds['sources'];
  runtimes: ReceiverNeeds['runtimes'] & { readonly agent: string };
  desktop: ReceiverNeeds['desktop'] & SignalNeeds['desktop'];
  coordination: ReceiverNeeds['coordination'] &
    SignalNeeds['coordination'] & { canPrepareSetup(): boolean; currentStatus(): DesktopStatus };
}

/** Feedback on its way in: the Bridge that delivers it, the signal inbox, reminders, and the set-up that starts it all. */
export function composeReception(needs: Dependencies) {
  const { ground, accounts, openclaw, sources, runtimes, router, coordination } = needs;
  const { operations } = ground;
  const signals = composeSignals(needs);
  // `bridge` is declared in the next statement, so the function may be called only after that.
  // Reading `bridge.receiver` directly here would throw.
  const reminders = composeReminders({ ground, accounts, router, sources, receiver: () => bridge.receiver });
  // The written type is needed because the reminders mention `bridge` and `bridge` takes their
  // `sending`; the compiler can't infer a type that depends on itself.
  const bridge: ReturnType<typeof composeReceiver> = composeReceiver({
    ...needs,
    signalReception: signals.reception,
    notifications: reminders.sending,
  });
  const { receiver } = bridge;
  const setup = createSetupPreparation({
    // The guard made from this context later protects `savePrepared` against a change of account.
    captureContext: () => accounts.contexts.capture(),
    state: () => router.backgroundApi('/api/v1/state'),
    agents: (records) => runtimes.summary(records),
    capabilities: () => router.backgroundApi('/api/v1/capabilities'),
    // Looks for OpenClaw anew only on request, and before the status is asked, so that the status
    // can reflect what was found. An integration that isn't ready ends the preparation with an
    // error.
    async inspectOpenClaw(detect) {
      if (detect) await runtimes.access.detect();
      const integration = await openclaw.integration.execute({ action: 'status' });
      if (!integrationReady({ agent: runtimes.agent, integration })) throw new Failure('openclaw_integration_required');
    },
    rules: () => openclaw.rules.query(),
    // Changes this one flag and keeps the rest of the profile as it is at the time of the update.
    savePrepared: (_context, guard) =>
      accounts.account.update((profile) => ({ ...profile, setupPrepared: true }), guard),
    // Passes no argument, whereas the window's `start` request passes `manual` as true by default.
    startReceiver: () => receiver.start(),
    status: () => coordination.currentStatus(),
    // A function rather than a value, so that the set-up can compare the revision before and after
    // a wait.
    receiverRevision: () => receiver.receiverStartRevision,
    canRun: () => coordination.canPrepareSetup(),
  });

  return {
    receiver,
    commands: bridge.commands,
    signals: signals.reception,
    attachments: signals.attachments,
    setup,
    reminders: reminders.settings,
    // A getter, since the value changes after composition. Copying this object with a spread or
    // through `joined` reads it once and freezes the answer.
    get sendingReminders() {
      return reminders.active;
    },
    get capabilities() {
      return receiver.deviceCapabilities;
    },
    stop: receiver.stop,
    fenceDeletion: bridge.fenceDeletion,
    clearSignalHistory: signals.clear,
    forgetSignalCapabilities: signals.forgetCapabilities,
    syncReminderLocale: reminders.syncLocale,
    receiveDeviceNotifications: signals.notifications.receive,
    deviceSources: signals.notifications.connections,
    handleShare: signals.handleShare,
    readBridgeVersion: bridge.readVersion,
    // Made anew at each call from the receiver, the current profile and the version last read from
    // the Bridge.
    status: () => ({ ...receiverStatus(receiver, ground.profile()), bridgeVersion: bridge.version }),
    requests: {
      // The defaults matter: a request without an argument counts as started by hand, and a stop
      // without one is remembered.
      start: (manual = true) => receiver.start(manual),
      stop: (remember = true) => receiver.stop(remember),
      reconnectReceiver: receiver.reconnectReceiver,
      completeSetup: (input) => operations.run('setup', {}, () => setup.execute(input)),
      deliveryMigration: bridge.admin.migrateDelivery,
      resolve: bridge.admin.resolve,
      feishu: (input) => operations.run('notification-legacy', {}, () => reminders.settings.legacy(input)),
      // Asking for the status mustn't wait behind a change of settings, so it skips the operation.
      // A missing input isn't a status request and runs as `notification-settings`.
      notifications(input) {
        const execute = () => reminders.settings.execute(input);
        return input?.action === 'status' ? execute() : operations.run('notification-settings', {}, execute);
      },
      deviceNotifications: signals.notifications.execute,
    } satisfies Partial<RequestHandlers>,
  };
}

export type Reception = ReturnType<typeof composeReception>;
