import type { RequestHandlers } from '../bridge/registry.js';
import { receiverStatus } from '../lib/application/reception/receiver-status.js';
import { codeOf } from '../lib/contracts/failure.js';
import * as standIn from '../stand-ins/index.js';
import type { Accounts } from './accounts.js';
import type { Artifacts } from './artifacts.js';
import type { Ground } from './ground.js';

interface Needs {
  ground: Ground;
  accounts: Accounts;
  artifacts: Artifacts;
}

/** Feedback on its way in: the Bridge that delivers it, the signal inbox, reminders, and the set-up that starts it all. */
export function composeReception({ ground, accounts }: Needs) {
  const { operations, publish, log } = ground;
  const receiver = standIn.createReceiverService({ notifyReceiverChanged: () => publish('receiver.changed') });
  const signals = standIn.createSignalReception();
  const setup = standIn.createSetupPreparation();
  const reminders = standIn.createNotificationSettings();
  const executionHost = standIn.createExecutionAdminHost();
  const executionAdmin = standIn.createExecutionAdmin();
  let bridgeVersion = '';

  accounts.follow({
    connecting: receiver.clearCapabilities,
    connected: () => receiver.resetLogin(false),
    reset: standIn.resetReminders,
    cleared() {
      receiver.reportError('');
      receiver.resetLogin(true);
    },
    invalidated: () => receiver.reportError('login_required'),
  });

  return {
    receiver,
    signals,
    setup,
    reminders,
    sendingReminders: false,
    get capabilities() {
      return receiver.deviceCapabilities;
    },
    stop: receiver.stop,
    fenceDeletion: standIn.fenceDeletion,
    clearSignalHistory: standIn.clearSignalHistory,
    forgetSignalCapabilities: standIn.forgetSignalCapabilities,
    syncReminderLocale: standIn.syncReminderLocale,
    receiveDeviceNotifications: standIn.receiveDeviceNotifications,
    handleShare: standIn.handleMacShare,
    async readBridgeVersion() {
      bridgeVersion = await executionHost.version().catch((error: unknown) => {
        void log('bridge', '无法读取 Bridge 版本', { error: codeOf(error) });
        return '';
      });
    },
    status: () => ({ ...receiverStatus(receiver, ground.profile()), bridgeVersion }),
    requests: {
      start: (manual = true) => receiver.start(manual),
      stop: (remember = true) => receiver.stop(remember),
      reconnectReceiver: receiver.reconnectReceiver,
      completeSetup: (input) => operations.run('setup', {}, () => setup.execute(input)),
      deliveryMigration: executionAdmin.migrateDelivery,
      resolve: executionAdmin.resolve,
      feishu: (input) => operations.run('notification-legacy', {}, () => reminders.legacy(input)),
      notifications(input) {
        const execute = () => reminders.execute(input);
        return input?.action === 'status' ? execute() : operations.run('notification-settings', {}, execute);
      },
      deviceNotifications: standIn.deviceNotifications,
    } satisfies Partial<RequestHandlers>,
  };
}

export type Reception = ReturnType<typeof composeReception>;
