import { Failure } from '../../contracts/failure.js';
import { isRecord } from '../json.js';
import type { OpenClawFeatures } from './integration.js';

export const pluginId = 'tavirn-origin';

/** What is read of the section `plugins` of OpenClaw's configuration. */
export interface PluginsSection {
  enabled?: unknown;
  /** Without any, every plugin is allowed. */
  allow?: unknown;
  deny?: unknown;
  load?: { paths?: unknown };
  entries?: Record<string, PluginEntry | undefined>;
}

interface PluginEntry {
  enabled?: unknown;
  hooks?: { allowConversationAccess?: unknown; allowPromptInjection?: unknown } | null;
}

const contains = (list: unknown) => Array.isArray(list) && list.includes(pluginId);

export const pluginEntry = (plugins: PluginsSection): PluginEntry => plugins.entries?.[pluginId] ?? {};

/** Neither explicitly enabled alone nor merely not forbidden: OpenClaw runs the plugin. */
export function pluginAllowed({ allow }: PluginsSection): boolean {
  return !Array.isArray(allow) || allow.length === 0 || contains(allow);
}

export function pluginRuns(plugins: PluginsSection): boolean {
  return (
    plugins.enabled !== false &&
    !contains(plugins.deny) &&
    pluginEntry(plugins).enabled === true &&
    pluginAllowed(plugins)
  );
}

/** Fails when the user's configuration forbids the plugin, or, with `requireEnabled`, doesn't let it work fully. */
export function assertOpenClawPolicy(
  plugins: unknown,
  features: Pick<OpenClawFeatures, 'conversationPolicy'>,
  requireEnabled = false,
): asserts plugins is PluginsSection {
  if (!isSection(plugins)) throw new Failure('openclaw_hook_policy_unknown');
  const { enabled, hooks } = pluginEntry(plugins);
  const refused =
    plugins.enabled === false ||
    contains(plugins.deny) ||
    [enabled, hooks?.allowConversationAccess, hooks?.allowPromptInjection].includes(false);
  const lacking =
    requireEnabled &&
    (!pluginRuns(plugins) || (features.conversationPolicy && hooks?.allowConversationAccess !== true));
  if (refused || lacking) throw new Failure('openclaw_hook_permission_denied');
}

export const isSection = (value: unknown): value is PluginsSection => isRecord(value);
