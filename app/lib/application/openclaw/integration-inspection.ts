import type { AccountContext } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import type { Now } from '../../contracts/time.js';
import { openClawFeatures } from '../../domain/openclaw/integration.js';
import { assertOpenClawPolicy, pluginRuns } from '../../domain/openclaw/plugin-policy.js';
import { pluginConfigurationErrors } from '../../host/openclaw/configuration.js';
import type { OpenClawHost } from '../../host/openclaw/openclaw-host.js';

export type IntegrationContext = AccountContext<
  Pick<ProfileView, 'baseURL' | 'spaceId' | 'mode' | 'agentVersion' | 'integration'>
>;

interface Dependencies {
  host: Pick<OpenClawHost, 'available' | 'plugins' | 'version' | 'linked' | 'readConnection' | 'socket'>;
  /** Learns of an OpenClaw that has updated itself. */
  saveVersion(context: IntegrationContext, version: string): Promise<void>;
  now: Now;
}

/** What an inspection may find. Anything else is told as an unknown state. */
const tellable = new Set([
  ...pluginConfigurationErrors,
  'openclaw_hook_permission_denied',
  'openclaw_version_unsupported',
  'openclaw_version_unknown',
  'openclaw_connection_binding_stale',
  'openclaw_plugin_other_source',
]);

/** Compares what is recorded of the plugin with what OpenClaw's configuration and the plugin's folder say. */
export function createIntegrationInspection({ host, saveVersion, now }: Dependencies) {
  async function check(result: IntegrationRecord, context: IntegrationContext, assertCurrent: () => void) {
    const { owner } = context;
    const known = owner.agentVersion ?? '';
    const [plugins, version] = await Promise.all([host.plugins(), host.version().catch(() => known)]);
    assertCurrent();
    if (version !== known) await saveVersion(context, version);
    assertCurrent();
    result.enabled = pluginRuns(plugins);
    assertOpenClawPolicy(plugins, openClawFeatures(version), true);
    if (!(await host.linked(plugins))) throw new Failure('openclaw_connection_binding_stale');
    const { socket, service, space, installationId } = await host.readConnection();
    assertCurrent();
    const reachesUs = socket === host.socket() && service === owner.baseURL && space === owner.spaceId;
    // Accounts may share a space. Whichever installed the plugin last has it.
    const isOurs = !result.installationId || installationId === result.installationId;
    if (!reachesUs || !isOurs) throw new Failure('openclaw_connection_binding_stale');
    result.configurationCheckedAt = Math.floor(now() / 1000);
    if (result.activationPending && result.enabled) result.activationPending = false;
  }

  /** `assertCurrent` fails the inspection as soon as the record is overtaken. */
  return async function inspect(context: IntegrationContext, assertCurrent: () => void): Promise<IntegrationRecord> {
    const result = { installed: false, ...context.owner.integration } as IntegrationRecord;
    if (!result.installed || result.installPersisted || !host.available()) return result;
    try {
      await check(result, context, assertCurrent);
    } catch (error) {
      assertCurrent();
      const code = codeOf(error);
      if (result.activationPending) result.activationCheckError = 'openclaw_plugin_enable_unconfirmed';
      else result.error = tellable.has(code) ? code : 'openclaw_hook_policy_unknown';
    }
    return result;
  };
}
