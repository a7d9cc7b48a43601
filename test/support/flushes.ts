import fs from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join, relative } from 'node:path';
import { onTestFinished, vi } from 'vitest';

/**
 * From now on tells what a power cut would take of a folder. A file's content lasts once the file was flushed, and a
 * name once its folder was. A new folder comes with what is flushed in it, a renamed one doesn't. Databases are left
 * out: nobody here sees them flush.
 */
export async function watchFlushes(root: string): Promise<() => string[]> {
  const lasting = new Set<string>();
  /** Where each file and folder was when it was flushed. */
  const places = new Map<bigint, string>();

  /** Without a number, everything. */
  function flush(inode?: bigint): void {
    for (const { path, info, folder, content, name } of below(root)) {
      if (inode === undefined || inode === folder) lasting.add(name);
      if (inode !== undefined && inode !== info.ino) continue;
      lasting.add(content);
      places.set(info.ino, path);
    }
  }
  const flushOpen = (descriptor: number) => flush(fs.fstatSync(descriptor, { bigint: true }).ino);
  flush();

  const handle = await fs.promises.open(root);
  const handles = Object.getPrototypeOf(handle) as FileHandle;
  await handle.close();
  const { sync } = handles;
  const { fsyncSync } = fs;
  const spies = [
    vi.spyOn(handles, 'sync').mockImplementation(function (this: FileHandle) {
      flushOpen(this.fd);
      return sync.call(this);
    }),
    vi.spyOn(fs, 'fsyncSync').mockImplementation((descriptor) => {
      flushOpen(descriptor);
      fsyncSync(descriptor);
    }),
  ];
  syncBuiltinESMExports();
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  });

  return () =>
    [...below(root)].flatMap(({ path, info, content, name }) => {
      if (path.includes('.sqlite')) return [];
      const place = relative(root, path);
      if (info.isFile() && info.size > 0 && !lasting.has(content)) return [`${place} is empty`];
      const comesAlong = info.isDirectory() && (places.get(info.ino) ?? path) === path;
      return comesAlong || lasting.has(name) ? [] : [`${place} is gone`];
    });
}

interface Entry {
  path: string;
  info: fs.BigIntStats;
  /** The inode of the folder it lies in. */
  folder: bigint;
  /** Another one after each write. */
  content: string;
  name: string;
}

function* below(root: string): Generator<Entry> {
  const { ino: folder } = fs.statSync(root, { bigint: true });
  for (const base of fs.readdirSync(root)) {
    const path = join(root, base);
    const info = fs.lstatSync(path, { bigint: true });
    yield {
      path,
      info,
      folder,
      content: `${info.ino} of ${info.mtimeNs}`,
      name: `${info.ino} as ${base} in ${folder}`,
    };
    if (info.isDirectory()) yield* below(path);
  }
}
