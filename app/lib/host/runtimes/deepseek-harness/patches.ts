import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import { atomicFile } from '../../files.js';
import { assertUnchanged, readNativeFile } from '../setup/native-files.js';

/**
 * The harness loads what a profile's list of patches names. That list is the user's, in YAML: we add a row where its
 * lines leave no doubt, and change nothing else.
 */
const patchesOf = (profile: string): string => join(profile, 'cordis.patch.yml');

const row = ['- insert:', '    - id: tavirn-origin', '      name: ./plugins/tavirn-origin.mjs'];

const unclear = () => new Failure('dsh_patches_unclear');

const isContent = (line: string) => !/^\s*(#|$)/.test(line);

function namesPlugin(text: string): boolean {
  const content = text.split(/\r?\n/).filter(isContent).join('\n');
  const isThere = /\bid['"]?: *['"]?tavirn-origin(?![\w-])/.test(content);
  const isOurs = /\bname['"]?: *['"]?\.\/plugins\/tavirn-origin\.mjs\b/.test(content);
  // Under the same id twice, or with another file, nobody knows which counts.
  if (isThere !== isOurs) throw unclear();
  return isThere;
}

export function withPlugin(text: string): string {
  if (namesPlugin(text)) return text;
  const end = text.includes('\r\n') ? '\r\n' : '\n';
  const lines = text.split(/\r?\n/);
  const content = lines.filter(isContent);
  if (content[0] === '---') content.shift();
  const [first = ''] = content;
  // The harness accepts no file without a list, and writes an empty one itself.
  if (content.length === 1 && /^\s*\[\s*\]\s*(#.*)?$/.test(first)) {
    return lines.flatMap((line) => (line === first ? row : line)).join(end);
  }
  const [margin = ''] = /^ */.exec(first)!;
  const isPart = (line: string) => line.startsWith(margin) && /^(- |-$| +[^\s])/.test(line.slice(margin.length));
  const isList = !first || first.startsWith('-', margin.length);
  if (!isList || !content.every(isPart)) throw unclear();
  const before = text === '' || text.endsWith('\n') ? text : `${text}${end}`;
  return `${before}${row.map((line) => `${margin}${line}${end}`).join('')}`;
}

export async function addToPatches(profile: string): Promise<void> {
  const file = patchesOf(profile);
  const found = readNativeFile(file);
  const text = withPlugin(found?.text ?? '');
  if (text === found?.text) return;
  await atomicFile(file, text, { beforePublish: () => assertUnchanged(file, found) });
  if (found) await chmod(file, found.mode);
}

export function isInPatches(profile: string): boolean {
  try {
    return namesPlugin(readNativeFile(patchesOf(profile))?.text ?? '');
  } catch {
    return false;
  }
}
