import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import { atomicFile } from '../files.js';

const usual = { XDG_CONFIG_HOME: '.config', XDG_DATA_HOME: '.local/share' };

/** Where a Linux desktop looks for the user's own files of that kind. */
export function userFolder(
  kind: keyof typeof usual,
  environment: NodeJS.ProcessEnv,
  home = environment.HOME || homedir(),
): string {
  const given = environment[kind];
  return given && isAbsolute(given) ? given : join(home, usual[kind]);
}

/** `exec` is the quoted command; `more` are the lines that only this entry has. */
export function writeDesktopEntry(file: string, exec: string, more: readonly string[]): Promise<void> {
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    'Name=Tavirn',
    `Exec=${exec}`,
    'Terminal=false',
    ...more,
  ];
  return atomicFile(file, `${lines.join('\n')}\n`);
}

/**
 * Quotes the command of a desktop entry, whose values are escaped once more as texts. Some openers of links read no
 * quotes: `sparing` leaves them out where nothing needs them.
 */
export function desktopExec(command: readonly [string, ...string[]], { sparing = false } = {}): string {
  if (!isAbsolute(command[0]) || command.some((part) => /[\r\n\0]/.test(part))) {
    throw new Failure('invalid_autostart_executable');
  }
  const quoted = (part: string) => part.replaceAll('%', '%%').replace(/[\\"`$]/g, '\\$&');
  return command
    .map((part) => (sparing && /^[\w./+:@,-]+$/.test(part) ? part : `"${quoted(part).replaceAll('\\', '\\\\')}"`))
    .join(' ');
}
