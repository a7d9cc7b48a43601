import { Failure } from '../../contracts/failure.js';
import type { StoredRules } from '../../contracts/openclaw/rules.js';
import { parseJSON } from '../../domain/json.js';
import { defaultRules, validateRules } from '../../domain/openclaw/collaboration-rules.js';
import { atomicFile, readIfPresent, setAside } from '../files.js';

const backupOf = (file: string) => `${file}.backup`;

/** Without a file, the defaults. */
export async function readRules(file: string): Promise<StoredRules> {
  const text = await readIfPresent(file);
  if (text === null) return { version: 1, revision: 1, rules: { ...defaultRules } };
  const data = parseJSON(text) as StoredRules | null | undefined;
  if (data === undefined) {
    await replaceDamaged(file);
    return readRules(file);
  }
  if (data?.version !== 1) throw new Failure('unsupported_agent_rules_version');
  if (!Number.isSafeInteger(data.revision) || data.revision < 1) throw new Failure('invalid_agent_rules');
  return { ...data, rules: validateRules(data.rules) };
}

/** With what was saved before it, if that can be read. */
async function replaceDamaged(file: string): Promise<void> {
  const backup = await readIfPresent(backupOf(file));
  await setAside(file);
  if (backup !== null && parseJSON(backup) !== undefined) await atomicFile(file, backup);
}

/** Keeps the former file beside it. */
export async function writeRules(file: string, data: StoredRules): Promise<void> {
  const former = await readIfPresent(file);
  if (former !== null) await atomicFile(backupOf(file), former);
  await atomicFile(file, JSON.stringify(data));
}
