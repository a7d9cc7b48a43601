import { createNotificationIntake } from '../../lib/application/reception/signals/notification-intake.js';
import { createSignalAttachments } from '../../lib/application/reception/signals/signal-attachments.js';
import { createSignalCapabilities } from '../../lib/application/reception/signals/signal-capabilities.js';
import { createSignalPull } from '../../lib/application/reception/signals/signal-pull.js';
import { createSignalReception } from '../../lib/application/reception/signals/signal-reception.js';
import { createShareIntake } from '../../lib/application/reception/signals/signal-share.js';
import { createScreenshotClient } from '../../lib/clients/reception/signal-screenshot.js';
import type { ServiceCall } from '../../lib/contracts/account.js';
import { codeOf } from '../../lib/contracts/failure.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { pluginError } from '../../lib/domain/openclaw/plugin-errors.js';
import { connectSignalSocket } from '../../lib/host/reception/signal-socket.js';
import { readMacNotifications } from '../../lib/host/sources/notifications/mac-notifications.js';
import { readPhoneNotifications } from '../../lib/host/sources/notifications/phone-notifications.js';
import { notificationFailure, notificationPaths } from '../../lib/host/sources/notifications/system-notifications.js';
import { clearSignalHistory } from '../../lib/repositories/reception/signal-inbox.js';
import type { Accounts } from '../account.js';
import type { Ground } from '../ground.js';

export interface SignalNeeds {
  ground: Ground;
  accounts: Accounts;
  // Built later.
  coordination: { receptionScope(): string; trigger(job: string): Promise<void> };
  desktop: { confirm(question: { title: string; message: string; detail: string; yes: string }): Promise<boolean> };
}

const privacySettings = 'x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles';

/** The signal inbox, and what fills it: the hosted service, the notifications of this computer, and shares. */
export function composeSignals({ ground, accounts, coordination, desktop }: SignalNeeds) {
  const { shell, places, operations, publish, log } = ground;
  const { account, session, authenticatedRequest } = accounts;
  const request: ServiceCall = (...call) => authenticatedRequest(account.require(), ...call);
  const screenshot = createScreenshotClient({ fetcher: ground.platformFetch });
  const inbox = {
    captureContext: () => accounts.contexts.capture(),
    inboxFile: places.signalFile,
    publish,
  };

  const capabilities = createSignalCapabilities({
    changeScope: ground.changeScope,
    request,
    deviceRoute: accounts.routes.ensure,
  });
  const reception = createSignalReception({
    scope: () => coordination.receptionScope(),
    capabilities: capabilities.read,
    receive: createSignalPull({ ...inbox, statePath: places.statePath, authenticatedRequest, screenshot, log }),
    connect: (callbacks) =>
      connectSignalSocket({
        ...callbacks,
        ticket: (signal) => request('/api/v1/push-ticket', { signalPushVersion: 1 }, signal),
      }),
    report(source, error) {
      if (codeOf(error) === 'device_disabled') return;
      void log('events', '来源收件未完成', { source, error: pluginError(error) });
    },
  });
  const stores = notificationPaths(ground.surroundings.home);
  const notifications = createNotificationIntake({
    ...inbox,
    platform: ground.platform,
    sources: {
      'mac-notifications': async (options) => (await readMacNotifications(stores.mac, options)).records,
      'iphone-notifications': async (options) => (await readPhoneNotifications(stores.iphone, options)).records,
    },
    failure: notificationFailure,
    openPermissions: () => shell.openAddress(privacySettings),
    collect: () => coordination.trigger('deviceNotifications'),
  });

  return {
    reception,
    notifications,
    forgetCapabilities: capabilities.forget,
    attachments: (request: ServiceCall) => createSignalAttachments({ ...inbox, request, screenshot }),
    async clear(owner: ProfileView, options: { preservePending: boolean }) {
      clearSignalHistory(places.signalFile(owner), options);
    },
    handleShare: createShareIntake({
      ...inbox,
      available: () => session.state.connected && !operations.connectionBusy && !ground.quitRequested(),
      confirm: (detail) =>
        desktop.confirm({ title: '保存到 Tavirn', message: '保存这条系统分享？', detail, yes: '保存' }),
    }),
  };
}
