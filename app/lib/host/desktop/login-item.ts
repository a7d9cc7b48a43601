import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { ShellApp } from '../../../shell/shell.js';
import { Failure } from '../../contracts/failure.js';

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
  const given = environment.XDG_CONFIG_HOME;
  const folder = join(given && isAbsolute(given) ? given : join(home, '.config'), 'autostart');
  const entry = join(folder, `${identifier}.desktop`);
  if (!enabled) return rm(entry, { force: true });

  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    'Name=Tavirn',
    `Exec=${desktopExec(app.startCommand)}`,
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
  ];
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = join(folder, `.tavirn-${randomUUID()}.tmp`);
  try {
    await writeFile(temporary, `${lines.join('\n')}\n`, { flag: 'wx', mode: 0o600 });
    await rename(temporary, entry);
  } finally {
    await rm(temporary, { force: true });
  }
}

/** Quotes the command of a desktop entry, whose values are escaped once more as texts. */
export function desktopExec(command: readonly [string, ...string[]]): string {
  if (!isAbsolute(command[0]) || command.some((part) => /[\r\n\0]/.test(part))) {
    throw new Failure('invalid_autostart_executable');
  }
  const quoted = (part: string) => part.replaceAll('%', '%%').replace(/[\\"`$]/g, '\\$&');
  return command.map((part) => `"${quoted(part).replaceAll('\\', '\\\\')}"`).join(' ');
}
