/*
 * Keeps the user's preferences in one versioned JSON file. Reading checks the stored values and
 * lays them over the defaults, and a failed read can be turned into a code for the user. The
 * storage object passes its reads through readOrSetAside, and its state tells a first start from
 * the loss of an earlier file.
 */
import { readFile } from 'node:fs/promises';
import { Failure, codeOf, systemCode } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import type { Preferences } from '../../contracts/preferences.js';
import { isRecord } from '../../domain/json.js';
import { preferencesExist } from '../application-files.js';
import { atomicJSON, readOrSetAside, wasSetAside } from '../files.js';

/**
 * Frozen because it is shared; readers get a copy that they may change.
 */
export const defaults: Readonly<Preferences> = Object.freeze({
  theme: 'system',
  locale: 'en',
  sidebarCollapsed: false,
  launchAtLogin: true,
});

const allowed: { [Name in keyof Preferences]: readonly Preferences[Name][] } = {
  theme: ['system', 'light', 'dark'],
  locale: ['account', 'en', 'zh-CN'],
  sidebarCollapsed: [true, false],
  launchAtLogin: [true, false],
};

/** Some of the preferences, each with a value it may have. */
export function validatePreferences(value: unknown): Partial<Preferences> {
  // The own-property check keeps inherited names such as "toString" from being looked up. Values
  // are compared by type as well, so the text "true" is refused for sidebarCollapsed.
  const valid = ([name, member]: [string, unknown]) =>
    Object.hasOwn(allowed, name) && (allowed[name as keyof Preferences] as readonly unknown[]).includes(member);
  // One unknown name or value rejects the whole record. An empty record passes.
  if (!isRecord(value) || !Object.entries(value).every(valid)) throw new Failure('invalid_preferences');
  return { ...value };
}

async function readPreferences(file: string): Promise<Preferences> {
  let content: string;
  try {
    content = await readFile(file, 'utf8');
  } catch (error) {
    if (systemCode(error) === 'ENOENT') return { ...defaults };
    throw error;
  }
  const stored: unknown = JSON.parse(content);
  if (!isRecord(stored)) throw new Failure('invalid_preferences');
  // Comes before the values are checked, so that a file of another version is reported as that and
  // not as invalid.
  if (stored.version !== 1) throw new Failure('unsupported_data_version');
  // A file that holds only the theme "dark" gives "dark" with the other three defaults.
  return { ...defaults, ...validatePreferences(stored.preferences) };
}

/** What the user may know about a failed read. */
export function preferencesReadError(error: unknown): string {
  if (codeOf(error) === 'unsupported_data_version') return 'local_preferences_version_unsupported';
  const malformed = error instanceof SyntaxError || codeOf(error) === 'invalid_preferences';
  return malformed ? 'local_preferences_invalid' : 'local_preferences_unreadable';
}

export interface PreferencesStorage {
  read(): Promise<Preferences>;
  write(preferences: Preferences): Promise<void>;
  /** "lost" after a damaged file, as long as nobody has written a new one. */
  state(): Promise<'kept' | 'lost' | 'new'>;
}

export const createPreferencesStorage = (file: () => string, log: Log): PreferencesStorage => ({
  read: () => readOrSetAside(file(), log, () => readPreferences(file())),
  write: (preferences) => atomicJSON(file(), { version: 1, preferences }),
  async state() {
    if (await preferencesExist(file())) return 'kept';
    return (await wasSetAside(file())) ? 'lost' : 'new';
  },
});
