import { join } from 'node:path';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { OpenClawFeatures } from '../../../domain/openclaw/integration.js';
import { assertOpenClawPolicy, pluginId, type PluginsSection } from '../../../domain/openclaw/plugin-policy.js';
import { pluginPackageName } from '../../../domain/openclaw/plugin-releases.js';
import { supportsVersion } from '../../../domain/version.js';
import { inspectPluginUpdate, readPluginPlan, readRegularJSON } from './plugin-plan.js';

interface Installed {
  /** The release that would be installed. */
  source: string;
  destination: string;
  config: PluginsSection;
  features: OpenClawFeatures;
  desktopVersion: string;
  linked: boolean;
}

/** Whether the installed copy may stay: it is this release, or a newer one that works with us. */
export async function canReusePlugin(installed: Installed): Promise<boolean> {
  const { source, destination, config, features, linked } = installed;
  const activePlatforms = ['github', 'feishu', 'lark'];
  const { state } = await inspectPluginUpdate({ source, destination, activePlatforms });
  if (state !== 'current' && state !== 'newer_installed') return false;
  if (state === 'newer_installed') await assertUsable(installed);
  if (!linked) return false;
  try {
    assertOpenClawPolicy(config, features, true);
    return true;
  } catch (error) {
    // Installing it again gives it its permission back.
    if (state === 'current' && codeOf(error) === 'openclaw_hook_permission_denied') return false;
    throw error;
  }
}

/** An older desktop never puts its own copy in the place of a newer one. */
async function assertUsable({ destination, features, desktopVersion, linked }: Installed): Promise<void> {
  if (!linked) throw new Failure('openclaw_plugin_path_conflict');
  const plan = await readPluginPlan(destination);
  const { name, tavirn = {} } = await readRegularJSON(join(destination, 'package.json'));
  const { minimumDesktopVersion } = tavirn;
  const ours = name === pluginPackageName && tavirn.pluginId === pluginId && tavirn.contractVersion === 2;
  if (!ours || !minimumDesktopVersion) throw new Failure('openclaw_plugin_plan_invalid');
  const supported =
    supportsVersion(desktopVersion, minimumDesktopVersion) &&
    supportsVersion(features.version, plan.minimumOpenClawVersion);
  if (!supported) throw new Failure('plugin_host_update_required');
}
