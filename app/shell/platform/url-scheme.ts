import { execFile } from 'node:child_process';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

export interface URLSchemeDeps {
  scheme: string;
  /** The desktop entry's name without extension: the application's reverse-domain identifier. */
  identifier: string;
  /** The value of the entry's Exec line, quoted, without the address. */
  exec: string;
  environment?: NodeJS.ProcessEnv;
}

/** Makes the application the opener of its own addresses, unless the user has chosen another one. */
export function createURLScheme({ scheme, identifier, exec, environment = process.env }: URLSchemeDeps) {
  const entry = `${identifier}.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  let handler = '';

  const mime = async (...args: string[]) => (await run('xdg-mime', args, { env: environment })).stdout.trim();

  async function writeEntry(): Promise<void> {
    const data = environment.XDG_DATA_HOME;
    const folder = join(
      data && isAbsolute(data) ? data : join(environment.HOME || homedir(), '.local/share'),
      'applications',
    );
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const lines = [
      '[Desktop Entry]',
      'Type=Application',
      'Version=1.0',
      'Name=Tavirn',
      `Exec=${exec} %u`,
      'Terminal=false',
      `MimeType=${type};`,
      'NoDisplay=true',
    ];
    const temporary = join(folder, `.${entry}.${process.pid}.tmp`);
    try {
      await writeFile(temporary, `${lines.join('\n')}\n`, { mode: 0o600 });
      await rename(temporary, join(folder, entry));
    } finally {
      await rm(temporary, { force: true });
    }
  }

  return {
    async register(): Promise<void> {
      await writeEntry();
      handler = await mime('query', 'default', type);
      if (handler) return;
      await mime('default', entry, type);
      handler = await mime('query', 'default', type);
    },
    /** As of the last `register`. */
    handles: (asked: string) => asked === scheme && handler === entry,
  };
}
