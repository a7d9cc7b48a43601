import { copyFile, mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { StoredRules } from '../../contracts/openclaw/rules.js';
import { defaultRules, validateRules } from '../../domain/openclaw/collaboration-rules.js';
import { readIfPresent, unlessMissing } from '../files.js';

/** Without a file, the defaults. */
export async function readRules(file: string): Promise<StoredRules> {
  const text = await readIfPresent(file);
  if (text === null) return { version: 1, revision: 1, rules: { ...defaultRules } };
  const data = JSON.parse(text) as StoredRules | null;
  if (data?.version !== 1) throw new Failure('unsupported_agent_rules_version');
  if (!Number.isSafeInteger(data.revision) || data.revision < 1) throw new Failure('invalid_agent_rules');
  return { ...data, rules: validateRules(data.rules) };
}

/** Keeps the former file beside it. */
export async function writeRules(file: string, data: StoredRules): Promise<void> {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await unlessMissing(copyFile(file, `${file}.backup`));
  await writeFile(`${file}.tmp`, JSON.stringify(data), { mode: 0o600 });
  await rename(`${file}.tmp`, file);
}
