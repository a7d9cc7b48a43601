import { lstatSync, type Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { atomicJSON, readIfPresent, readOrSetAside, unlessMissing } from '../files.js';

/** The received tasks that the user cleared. Their files stay: the Bridge still needs them for its deliveries. */
interface HistoryView {
  version: 1;
  /** History files, either directly in the history folder or with the folder of their partition. */
  hidden: string[];
}

const historyFile = /^[a-f0-9]{64}\.json$/;
const partitionFolder = /^[a-f0-9]{64}$/;
const hiddenName = /^(?:[a-f0-9]{64}\/)?[a-f0-9]{64}\.json$/;

export const historyViewFile = (journal: string) => `${journal}.history-view.json`;

/** It may name thousands of files, and every capture asks for it. */
let known: { stamp: string; hidden: ReadonlySet<string> } | undefined;

export async function readHidden(journal: string): Promise<ReadonlySet<string>> {
  const file = historyViewFile(journal);
  const info = lstatSync(file, { throwIfNoEntry: false });
  if (info && !info.isFile()) throw new Failure('invalid_history_view');
  const stamp = info && [file, info.ino, info.size, info.mtimeMs, info.ctimeMs].join();
  if (known && known.stamp === stamp) return known.hidden;
  const text = info ? await readIfPresent(file) : null;
  if (text === null) return new Set();
  let view: Partial<HistoryView> | null;
  try {
    view = JSON.parse(text) as Partial<HistoryView> | null;
  } catch (error) {
    throw new Failure('invalid_history_view', { cause: error });
  }
  const { version, hidden } = view ?? {};
  const valid = Array.isArray(hidden) && hidden.every((name) => typeof name === 'string' && hiddenName.test(name));
  if (version !== 1 || !valid) throw new Failure('invalid_history_view');
  known = { stamp: stamp!, hidden: new Set(hidden) };
  return known.hidden;
}

/** For the desktop, which writes the view. Without one, what was cleared still stays out of the stores. */
export const readOwnHidden = (journal: string, log: Log): Promise<ReadonlySet<string>> =>
  readOrSetAside(historyViewFile(journal), log, () => readHidden(journal));

/** Hides every received task that there is now. */
export async function clearHistoryView(journal: string, log: Log): Promise<void> {
  const hidden = new Set(await readOwnHidden(journal, log));
  const folder = `${journal}.history`;
  for (const entry of await entriesOf(folder)) {
    if (entry.isFile() && historyFile.test(entry.name)) hidden.add(entry.name);
    if (!entry.isDirectory() || !partitionFolder.test(entry.name)) continue;
    for (const file of await entriesOf(join(folder, entry.name))) {
      if (file.isFile() && historyFile.test(file.name)) hidden.add(`${entry.name}/${file.name}`);
    }
  }
  await atomicJSON(historyViewFile(journal), { version: 1, hidden: [...hidden] } satisfies HistoryView);
}

async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? [];
  if (entries.some((entry) => entry.isSymbolicLink())) throw new Failure('invalid_history_view');
  return entries;
}
