import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { change, readJSON } from '../files.js';
import { files, type Host } from './state.js';

export interface PluginEntry {
  enabled?: boolean;
  hooks?: { allowConversationAccess?: boolean; allowPromptInjection?: boolean };
}

export interface PluginSection {
  enabled?: boolean;
  allow?: string[];
  deny?: string[];
  load?: { paths?: string[] };
  entries?: Record<string, PluginEntry>;
}

export interface Configuration {
  plugins?: PluginSection;
  tools?: { profile?: string; alsoAllow?: string[] };
  [section: string]: unknown;
}

export const readConfiguration = (state: string) => readJSON<Configuration>(files(state).configuration) ?? {};

/** A failing edit leaves everything as it was. */
export const changeConfiguration = (state: string, edit: (configuration: Configuration) => Configuration) =>
  change<Configuration>(files(state).configuration, (current) => edit(current ?? {}));

export const hashOf = (configuration: Configuration) =>
  createHash('sha256').update(JSON.stringify(configuration)).digest('hex');

export function valueAt(configuration: Configuration, path: string): unknown {
  return path.split('.').reduce<any>((value, name) => value?.[name], configuration);
}

/** Objects are joined, everything else is replaced. */
export function merged(value: unknown, patch: unknown): any {
  if (!isObject(patch)) return patch;
  const base = isObject(value) ? value : {};
  const members = Object.entries(patch).map(([name, member]) => [name, merged(base[name], member)]);
  return { ...base, ...Object.fromEntries(members) };
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The same as a patch for one path. */
export const patchAt = (path: string, value: unknown) =>
  path.split('.').reduceRight<unknown>((inner, name) => ({ [name]: inner }), value);

export interface Plugin {
  id: string;
  /** The module to load, as the configuration names its folder. */
  entry: string;
  tools: string[];
  /** The profiles that have a tool, by its name. */
  profiles: Record<string, string[]>;
}

/** The plugin in a folder, or in the folder of a file. */
export function readPlugin(path: string): Plugin {
  const place = resolve(path.replace(/^~(?=\/)/, homedir()));
  const folder = statSync(place).isFile() ? dirname(place) : place;
  const read = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
  const { id, contracts, toolMetadata = {} } = read('openclaw.plugin.json');
  const [entry] = read('package.json').openclaw.extensions;
  if (typeof id !== 'string' || !statSync(join(folder, entry)).isFile()) throw new Error(`no plugin in ${folder}`);
  const profiles = Object.entries<{ profiles?: string[] }>(toolMetadata).map(([tool, about]) => [
    tool,
    about.profiles ?? [],
  ]);
  return { id, entry: join(folder, entry), tools: contracts?.tools ?? [], profiles: Object.fromEntries(profiles) };
}

/** Those on the load paths, whether they may run or not. */
export function linkedPlugins({ plugins }: Configuration): Plugin[] {
  return (plugins?.load?.paths ?? []).flatMap((path) => {
    try {
      return [readPlugin(path)];
    } catch {
      return [];
    }
  });
}

export function mayRun({ plugins = {} }: Configuration, id: string): boolean {
  const { enabled, allow = [], deny = [], entries } = plugins;
  const allowed = !allow.length || allow.includes(id);
  return enabled !== false && entries?.[id]?.enabled === true && allowed && !deny.includes(id);
}

/** Whether the user's profile has a plugin's tool. Without a profile all are there. */
export function hasTool({ tools = {} }: Configuration, { recent }: Host, plugin: Plugin, name: string): boolean {
  const { profile = 'full', alsoAllow = [] } = tools;
  const named = recent && plugin.profiles[name]?.includes(profile);
  return profile === 'full' || named || alsoAllow.includes(plugin.id);
}
