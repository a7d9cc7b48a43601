import type { RequestHandlers } from '../window-bridge/registry.js';
import { createStateMerge } from '../lib/application/account/connections-state.js';
import { createConnectionsService } from '../lib/application/account/connections.js';
import type { ServiceCall } from '../lib/contracts/account.js';
import { authorizationRequestData } from '../lib/domain/account/authorization-return.js';
import type { Accounts } from './account.js';
import type { Artifacts } from './artifacts.js';
import type { Ground } from './ground.js';
import type { OpenClaw } from './openclaw.js';
import type { Reception } from './reception.js';
import { createServiceCall } from './router/service-call.js';
import type { Runtimes } from './runtimes.js';
import type { Sources } from './sources.js';

interface Dependencies {
  ground: Ground;
  accounts: Accounts;
  artifacts: Artifacts;
  reception: Reception;
  openclaw: OpenClaw;
  sources: Sources;
  runtimes: Runtimes;
  // Built later.
  coordination: { readonly backgroundSignal: AbortSignal | undefined };
  desktop: { readonly canReturnFromBrowser: boolean };
}

/** The generic service call: some of its paths are answered on this computer, the others by the hosted service. */
export function composeRouter(needs: Dependencies) {
  const { ground, accounts, artifacts, reception, openclaw, sources, runtimes, coordination, desktop } = needs;
  const { account, preferences } = accounts;

  const connections = createConnectionsService({
    captureContext: () => accounts.contexts.capture(),
    active: () => !accounts.maintenanceActive(),
    gitlab: sources.gitlab.configure,
    runtimes: runtimes.configure,
    events: artifacts.queryEvents,
    route: (capabilities) => accounts.routes.ensure(capabilities, api),
    remote(context, endpoint, data, signal) {
      context.assertCurrent();
      const presentation = { locale: preferences.displayLocale(), openApp: desktop.canReturnFromBrowser };
      const body = authorizationRequestData(endpoint, data, presentation);
      const until = accounts.untilQuit(data === undefined ? 'reads' : 'changes', context.signal, signal);
      return accounts.authenticatedRequest(account.require(), endpoint, body, until);
    },
    merge: createStateMerge({
      profile: account.require,
      receivers: () => sources.receivers,
      deviceSources: reception.deviceSources,
    }),
    notifications: reception.reminders,
    sources: openclaw.rules.setSources,
    withCommand: (task) => ground.operations.run('platform-command', {}, task),
    log: ground.log,
  });
  const api: ServiceCall = createServiceCall(connections, reception.attachments(connections.request), ground.publish);
  const backgroundApi: ServiceCall = (endpoint, data, signal) => {
    const ended = coordination.backgroundSignal;
    return api(endpoint, data, signal && ended ? AbortSignal.any([signal, ended]) : (signal ?? ended));
  };

  return {
    api,
    /** For work that nobody waits for: a quit or an account change ends it. */
    backgroundApi,
    requests: { api: (endpoint, data) => api(endpoint, data) } satisfies Partial<RequestHandlers>,
  };
}

export type Router = ReturnType<typeof composeRouter>;
