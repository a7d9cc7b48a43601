import { Failure } from '../../contracts/failure.js';
import type { Frozen, IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import { accountBinding } from '../account/account-identity.js';

/** The oldest OpenClaw that the plugin works with. */
export const minimumOpenClawVersion = '2026.3.7';

/** The oldest that knows the configuration key `allowConversationAccess`. */
const conversationPolicyVersion = '2026.4.24';

export interface OpenClawFeatures {
  version: string;
  conversationPolicy: boolean;
}

export function openClawFeatures(text: unknown): OpenClawFeatures {
  const found = /\b(20\d\d)\.(\d{1,2})\.(\d+)(-[\w.-]+)?/.exec(String(text));
  const [version = '', year, month, patch, suffix = ''] = found ?? [];
  if (!found || Number(month) < 1 || Number(month) > 12) throw new Failure('openclaw_version_unknown');
  const numbers = [Number(year), Number(month), Number(patch)];
  const isAtLeast = (required: string) => {
    const wanted = required.split('.').map(Number);
    const differing = numbers.findIndex((number, index) => number !== wanted[index]);
    // A pre-release of the required version comes before it.
    return differing < 0 ? !suffix : numbers[differing]! > wanted[differing]!;
  };
  if (!isAtLeast(minimumOpenClawVersion)) throw new Failure('openclaw_version_unsupported');
  return { version, conversationPolicy: isAtLeast(conversationPolicyVersion) };
}

interface Health {
  binding: string;
  result: Frozen<IntegrationRecord>;
}

/** The account's installation as it was last inspected, else as it is recorded. */
export const latestRecord = (
  health: Health | null,
  owner: ProfileView | null,
): Frozen<IntegrationRecord> | undefined =>
  health && health.binding === accountBinding(owner) ? health.result : owner?.integration;

/** OpenClaw may have committed an installation without being able to reload it: then only the plugin itself can tell. */
export const awaitsPlugin = ({ reloadRequired, installPersisted, enabled }: Frozen<IntegrationRecord>): boolean =>
  reloadRequired === true && (!installPersisted || enabled === true);

/** With news of the installation, as long as there is one. */
export const withIntegration = (profile: ProfileView, news: Partial<IntegrationRecord>): ProfileView =>
  profile.integration ? { ...profile, integration: { ...profile.integration, ...news } } : profile;

/** Whether the OpenClaw integration can take work. */
export function integrationReady(status: {
  agent?: string;
  openClawPaused?: boolean;
  integration?: Readonly<Record<string, unknown>>;
}): boolean {
  const record = status.integration ?? {};
  return (
    !status.openClawPaused &&
    Boolean(status.agent && record.installed) &&
    !record.connectionRemoved &&
    Number(record.version) >= 2 &&
    record.enabled === true &&
    !record.reloadRequired &&
    !record.activationPending &&
    !record.error
  );
}
