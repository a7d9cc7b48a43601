import { lstatSync, readFileSync } from 'node:fs';
import { chmod, rm } from 'node:fs/promises';
import { Failure, systemCode } from '../../../contracts/failure.js';
import { isRecord, parseJSON } from '../../../domain/json.js';
import { invalidSettings, type NativeSettings } from '../../../domain/runtimes/hook-settings.js';
import { atomicFile } from '../../files.js';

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
    return { text: readFileSync(path, 'utf8'), mode: entry.mode & 0o777 };
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return null;
    throw error;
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
  await atomicFile(path, text, { durable: true, beforePublish: () => assertUnchanged(path, before) });
  return text;
}

/** Puts back what was there, as long as nobody has changed what we wrote. */
export async function restoreNativeFile(path: string, before: NativeFile | null, written: string): Promise<void> {
  const stillOurs = () => readNativeFile(path)?.text === written;
  if (!stillOurs()) return;
  if (!before) return rm(path);
  const publish = () => {
    if (!stillOurs()) throw changed();
  };
  await atomicFile(path, before.text, { durable: true, beforePublish: publish });
  await chmod(path, before.mode);
}
