import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ShellApp } from '../../../shell/shell.js';
import { desktopExec, userFolder, writeDesktopEntry } from './desktop-entry.js';

interface LoginItemPlace {
  /** The application's reverse-domain identifier. */
  identifier: string;
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  home: string;
}

/** Turns opening the application at login on or off. */
export async function setLoginItem(
  app: Pick<ShellApp, 'startCommand' | 'setOpenAtLogin'>,
  enabled: boolean,
  { identifier, platform, environment, home }: LoginItemPlace,
): Promise<void> {
  if (platform !== 'linux') return app.setOpenAtLogin(enabled);
  const entry = join(userFolder('XDG_CONFIG_HOME', environment, home), 'autostart', `${identifier}.desktop`);
  if (!enabled) return rm(entry, { force: true });
  await writeDesktopEntry(entry, desktopExec(app.startCommand), ['X-GNOME-Autostart-enabled=true']);
}
