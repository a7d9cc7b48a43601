import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../contracts/failure.js';
import type { PluginPlan, PluginUpdate } from '../../../contracts/openclaw/plugin-update.js';
import { sha256 } from '../../../domain/facts.js';
import { minimumOpenClawVersion } from '../../../domain/openclaw/integration.js';
import { pluginId } from '../../../domain/openclaw/plugin-policy.js';
import {
  isChangeList,
  isOptionalVersion,
  pluginArtifacts,
  pluginUpdateSteps,
} from '../../../domain/openclaw/plugin-releases.js';
import { isVersion, supportsVersion } from '../../../domain/version.js';
import { createFileMemory } from '../../file-memory.js';
import { unlessMissing } from '../../files.js';

const maxFile = 1024 * 1024;
const scopes = ['core', 'github', 'feishu', 'lark'];

/** What the plugin is connected to, as its `connection.json` says. */
export interface PluginConnection {
  socket: string;
  service: string;
  space: string;
  installationId?: string;
}

/** No link is followed, and nothing larger is read. */
export async function readRegularFile(file: string, limit = maxFile): Promise<Buffer> {
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const entry = await handle.stat();
    if (!entry.isFile() || entry.size > limit) throw new Error('not a regular file of this size');
    return await handle.readFile();
  } finally {
    await handle.close();
  }
}

export const readRegularJSON = async (file: string, limit?: number): Promise<any> =>
  JSON.parse((await readRegularFile(file, limit)).toString('utf8'));

const sameList = (a: readonly string[], b: readonly string[]) => JSON.stringify(a) === JSON.stringify(b);

function isPlan(plan: PluginPlan): boolean {
  const { formatVersion, id, version, minimumOpenClawVersion: minimum, affectedScopes, artifacts } = plan;
  if (formatVersion !== 1 && formatVersion !== 2) return false;
  const names = Object.keys(artifacts).sort();
  return (
    /^[\w.-]{1,100}$/.test(id) &&
    plan.pluginId === pluginId &&
    isVersion(version) &&
    (formatVersion === 1 ? minimum === minimumOpenClawVersion : isOptionalVersion(minimum)) &&
    (affectedScopes === undefined ||
      (affectedScopes.length > 0 && affectedScopes.every((scope) => scopes.includes(scope)))) &&
    isChangeList(plan.changes) &&
    sameList(plan.steps, pluginUpdateSteps) &&
    sameList(names, [...pluginArtifacts[formatVersion]].sort())
  );
}

/** The plan of a plugin folder whose files are those that the plan names. */
export async function readPluginPlan(source: string): Promise<PluginPlan> {
  try {
    const plan = (await readRegularJSON(join(source, 'update-plan.json'))) as PluginPlan;
    if (!isPlan(plan) || (await differingFiles(source, plan)).length > 0) throw new Error('not as planned');
    const { version } = await readRegularJSON(join(source, 'package.json'));
    if (version !== plan.version) throw new Error('another version');
    return plan;
  } catch (cause) {
    throw new Failure('openclaw_plugin_plan_invalid', { cause });
  }
}

async function differingFiles(folder: string, { artifacts }: PluginPlan): Promise<string[]> {
  const compared = Object.entries(artifacts).map(async ([name, expected]) => {
    const digest = await readRegularFile(join(folder, name)).then(sha256, () => undefined);
    return digest === expected ? [] : [name];
  });
  return (await Promise.all(compared)).flat();
}

interface Inspection {
  /** A release of the plugin. */
  source: string;
  /** Where the plugin is installed. */
  destination: string;
  connection?: Partial<PluginConnection>;
  activePlatforms: readonly string[];
}

type LocalPluginUpdate = Omit<PluginUpdate, 'checkedAt'>;

const inspected = ['', 'update-plan.json', 'connection.json', ...pluginArtifacts[1]];
/** Only good news lasts: what couldn't be read may be readable the next time. */
const remembered = createFileMemory<Promise<LocalPluginUpdate>>(({ state }) => state === 'current');

/** What the release would mean for the installed copy. Reads files, and asks OpenClaw nothing. */
export function inspectPluginUpdate(inspection: Inspection): Promise<LocalPluginUpdate> {
  const files = [inspection.source, inspection.destination].flatMap((at) => inspected.map((name) => join(at, name)));
  return remembered(files, JSON.stringify(inspection), () => compare(inspection));
}

async function compare({ source, destination, connection, activePlatforms }: Inspection): Promise<LocalPluginUpdate> {
  const folder = await unlessMissing(lstat(destination));
  if (!folder) return { available: false, state: 'not_installed' };
  if (!folder.isDirectory()) throw new Failure('openclaw_plugin_path_conflict');

  const broken: LocalPluginUpdate = { available: false, state: 'repair_required', needsRepair: true };
  const installed = await installedVersionOf(destination);
  if (installed === undefined) return broken;
  const plan = await readPluginPlan(source);
  if (typeof installed !== 'string' || installed.length > 80) return broken;
  const summary = {
    planId: plan.id,
    version: plan.version,
    installedVersion: installed,
    changes: plan.changes,
    changesByLocale: plan.changesByLocale,
    steps: plan.steps,
    distribution: 'bundled' as const,
  };
  if (!isVersion(installed)) return { ...summary, ...broken };
  if (installed !== plan.version && supportsVersion(installed, plan.version)) {
    return { ...summary, available: false, state: 'newer_installed' };
  }
  const affected = plan.affectedScopes ?? ['core'];
  if (!affected.includes('core') && !affected.some((scope) => activePlatforms.includes(scope))) {
    return { ...summary, available: false, state: 'not_applicable' };
  }

  const changedFiles = await differingFiles(destination, plan);
  const differs = !supportsVersion(installed, plan.version);
  // A version never changes, so a differing file of the same version is damage and no update.
  const needsRepair =
    (!differs && changedFiles.length > 0) ||
    (connection !== undefined && !(await isConnectedTo(destination, connection)));
  const available = differs && !needsRepair;
  const state = needsRepair ? 'repair_required' : available ? 'update_available' : 'current';
  return { ...summary, available, state, changedFiles, needsRepair };
}

async function installedVersionOf(folder: string): Promise<unknown> {
  try {
    const { version = '' } = await readRegularJSON(join(folder, 'package.json'));
    await readRegularFile(join(folder, 'index.mjs'));
    return version;
  } catch {
    return undefined;
  }
}

async function isConnectedTo(folder: string, expected: Partial<PluginConnection>): Promise<boolean> {
  const connection = await readRegularJSON(join(folder, 'connection.json')).catch(() => null);
  const values = Object.entries(expected).filter(([, value]) => value !== undefined);
  return connection?.version === 1 && values.every(([name, value]) => connection[name] === value);
}
