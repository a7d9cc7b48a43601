import { createMaintenanceReactions, createServiceMonitor } from '../../lib/application/account/service-monitor.js';
import { createServiceMaintenanceClient } from '../../lib/clients/account/official.js';
import { Failure } from '../../lib/contracts/failure.js';
import type { ProfileView } from '../../lib/contracts/profile.js';
import { cancelledBy } from '../../lib/infrastructure/http.js';
import type { Ground } from '../ground.js';
import { createServiceRequest } from './service-request.js';

interface Dependencies {
  ground: Ground;
  profile(): ProfileView | null;
  cancelAuthorization(): void;
  stopReceiver(): Promise<unknown>;
  updateTray(): void;
  maintenanceEnded(): void;
}

/** For the service to confirm a change while the application quits. */
const changePatience = 5000;

/** Every call to a hosted service, how long a quit waits for it, and the maintenance of the official one. */
export function composeHostedService({ ground, profile, maintenanceEnded, ...reactions }: Dependencies) {
  const { build, places, publish, log } = ground;
  let waiting = { reads: new AbortController(), changes: new AbortController() };
  const untilQuit = (kind: keyof typeof waiting, ...signals: (AbortSignal | undefined)[]) =>
    AbortSignal.any([waiting[kind].signal, ...signals.filter((signal) => signal !== undefined)]);

  const isOfficial = () => (profile()?.baseURL ?? build.officialURL) === build.officialURL;
  const maintenanceActive = () => isOfficial() && maintenance.state().phase === 'maintenance';
  const onMaintenance = createMaintenanceReactions({
    cacheFile: places.statusFile,
    origin: build.officialURL,
    active: maintenanceActive,
    ...reactions,
    receiverChanged: () => publish('receiver.changed'),
    ended: maintenanceEnded,
    log,
  });
  const maintenance = createServiceMonitor({
    read: createServiceMaintenanceClient({
      origin: build.officialURL,
      fetcher: (...call) => cancelledBy(untilQuit('reads'))(...call),
    }).read,
    changed: onMaintenance.changed,
  });

  return {
    request: createServiceRequest(build.officialURL, maintenance),
    isOfficial,
    maintenance,
    maintenanceActive,
    readCachedMaintenance: async () => maintenance.observe(await onMaintenance.cached()),
    untilQuit,
    /** A quit doesn't wait for answers that nobody will read, and not long for a change to be confirmed. */
    interrupt() {
      const { reads, changes } = waiting;
      waiting = { reads: new AbortController(), changes: new AbortController() };
      const reason = new Failure('application_is_quitting');
      reads.abort(reason);
      setTimeout(() => changes.abort(reason), changePatience).unref();
    },
    drain: onMaintenance.drain,
  };
}
