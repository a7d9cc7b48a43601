import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { userFolder, writeDesktopEntry } from '../../lib/host/desktop/desktop-entry.js';

const run = promisify(execFile);

interface Dependencies {
  scheme: string;
  /** The desktop entry's name without extension: the application's reverse-domain identifier. */
  identifier: string;
  /** The value of the entry's Exec line, quoted, without the address. */
  exec: string;
  icon: string;
  environment?: NodeJS.ProcessEnv;
}

/** Puts the application into the menu, and makes it the opener of its own addresses, unless the user chose another. */
export function createURLScheme({ scheme, identifier, exec, icon, environment = process.env }: Dependencies) {
  const entry = `${identifier}.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  let handler = '';

  const mime = async (...args: string[]) => (await run('xdg-mime', args, { env: environment })).stdout.trim();

  return {
    async register(): Promise<void> {
      const file = join(userFolder('XDG_DATA_HOME', environment), 'applications', entry);
      await writeDesktopEntry(file, `${exec} %u`, [`Icon=${icon}`, 'Categories=Utility;', `MimeType=${type};`]);
      handler = await mime('query', 'default', type);
      // Our entry is found as soon as it is written, but opens nothing before it is the default.
      if (handler && handler !== entry) return;
      await mime('default', entry, type);
      handler = await mime('query', 'default', type);
    },
    /** As of the last `register`. */
    handles: (asked: string) => asked === scheme && handler === entry,
  };
}
