import type { ServiceStatus } from '../../contracts/desktop-status.js';
import { codeOf } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { createSerialQueue } from '../../domain/serial-queue.js';
import { acceptReport, unknownStatus } from '../../domain/account/service-status.js';
import { atomicJSON, readIfPresent } from '../../host/files.js';

interface MonitorDependencies {
  read: () => Promise<unknown>;
  changed: (status: ServiceStatus, previous: ServiceStatus) => void;
}

/** Follows the official service's maintenance status, from its own reports and from refused calls. */
export function createServiceMonitor({ read, changed }: MonitorDependencies) {
  let status = unknownStatus;
  let refusals = 0;
  let reading: Promise<void> | undefined;

  function observe(report: unknown): void {
    const next = acceptReport(status, report);
    if (!next) return;
    const previous = status;
    status = next;
    changed(next, previous);
  }

  async function readStatus() {
    const before = refusals;
    const report = await read();
    if (refusals === before) observe(report);
  }

  return {
    state: () => status,
    observe,

    /** A call was refused for maintenance. This outdoes a status read that is under way. */
    interrupted(report?: unknown): void {
      refusals++;
      const phase = (report as Partial<ServiceStatus> | null | undefined)?.phase;
      if (phase === 'maintenance') observe(report);
      else if (status.phase !== 'maintenance') {
        observe({ ...status, phase: 'maintenance', message: '', messages: null, endsAt: null });
      }
    },

    /** Never fails: without an answer the status stays as it is. */
    check(): Promise<void> {
      reading ??= readStatus()
        .catch(() => {})
        .finally(() => (reading = undefined));
      return reading;
    },
  };
}

interface ReactionDependencies {
  /** The copy that the next start begins with. */
  cacheFile: () => string;
  /** Whose maintenance it is: another service's says nothing. */
  origin: string;
  /** The maintenance concerns the account in use. */
  active: () => boolean;
  cancelAuthorization: () => void;
  /** Without recording a pause of the user's. */
  stopReceiver: () => Promise<unknown>;
  /** Called before there is a tray, too: the cached status is observed early. */
  updateTray: () => void;
  receiverChanged: () => void;
  /** A login that couldn't be verified meanwhile would look signed out until the next periodic check. */
  ended: () => void;
  log: Log;
}

/** What the application does about a change of the maintenance status. */
export function createMaintenanceReactions(deps: ReactionDependencies) {
  const { log } = deps;
  const writes = createSerialQueue();

  return {
    changed(status: ServiceStatus, previous: ServiceStatus): void {
      writes
        .add(() => atomicJSON(deps.cacheFile(), { ...status, origin: deps.origin }))
        .catch(() => void log('runtime', '维护状态缓存写入失败'));
      if (deps.active() && previous.phase !== 'maintenance') {
        deps.cancelAuthorization();
        deps
          .stopReceiver()
          .catch((error: unknown) => void log('runtime', '维护期间接收排空失败', { error: codeOf(error) }));
      }
      deps.updateTray();
      deps.receiverChanged();
      if (previous.phase === 'maintenance' && status.phase !== 'maintenance') deps.ended();
    },

    /** What the last run knew, for `observe`; nothing when that can't be read. */
    async cached(): Promise<unknown> {
      try {
        const { origin = deps.origin, ...status } = JSON.parse((await readIfPresent(deps.cacheFile())) ?? 'null');
        return origin === deps.origin ? status : null;
      } catch {
        return null;
      }
    },

    /** Resolves when the cache holds the latest status. */
    drain: () => writes.idle(),
  };
}
