import type { RegistryCandidate } from '../../contracts/openclaw/plugin-update.js';
import type { ProfileView } from '../../contracts/profile.js';
import type { Now } from '../../contracts/time.js';
import { openClawFeatures } from '../../domain/openclaw/integration.js';

export interface RegistryCandidatesDependencies {
  account: { readonly profile: ProfileView | null };
  /** Of the application. Without a package name nothing is looked up. */
  metadata: { version: string; tavirnPluginPackage?: string };
  npmPluginCandidate(lookup: {
    packageName: string;
    desktopVersion: string;
    hostVersion: string;
  }): Promise<RegistryCandidate>;
  now: Now;
}

const freshFor = 6 * 60 * 60 * 1000;

/** The newest release of the plugin in the registry, looked up a few times a day. */
export function createRegistryCandidates({
  account,
  metadata,
  npmPluginCandidate,
  now,
}: RegistryCandidatesDependencies) {
  /** The versions for which the candidate was judged. */
  let key = '';
  let candidate: RegistryCandidate | undefined;
  let lookedUpAt = -Infinity;
  let running: { key: string; done: Promise<void> } | null = null;

  function lookUp(packageName: string, hostVersion: string, wanted: string, found: () => void) {
    if (key !== wanted) candidate = undefined;
    key = wanted;
    const done = npmPluginCandidate({ packageName, desktopVersion: metadata.version, hostVersion })
      .then(
        (latest) => {
          candidate = latest;
          found();
        },
        // What was found before still holds.
        () => {},
      )
      .finally(() => {
        lookedUpAt = now();
        running = null;
      });
    return { key: wanted, done };
  }

  /** With `force` a new look-up is awaited; otherwise it goes on by itself, and `found` tells that there is more. */
  return async function latest(force: boolean, found: () => void): Promise<RegistryCandidate | undefined> {
    const packageName = metadata.tavirnPluginPackage;
    const agentVersion = account.profile?.agentVersion;
    if (!packageName || !agentVersion) return undefined;
    const { version } = openClawFeatures(agentVersion);
    const wanted = `${metadata.version}|${version}`;
    if (running && running.key !== wanted) {
      if (!force) return undefined;
      await running.done;
      return latest(force, found);
    }
    if (!force && key === wanted && now() - lookedUpAt < freshFor) return candidate;
    running ??= lookUp(packageName, version, wanted, found);
    if (force) await running.done;
    return candidate;
  };
}
