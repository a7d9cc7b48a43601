/*
 * Decides which plugin release a native runtime should have and turns that decision into a
 * verified folder. `check` compares the installed version with the shipped release and, if that
 * isn't newer, with the registry. Its candidate goes to `stage`, and the folder from there goes to
 * `apply`. No state is kept here between the calls: the candidate carries what the next step
 * needs, and the presence of `integrity` tells a registry release from the shipped one.
 */
import type { PluginRegistry } from '../../clients/openclaw/plugin-registry.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { Manifest } from '../../contracts/profile.js';
import type { ReleaseCandidate, ReleaseStatus } from '../../contracts/runtimes/plugin-releases.js';
import { agentFacts } from '../../domain/runtimes/agents.js';
import { isCompatible, isPackage } from '../../domain/runtimes/plugin-packages.js';
import { isNewer, isVersion, supportsVersion } from '../../domain/version.js';
import type { PluginReleases } from '../../host/runtimes/setup/plugin-releases.js';

interface Dependencies {
  releases: PluginReleases;
  /** Null until the packages' names in the registry belong to us: anybody could publish under them. */
  registry: Pick<PluginRegistry, 'registryMetadata' | 'registryURL' | 'downloadNpmPlugin'> | null;
}

/**
 * A SHA-512 digest has 64 bytes, which base64 writes as 86 characters and two equals signs.
 */
const integrityForm = /^sha512-[A-Za-z\d+/]{86}==$/;

/**
 * Codes that begin with `plugin_` pass unchanged. Anything else, such as a refused connection,
 * becomes `plugin_registry_unavailable`, so callers can show the result without knowing the cause.
 */
export const registryFailure = (error: unknown): string => {
  const code = codeOf(error);
  return code.startsWith('plugin_') ? code : 'plugin_registry_unavailable';
};

/** Releases of the plugins inside native runtimes: which are there, and which one should be. */
export function createNativePackages({ releases, registry }: Dependencies) {
  /** Undefined when nothing is published under this tag. */
  async function published(
    runtime: string,
    tag: string,
    desktopVersion: string,
  ): Promise<ReleaseCandidate | undefined> {
    // The assertions hold because `check` calls this after it has found both a plugin for the
    // runtime and a registry.
    const of = agentFacts(runtime)!.plugin!;
    const metadata = await registry!.registryMetadata(of.name, tag, { missing: true });
    if (metadata === undefined) return undefined;
    const { integrity, tarball } = metadata?.dist ?? {};
    // A hyphen marks a prerelease, which `latest` must not carry. Under `next` both kinds are
    // accepted.
    const finished = tag !== 'latest' || !String(metadata?.version).includes('-');
    if (!isPackage(metadata, of) || !finished || !integrityForm.test(integrity)) {
      throw new Failure('plugin_package_invalid');
    }
    // An incompatible release is returned as well, with the desktop version it needs, so that
    // `check` can answer `incompatible` and not `current`.
    return {
      packageName: metadata.name,
      version: metadata.version,
      compatible: isCompatible(metadata, await releases.shippedMetadata(of), desktopVersion),
      tarball: registry!.registryURL(tarball),
      integrity,
      minimumDesktopVersion: metadata.tavirn.minimumDesktopVersion,
    };
  }

  async function check(manifest: Manifest, desktopVersion: string): Promise<ReleaseStatus> {
    const of = agentFacts(manifest.runtime)?.plugin;
    if (!of) return { status: 'current' };
    const installed = await releases.installedVersion(manifest);
    // An unreadable version is a failure; calling it current would hide a broken installation.
    if (!installed) throw new Failure('runtime_identity_unavailable');
    const { version } = await releases.shippedMetadata(of);
    // A newer shipped release wins without a request, whatever the registry may hold. Its
    // candidate has no `integrity`, which later sends `stage` to the shipped folder.
    if (isNewer(version, installed)) return { status: 'available', candidate: { version, compatible: true } };
    if (!registry) return { status: 'current' };

    const tags = desktopVersion.includes('-') ? ['latest', 'next'] : ['latest'];
    // Settled one by one, so that a failure under `next` doesn't discard a good answer under
    // `latest`.
    const looked = await Promise.allSettled(tags.map((tag) => published(manifest.runtime, tag, desktopVersion)));
    // Drops failed look-ups and tags without a release alike; the failures are picked up again
    // below.
    const found = looked.flatMap((answer) => (answer.status === 'fulfilled' && answer.value) || []);
    const newer = found
      .filter((release) => isNewer(release.version, installed))
      .sort((a, b) => (isNewer(a.version, b.version) ? -1 : 1));
    // The list runs from newest to oldest. If 0.3.0 can't run here but 0.2.0 can, 0.2.0 is taken;
    // if neither can, 0.3.0 is reported as incompatible.
    const candidate = newer.find(({ compatible }) => compatible) ?? newer[0];
    if (candidate) return { status: candidate.compatible ? 'available' : 'incompatible', candidate };
    // Without a newer release a failed look-up must surface, since the tag that failed might have
    // held one.
    const failed = looked.find((answer) => answer.status === 'rejected');
    if (failed) throw new Failure(registryFailure(failed.reason), { cause: failed.reason });
    return { status: found.length > 0 ? 'current' : 'unpublished' };
  }

  return {
    installedVersion: releases.installedVersion,
    check,

    /** Gives the folder of the verified release. */
    async stage(manifest: Manifest, desktopVersion: string, candidate?: ReleaseCandidate): Promise<string> {
      const of = agentFacts(manifest.runtime)?.plugin;
      if (!of) throw new Failure('runtime_instance_unavailable');
      // A missing candidate ends here too, with the same code as an incompatible one.
      if (!candidate?.compatible || !isVersion(candidate.version)) throw new Failure('plugin_host_update_required');
      // Shipped and downloaded folders go through this same reading of the plan.
      const verify = (folder: string) => releases.readPlan(folder, of, desktopVersion);
      const { packageName, version, integrity, tarball } = candidate;
      if (!integrity) {
        const folder = releases.shippedFolder(of);
        // The shipped release may have been replaced since the check, so its version has to be the
        // one that was offered. The shipped folder itself is returned, not a copy.
        if ((await verify(folder)).version !== version) throw new Failure('plugin_package_invalid');
        return folder;
      }
      // The candidate comes from outside, so its package name is compared with that of the
      // manifest's runtime before anything is downloaded.
      if (!registry || packageName !== of.name || !tarball) throw new Failure('plugin_package_invalid');
      const release = { packageName, version, integrity, tarball, compatible: true };
      const { source } = await registry.downloadNpmPlugin(release, releases.folderOf(manifest), verify);
      // The folder from `keep` is the one to apply, not the download's `source`. A different build
      // of a version already kept is refused there.
      return releases.keep(manifest, source, desktopVersion);
    },
    apply: releases.apply,
    repair: releases.repairSource,
    renew: releases.renew,

    /** Fails unless the installed plugin knows what a connection check is. */
    async ensureConnectionCheck(manifest: Manifest): Promise<void> {
      const { runtime } = manifest;
      const first = agentFacts(runtime)?.checksSince;
      // Runtimes without a `checksSince` pass before their installed version is read.
      if (!first || supportsVersion(await releases.installedVersion(manifest), first)) return;
      throw new Failure(`${runtime}_connection_check_upgrade_required`);
    },
  };
}

export type NativePackages = ReturnType<typeof createNativePackages>;
