import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import { atomicFile } from '../../files.js';
import { assertUnchanged, readNativeFile } from '../setup/native-files.js';

/** The harness loads what a profile's list of patches names. That list is the user's, in YAML. */
const patchesOf = (profile: string): string => join(profile, 'cordis.patch.yml');

const row = ['- insert:', '    - id: tavirn-origin', '      name: ./plugins/tavirn-origin.mjs'];
const inlineRow = '{ insert: [{ id: tavirn-origin, name: ./plugins/tavirn-origin.mjs }] }';

const unclear = () => new Failure('dsh_patches_unclear');

async function read(text: string) {
  // The built application has no other member of it.
  const { default: yaml } = await import('yaml');
  const { isScalar, isSeq, parseDocument, visit } = yaml;
  const document = parseDocument(text, { merge: true });
  const { contents, errors } = document;
  const list = isSeq(contents) ? contents : null;
  const isEmpty = !contents || (isScalar(contents) && contents.source === '');
  if (errors.length > 0 || !(list || isEmpty)) throw unclear();

  const found: boolean[] = [];
  visit(document, {
    Alias(_key, alias) {
      if (!alias.resolve(document)) throw unclear();
    },
    Map(_key, map) {
      const isThere = map.get('id') === 'tavirn-origin';
      const isOurs = map.get('name') === './plugins/tavirn-origin.mjs';
      if (isThere || isOurs) found.push(isThere && isOurs);
    },
  });
  const hasPlugin = found.includes(true);
  // Under the same id with another file, nobody knows which counts.
  if (found.length > 0 && !hasPlugin) throw unclear();
  return { list, hasPlugin };
}

/** Adds our row to the text itself: the package would lay out the whole file anew. */
export async function withPlugin(text: string): Promise<string> {
  // The package counts this mark as an indentation.
  if (text.startsWith('\uFEFF')) return `\uFEFF${await withPlugin(text.slice(1))}`;
  const { list, hasPlugin } = await read(text);
  if (hasPlugin) return text;
  const put = (added: string, from: number, to = from) => text.slice(0, from) + added + text.slice(to);
  const [start, close, after] = list?.range ?? [0, 0, 0];
  const margin = text.slice(text.lastIndexOf('\n', start - 1) + 1, start);
  const end = text.includes('\r\n') ? '\r\n' : '\n';
  const lines = row.join(end + margin);

  if (list?.flow) {
    const lastItem = list.items.at(-1)?.range;
    if (lastItem) return put(`, ${inlineRow}`, lastItem[1]);
    // The harness accepts no file without a list, and writes an empty one itself.
    const isAlone = /^ *\[\s*\]$/.test(margin + text.slice(start, close));
    return isAlone ? put(lines, start, close) : put(inlineRow, start + 1);
  }
  const endMark = text.slice(after).search(/^\.\.\.(\s|$)/m);
  const at = endMark < 0 ? text.length : after + endMark;
  return at === 0 || text[at - 1] === '\n' ? put(margin + lines + end, at) : put(end + margin + lines, at);
}

export async function addToPatches(profile: string): Promise<void> {
  const file = patchesOf(profile);
  const found = readNativeFile(file);
  const text = await withPlugin(found?.text ?? '');
  if (text === found?.text) return;
  await atomicFile(file, text, { beforePublish: () => assertUnchanged(file, found) });
  if (found) await chmod(file, found.mode);
}

export async function isInPatches(profile: string): Promise<boolean> {
  try {
    const text = readNativeFile(patchesOf(profile))?.text ?? '';
    return (await withPlugin(text)) === text;
  } catch {
    return false;
  }
}
