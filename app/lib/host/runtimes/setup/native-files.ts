import { lstatSync, readFileSync } from 'node:fs';
import { chmod, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Failure, systemCode } from '../../../contracts/failure.js';
import { isRecord, parseJSON } from '../../../domain/json.js';
import { invalidSettings, type NativeSettings } from '../../../domain/runtimes/hook-settings.js';
import { atomicFile, unlessMissing } from '../../files.js';

/** A file of another program, as it was read. */
interface NativeFile {
  text: string;
  mode: number;
}

const largest = 16_777_216;

/** Null when there is none. Synchronous, so that nothing comes between a last look and a write. */
export function readNativeFile(path: string): NativeFile | null {
  try {
    const entry = lstatSync(path);
    if (!entry.isFile() || entry.size > largest) throw invalidSettings();
    return { text: textOf(readFileSync(path)), mode: entry.mode & 0o777 };
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return null;
    throw error;
  }
}

/** What is no text can't be written back as it is. */
function textOf(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw invalidSettings();
  }
}

/** An absent file has no settings. What can't be written back as it is isn't touched. */
export function settingsIn(file: NativeFile | null): NativeSettings {
  if (!file) return {};
  const settings: unknown = parseJSON(file.text);
  if (!isRecord(settings) || !keepsNumbers(file.text)) throw invalidSettings();
  return settings;
}

/** Texts may be millions of letters long, so they are taken in large pieces. */
const textOrNumber = /"[^"\\]*(?:\\.[^"\\]*)*"|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/g;
const surelyKept = 15;

function keepsNumbers(text: string): boolean {
  for (const [token] of text.matchAll(textOrNumber)) {
    if (token.startsWith('"') || (token.length <= surelyKept && !/e/i.test(token))) continue;
    const value = Number(token);
    if (/^-?\d+$/.test(token) ? BigInt(token) !== BigInt(value) : !Number.isFinite(value)) return false;
  }
  return true;
}

const changed = () => new Failure('runtime_native_configuration_changed');

export function assertUnchanged(path: string, before: NativeFile | null): void {
  if (readNativeFile(path)?.text !== before?.text) throw changed();
}

/** Writes settings, unless the file has changed since it was read. Gives the text that it wrote. */
export async function replaceNativeFile(path: string, before: NativeFile | null, settings: NativeSettings) {
  const text = JSON.stringify(settings);
  await removeUnfinished(path);
  await atomicFile(path, text, { beforePublish: () => assertUnchanged(path, before) });
  return text;
}

const unfinishedFor = 60_000;

/** A set-up that was killed leaves a copy of the file, which may hold keys. */
async function removeUnfinished(path: string): Promise<void> {
  const folder = dirname(path);
  for (const name of (await unlessMissing(readdir(folder))) ?? []) {
    if (!name.startsWith(`${basename(path)}.`) || !/\.[0-9a-f]{16}\.tmp$/.test(name)) continue;
    const file = join(folder, name);
    const entry = await unlessMissing(stat(file));
    if (entry && Math.abs(Date.now() - entry.mtimeMs) > unfinishedFor) await rm(file, { force: true });
  }
}

/** Puts back what was there, as long as nobody has changed what we wrote. */
export async function restoreNativeFile(path: string, before: NativeFile | null, written: string): Promise<void> {
  const stillOurs = () => readNativeFile(path)?.text === written;
  if (!stillOurs()) return;
  if (!before) return rm(path);
  const publish = () => {
    if (!stillOurs()) throw changed();
  };
  await atomicFile(path, before.text, { beforePublish: publish });
  await chmod(path, before.mode);
}
