import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Shell, ShellUpdater } from '../../../shell/shell.js';

interface UpdaterHost {
  shell: { app: Pick<Shell['app'], 'packaged' | 'resourcesFolder' | 'executable'>; updater: Shell['updater'] };
  /** `tavirnDistribution` of the package metadata. */
  distribution: string | undefined;
  platform?: NodeJS.Platform;
  environment?: NodeJS.ProcessEnv;
}

/** The updater of a released build that has an update feed; null for every other build. */
export function releasedUpdater(host: UpdaterHost): ShellUpdater | null {
  const { shell, distribution, platform = process.platform, environment = process.env } = host;
  const released = shell.app.packaged && (distribution === 'signed' || distribution === 'release');
  if (!released || !existsSync(join(shell.app.resourcesFolder, 'app-update.yml'))) return null;
  const appImage = platform === 'linux' && shell.app.executable === environment.APPIMAGE;
  return shell.updater(appImage ? 'appimage' : 'platform');
}
