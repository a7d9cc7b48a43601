/*
 * Settles single tasks by hand and moves delivery from the service to this computer. Both
 * operations run inside `withChange` and capture the account's context first; they check it again
 * after waits, so that they don't go on for an account that is no longer selected. A resolution
 * goes to the service, the running receiver or the host, depending on where the task is recorded
 * and whether the Bridge runs.
 */
import type { AccountContext, ServiceCall } from '../../../contracts/account.js';
import { Failure } from '../../../contracts/failure.js';
import type { OperationLease } from '../../../contracts/operations.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { DeliveryMode } from '../../../contracts/reception/receiving.js';
import { supportsVersion } from '../../../domain/version.js';
import type { ExecutionAdminHost, ResolutionAction } from '../../../host/reception/execution-admin.js';

type Owner = Pick<ProfileView, 'baseURL' | 'spaceId' | 'deviceId' | 'feishu'>;
type Context = AccountContext<Owner> & { /** `bridge.json` of the account. */ readonly file: string };

interface Dependencies {
  captureContext(): Context;
  host: Pick<ExecutionAdminHost, 'journal' | 'resolve' | 'savedConfig'>;
  receiver: {
    running(): boolean;
    stop(lease: OperationLease): Promise<unknown>;
    resolve(task: string, action: ResolutionAction): Promise<{ ok: true }>;
  };
  remote: ServiceCall;
  /** This computer delivers from now on. */
  saveDelivery(context: Context): Promise<unknown>;
  version(): string;
  withChange<Result>(name: string, task: (lease: OperationLease) => Promise<Result>): Promise<Result>;
}

/** What the user decides by hand about deliveries. */
export function createExecutionAdmin(deps: Dependencies) {
  const { host, receiver, remote } = deps;

  async function resolve(task: unknown, action: unknown): Promise<{ ok: true }> {
    // The task becomes part of a URL path below, so the empty string and anything with a slash or
    // dot, such as `../task`, is refused.
    const valid = typeof task === 'string' && /^[A-Za-z0-9_-]+$/.test(task) && (action === 'ack' || action === 'fail');
    if (!valid) throw new Failure('invalid_resolution');
    const { file, owner, assertCurrent } = deps.captureContext();
    const journal = await host.journal(file, task);
    assertCurrent();
    if (!journal) {
      await remote(`/api/v1/dispatches/${task}/resolve`, { action });
      assertCurrent();
      return { ok: true };
    }
    // A running Bridge resolves its own tasks; reminders are the exception and need receiving to
    // be paused first.
    if (receiver.running()) {
      if (journal === '.notifications') throw new Failure('pause_before_resolving');
      return receiver.resolve(task, action);
    }
    const saved = await host.savedConfig(file);
    assertCurrent();
    const sameDevice = saved.device_id === owner.deviceId && saved.space_id === owner.spaceId;
    // The service address must match in any case. Device and space count only for handoff version
    // 2: a file with version 1 and another device id still passes.
    if (saved.url !== owner.baseURL || (saved.handoff_version === 2 && !sameDevice)) {
      throw new Failure('selected_service_or_space_changed');
    }
    return host.resolve(file, task, action);
  }

  async function migrateDelivery(lease: OperationLease): Promise<DeliveryMode> {
    const context = deps.captureContext();
    const { feishu } = context.owner;
    const step = async (data?: object) => {
      const answer = await remote('/api/v1/delivery-mode', data);
      context.assertCurrent();
      return answer;
    };
    // Checked before the stop, so that a missing Feishu setup doesn't interrupt receiving.
    if (!feishu) throw new Failure('feishu_not_configured');
    await receiver.stop(lease);
    context.assertCurrent();
    const caps = await remote('/api/v1/capabilities');
    if (!supportsVersion(deps.version(), caps.minimumDesktopVersion)) throw new Failure('desktop_update_required');
    if (!caps.dispatchVersion) throw new Failure('local_delivery_requires_upgrade');

    // Takes up the move at whatever mode the service reports. From `cloud` at version 4, prepare
    // sends 4; if that gives `migrating` at 5, commit sends 5. From `migrating` only commit runs,
    // from `local` neither.
    let delivery = await step();
    if (delivery.mode === 'cloud') delivery = await step({ action: 'prepare', version: delivery.version });
    if (delivery.mode === 'migrating') {
      delivery = await step({ action: 'commit', version: delivery.version, app_id: feishu.appId });
    }
    await deps.saveDelivery(context);
    return delivery;
  }

  return {
    resolve: (task?: unknown, action?: unknown) => deps.withChange('execution-resolution', () => resolve(task, action)),
    migrateDelivery: () => deps.withChange('delivery-migration', migrateDelivery),
  };
}
