import type { Shell } from '../../../shell/shell.js';
import type { UpdateState } from '../../contracts/desktop/updates.js';
import { createSteadyClock, systemTimers, type Now, type Timers } from '../../contracts/time.js';
import { releasedUpdater } from '../../host/desktop/updates.js';
import { startUpdateChecks } from './update-checks.js';
import { createUpdateController, type UpdateControllerDependencies } from './update-controller.js';

export interface Dependencies extends Omit<UpdateControllerDependencies, 'auto'> {
  shell: {
    app: Pick<Shell['app'], 'packaged' | 'resourcesFolder' | 'executable' | 'on'>;
    power: Shell['power'];
    updater: Shell['updater'];
  };
  metadata: { tavirnDistribution?: string; tavirnBuildID?: string };
  timers?: Pick<Timers, 'setTimeout' | 'clearTimeout'>;
  now?: Now;
}

export interface Updates {
  command(input?: { action?: unknown }): Promise<UpdateState>;
  available(): boolean;
  checkInBackground?(): void;
  dispose?(): void;
}

/** Builds without an updater of their own tell the user to replace the application by hand. */
export function createUpdates({
  shell,
  metadata,
  timers = systemTimers,
  now = createSteadyClock(),
  ...deps
}: Dependencies): Updates {
  const auto = releasedUpdater({ shell, distribution: metadata.tavirnDistribution });
  if (!auto) {
    const state: UpdateState = {
      state: 'idle',
      manual: true,
      buildID: metadata.tavirnBuildID,
      message: 'QA、签名验收包与开发版需手动替换应用。请核对构建号，同一应用版本可能有多个测试包。',
    };
    return { command: async () => ({ ...state }), available: () => false };
  }
  const controller = createUpdateController({ auto, ...deps });
  const checks = startUpdateChecks({ controller, shell, timers, now });
  return { ...controller, checkInBackground: () => checks.check(), dispose: checks.stop };
}
