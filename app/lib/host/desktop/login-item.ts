/*
 * Switches and reads the opening at login. On Linux the state is a desktop entry in the user's
 * autostart folder, and on other platforms the shell is asked instead. Nothing is kept in memory,
 * so a change made by the desktop shows at the next read.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ShellApp } from '../../../shell/shell.js';
import { readIfPresent } from '../files.js';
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
  place: LoginItemPlace,
): Promise<void> {
  if (place.platform !== 'linux') return app.setOpenAtLogin(enabled);
  const entry = entryOf(place);
  // With `force` a missing entry counts as removed.
  if (!enabled) return rm(entry, { force: true });
  await writeDesktopEntry(entry, desktopExec(app.startCommand), ['X-GNOME-Autostart-enabled=true']);
}

/**
 * On Linux no entry means off. An entry counts as on unless one whole line of it says otherwise.
 */
export async function readLoginItem(app: Pick<ShellApp, 'opensAtLogin'>, place: LoginItemPlace): Promise<boolean> {
  if (place.platform !== 'linux') return app.opensAtLogin();
  const entry = await readIfPresent(entryOf(place));
  // The settings of the desktop leave it there when they turn it off.
  return entry !== null && !/^(?:Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(entry);
}

/**
 * Writing, removing and reading all take the path from here, so they can't disagree about the
 * file.
 */
const entryOf = ({ identifier, environment, home }: LoginItemPlace): string =>
  join(userFolder('XDG_CONFIG_HOME', environment, home), 'autostart', `${identifier}.desktop`);
