import { statSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { connect } from 'node:net';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';
import { Failure, systemCode } from '../../../contracts/failure.js';
import { pluginId } from '../../../domain/openclaw/plugin-policy.js';
import { pluginPackageName } from '../../../domain/openclaw/plugin-releases.js';
import { readRegularJSON } from './plugin-plan.js';

/** Another folder on the load paths that holds a plugin with our id. */
interface PluginSource {
  value: string;
  directory: string;
  /** With its links resolved. */
  real: string;
  /** Of the form that our installations have. */
  managedEntry: boolean;
}

/** Where the plugin lies. An older installation stays where it is: OpenClaw loads it from there. */
export function openClawPluginDirectory(root: string, pluginRoot = root): string {
  const inside = join(root, 'integrations', pluginId);
  // It fails when nobody can tell, since a wrong guess would leave a plugin behind.
  const exists = (path: string) => statSync(path, { throwIfNoEntry: false }) !== undefined;
  if (pluginRoot === root || exists(inside) || exists(`${inside}.previous`)) return inside;
  return join(pluginRoot, 'integrations', pluginId);
}

const resolved = (path: string, otherwise = normalize(path)) => realpath(path).catch(() => otherwise);

const isFile = (path: string) =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );

/** Undefined when there is none that can be read. */
const readManifest = (file: string): Promise<any> => readRegularJSON(file).catch(() => undefined);

async function analyse(loadPaths: unknown, directory: string, home: string) {
  const own = await resolved(directory, directory);
  const conflicts: PluginSource[] = [];
  let linked = false;
  for (const value of Array.isArray(loadPaths) ? (loadPaths as unknown[]) : []) {
    if (typeof value !== 'string') continue;
    const path = value.startsWith('~/') ? join(home, value.slice(2)) : value;
    if (!isAbsolute(path)) continue;
    const file = await isFile(path);
    const managedEntry = !file || basename(path) === 'index.mjs';
    const source = file ? dirname(path) : path;
    const real = await resolved(source);
    if (real === own) linked ||= managedEntry;
    else if ((await readManifest(join(source, 'openclaw.plugin.json')))?.id === pluginId) {
      conflicts.push({ value, directory: source, real, managedEntry });
    }
  }
  return { linked, conflicts };
}

/** Whether OpenClaw's load paths lead to our folder, and to no other copy of the plugin. */
export async function isOpenClawPluginLinked(loadPaths: unknown, directory: string, home: string): Promise<boolean> {
  const { linked, conflicts } = await analyse(loadPaths, directory, home);
  if (conflicts.length > 0) throw new Failure('openclaw_plugin_other_source');
  return linked;
}

/**
 * The load paths without copies that test profiles beside ours left behind; undefined when there are none. Any other
 * copy is somebody's, and stays.
 */
export async function repairableLoadPaths(
  loadPaths: unknown,
  directory: string,
  socket: string,
  home: string,
): Promise<unknown[] | undefined> {
  const { linked, conflicts } = await analyse(loadPaths, directory, home);
  if (conflicts.length === 0) return undefined;
  const ambiguous = () => new Failure('openclaw_plugin_source_ambiguous');
  const own = await readManifest(join(directory, 'openclaw.plugin.json'));
  if (!linked || !isAbsolute(socket) || own?.id !== pluginId) throw ambiguous();

  const current = await resolved(dirname(socket));
  const parent = dirname(current);
  for (const conflict of conflicts) {
    const profile = await testProfileOf(conflict, parent);
    if (!profile || profile === current) throw ambiguous();
    if (await answers(join(profile, 'agent.sock'))) throw new Failure('openclaw_qa_profile_active');
  }
  const retired = new Set<unknown>(conflicts.map(({ value }) => value));
  return (loadPaths as unknown[]).filter((value) => !retired.has(value));
}

async function testProfileOf(source: PluginSource, parent: string): Promise<string | undefined> {
  const { directory, real, managedEntry } = source;
  const inside = relative(parent, real);
  const [folder = '', integrations, id, ...more] = inside.split(sep);
  const named = /^Tavirn-qa-[a-z\d][\w.-]*$/i.test(folder) && integrations === 'integrations' && id === pluginId;
  if (!managedEntry || !named || more.length > 0) return undefined;
  const above = resolve(directory, '../../..');
  if (join(await resolved(above), relative(above, directory)) !== real) return undefined;
  const metadata = await readManifest(join(directory, 'package.json'));
  if (metadata?.name !== pluginPackageName || metadata.tavirn?.pluginId !== pluginId) return undefined;
  return join(parent, folder.replace(/-openclaw$/i, ''));
}

/** Anything but a clear refusal counts as an answer. */
function answers(socket: string): Promise<boolean> {
  return new Promise((done) => {
    const connection = connect(socket);
    const settle = (active: boolean) => {
      connection.destroy();
      done(active);
    };
    connection.setTimeout(1000, () => settle(true));
    connection.once('connect', () => settle(true));
    connection.once('error', (error) => settle(!['ENOENT', 'ECONNREFUSED'].includes(systemCode(error) ?? '')));
  });
}
