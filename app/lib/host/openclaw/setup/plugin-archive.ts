import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { Failure } from '../../../contracts/failure.js';

const block = 512;
const maxUnpacked = 8 * 1024 * 1024;
const maxFile = 1024 * 1024;
const maxEntries = 101;

interface Entry {
  path: string;
  size: number;
  isFolder: boolean;
}

const text = (field: Buffer) => field.toString('utf8').replace(/\0.*$/s, '');
const octal = (field: Buffer) => {
  const digits = text(field).trim();
  return /^[0-7]+$/.test(digits) ? parseInt(digits, 8) : NaN;
};

function readHeader(header: Buffer): Entry {
  const invalid = () => new Failure('plugin_archive_invalid');
  const summed = Buffer.from(header).fill(' ', 148, 156);
  if (octal(header.subarray(148, 156)) !== summed.reduce((sum, byte) => sum + byte, 0)) throw invalid();
  const size = octal(header.subarray(124, 136));
  const type = String.fromCharCode(header[156]!);
  if (!(size <= maxFile) || !['\0', '0', '5'].includes(type)) throw invalid();
  const prefix = text(header.subarray(345, 500));
  const path = (prefix && `${prefix}/`) + text(header.subarray(0, 100));
  const outside = path.split('/').some((part) => part === '.' || part === '..');
  if (!path.startsWith('package/') || path.includes('\\') || outside) throw invalid();
  return { path, size, isFolder: type === '5' };
}

/** Writes the files of a package archive, and takes nothing but plain files in its one folder. */
export async function unpackPlugin(archive: Uint8Array, destination: string): Promise<void> {
  const bytes = await promisify(gunzip)(archive, { maxOutputLength: maxUnpacked });
  const seen = new Set<string>();
  for (let at = 0; at + block <= bytes.length;) {
    const header = bytes.subarray(at, at + block);
    if (header.every((byte) => byte === 0)) return;
    const { path, size, isFolder } = readHeader(header);
    const start = at + block;
    if (start + size > bytes.length || seen.has(path) || seen.size >= maxEntries) {
      throw new Failure('plugin_archive_invalid');
    }
    seen.add(path);
    const inside = path.slice('package/'.length);
    if (!isFolder && inside) {
      const file = join(destination, inside);
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await writeFile(file, bytes.subarray(start, start + size), { flag: 'wx', mode: 0o600 });
    }
    at = start + Math.ceil(size / block) * block;
  }
}
