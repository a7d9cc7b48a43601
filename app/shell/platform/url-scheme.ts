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
  environment?: NodeJS.ProcessEnv;
}

/** Makes the application the opener of its own addresses, unless the user has chosen another one. */
export function createURLScheme({ scheme, identifier, exec, environment = process.env }: Dependencies) {
  const entry = `${identifier}.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  let handler = '';

  const mime = async (...args: string[]) => (await run('xdg-mime', args, { env: environment })).stdout.trim();

  return {
    async register(): Promise<void> {
      const file = join(userFolder('XDG_DATA_HOME', environment), 'applications', entry);
      await writeDesktopEntry(file, `${exec} %u`, [`MimeType=${type};`, 'NoDisplay=true']);
      handler = await mime('query', 'default', type);
      if (handler) return;
      await mime('default', entry, type);
      handler = await mime('query', 'default', type);
    },
    /** As of the last `register`. */
    handles: (asked: string) => asked === scheme && handler === entry,
  };
}
