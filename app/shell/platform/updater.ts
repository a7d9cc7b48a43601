import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createReadStream, renameSync } from 'node:fs';
import { chmod, mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { Failure } from '../../lib/contracts/failure.js';
import { syncFolder } from '../../lib/host/files.js';
import { createListeners } from '../listeners.js';
import type { ShellUpdater, UpdaterEvent } from '../shell.js';
import { openFeed, readFeedSettings, type Release } from './update-feed.js';

const run = promisify(execFile);
const longestFeed = 1024 * 1024;

export interface Dependencies {
  /** An AppImage is one file; a platform package is the archive that users unpack, with the folder in it. */
  kind: 'platform' | 'appimage';
  /** The installed file or folder that an update replaces, and nothing beside it. */
  installed: string;
  /** Processor and system, such as "linux-x64". */
  system?: string;
  version: string;
  /** "app-update.yml" in the resources folder. */
  settingsFile: string;
  /** Whether the first version is at least the second. */
  supportsVersion: (current: string, minimum: string) => boolean;
  fetch: typeof globalThis.fetch;
  /** Both run after the installation. */
  startAgainAfterExit: () => void;
  quit: () => void;
}

export function createUpdater(deps: Dependencies): ShellUpdater {
  const { kind, installed, system = `${process.platform}-${process.arch}` } = deps;
  const { add, tell } = createListeners<[UpdaterEvent]>();
  let offered: { release: Release; address: URL } | undefined;
  let downloaded: { release: Release; file: string } | undefined;
  // Beside its target, so that the last step is a rename within one file system.
  const file = join(dirname(installed), `.${basename(installed)}.update`);
  // An update that was cut off.
  const tidied = Promise.all([file, `${installed}.new`, `${installed}.former`].map(remove));
  tidied.catch(() => {});

  async function get(address: URL): Promise<Response> {
    const local = address.protocol === 'http:' && address.hostname === '127.0.0.1';
    if (address.protocol !== 'https:' && !local) throw new Failure('update_feed_invalid');
    const answer = await deps.fetch(address, { cache: 'no-store' });
    if (!answer.ok || !answer.body) throw new Failure('update_unreachable', { status: answer.status });
    return answer;
  }

  async function check(): Promise<void> {
    tell({ type: 'checking' });
    const settings = await readFeedSettings(deps.settingsFile);
    const address = new URL(settings.url);
    const feed: Buffer[] = [];
    for await (const part of limited(await get(address), longestFeed)) feed.push(part);
    const release = openFeed(Buffer.concat(feed).toString('utf8'), settings.publicKey, `${kind}-${system}`);
    // The same or an older version, however well signed, is no update.
    if (deps.supportsVersion(deps.version, release.version)) {
      offered = undefined;
      tell({ type: 'none' });
      return;
    }
    offered = { release, address: new URL(release.file, address) };
    const { version, releaseNotes, releaseNotesEn } = release;
    tell({ type: 'available', version, releaseNotes, releaseNotesEn });
  }

  async function download(): Promise<void> {
    if (!offered) throw new Failure('update_not_available');
    const { release, address } = offered;
    await tidied;
    await remove(file);
    try {
      const answer = await get(address);
      const handle = await open(file, 'wx', 0o600);
      try {
        let received = 0;
        let shown = -1;
        for await (const part of limited(answer, release.size)) {
          await handle.writeFile(part);
          received += part.length;
          const percent = Math.floor((received / release.size) * 100);
          if (percent !== shown) tell({ type: 'progress', percent });
          shown = percent;
        }
        await handle.sync();
      } finally {
        await handle.close();
      }
      await verifyPackage(file, release);
    } catch (error) {
      await rm(file, { force: true });
      throw error;
    }
    downloaded = { release, file };
    tell({ type: 'downloaded' });
  }

  async function install(): Promise<void> {
    if (!downloaded) throw new Failure('update_not_downloaded');
    const { release, file } = downloaded;
    // It may have lain there for days.
    await verifyPackage(file, release);
    if (kind === 'appimage') {
      await chmod(file, (await stat(installed)).mode);
      await rename(file, installed);
    } else {
      await replaceFolder(file, installed);
    }
    await syncFolder(dirname(installed));
    downloaded = undefined;
    deps.startAgainAfterExit();
    deps.quit();
  }

  return {
    downloadByItself: false,
    installAtQuit: false,
    check,
    download,
    /** Nobody waits for this one, so its failure is an event. */
    installAndReopen: () => void install().catch((error: Error) => tell({ type: 'error', error })),
    on: add,
  };
}

async function* limited(answer: Response, most: number): AsyncGenerator<Buffer> {
  let received = 0;
  for await (const part of answer.body as unknown as AsyncIterable<Uint8Array>) {
    received += part.length;
    if (received > most) throw new Failure('update_package_invalid');
    yield Buffer.from(part);
  }
}

async function verifyPackage(file: string, release: Release): Promise<void> {
  const hash = createHash('sha512');
  for await (const part of createReadStream(file)) hash.update(part as Buffer);
  if (hash.digest('hex') !== release.sha512) throw new Failure('update_package_invalid');
}

const remove = (path: string) => rm(path, { recursive: true, force: true });

/**
 * The old folder steps aside only once the new one lies complete beside it, and returns if the swap fails. Should
 * everything end between the two renames, the launcher puts it back.
 */
async function replaceFolder(archive: string, folder: string): Promise<void> {
  const fresh = `${folder}.new`;
  const former = `${folder}.former`;
  await remove(fresh);
  await remove(former);
  await mkdir(fresh, { mode: (await stat(folder)).mode });
  try {
    const inside = ['--strip-components=2', `tavirn/${basename(folder)}`];
    await run('tar', ['--extract', '--no-same-owner', `--file=${archive}`, `--directory=${fresh}`, ...inside]);
    // A power cut must not leave empty files under the right names.
    await run('sync', ['--file-system', fresh]);
    // In one step, so that a quit meanwhile can't leave the place empty.
    renameSync(folder, former);
    try {
      renameSync(fresh, folder);
    } catch (error) {
      renameSync(former, folder);
      throw error;
    }
  } finally {
    await remove(fresh);
  }
  await remove(former);
  await remove(archive);
}
