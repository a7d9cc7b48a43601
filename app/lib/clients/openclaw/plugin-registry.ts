/*
 * Looks up the newest release of a plugin in a package registry and brings it into a local cache.
 * npmPluginCandidate turns the registry's metadata into a candidate, and downloadNpmPlugin takes
 * such a candidate, fetches its archive, compares the digest, unpacks it into a staging folder and
 * renames that folder once name and version agree. Requests go through requestBytes with a time
 * and size limit, and an archive's address must share the configured origin. Nothing is remembered
 * between calls, so a caller carries the candidate from one step to the next.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { PluginPlan, RegistryCandidate } from '../../contracts/openclaw/plugin-update.js';
import { pluginId } from '../../domain/openclaw/plugin-policy.js';
import { isChangeList, isOptionalVersion } from '../../domain/openclaw/plugin-releases.js';
import { isVersion, supportsVersion } from '../../domain/version.js';
import { unpackPlugin } from '../../host/openclaw/setup/plugin-archive.js';
import { readPluginPlan, readRegularJSON } from '../../host/openclaw/setup/plugin-plan.js';
import { requestBytes, type Fetcher } from '../../infrastructure/http.js';

interface Dependencies {
  /** Without it there are no releases to be had. */
  origin: string | undefined;
  fetcher?: Fetcher;
}

interface Lookup {
  packageName: string;
  desktopVersion: string;
  hostVersion: string;
}

interface MetadataOptions {
  /** Whether a release that doesn't exist is an answer. */
  missing?: boolean;
  signal?: AbortSignal;
}

interface Downloaded {
  source: string;
  plan: Pick<PluginPlan, 'version'>;
}

const tooLarge = 'plugin_download_too_large';
const invalid = (cause?: unknown) => new Failure('plugin_package_invalid', { cause });

/** Releases of our plugins in the public package registry. */
export function createPluginRegistry({ origin, fetcher }: Dependencies) {
  /** The address, if it lies in the registry. */
  function registryURL(value: unknown): string {
    const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : null;
    if (!url || url.origin !== origin || url.username || url.password) throw new Failure('plugin_registry_url_invalid');
    return url.href;
  }

  async function registryMetadata(packageName: string, tag: string, { missing, signal }: MetadataOptions = {}) {
    if (!origin) throw new Failure('plugin_registry_unavailable');
    const address = `${origin}/${encodeURIComponent(packageName)}/${encodeURIComponent(tag)}`;
    const limits = { fetcher, timeout: 10_000, maxBytes: 262_144, tooLarge };
    const { response, bytes } = await requestBytes(address, { signal }, limits);
    // A 404 gives undefined just where the caller asked for that; otherwise it falls through to
    // the failure below.
    if (missing && response.status === 404) return undefined;
    if (!response.ok) throw new Failure('plugin_registry_unavailable');
    return JSON.parse(bytes.toString('utf8'));
  }

  async function registryArchive(address: unknown, signal?: AbortSignal): Promise<Buffer> {
    const limits = { fetcher, timeout: 60_000, maxBytes: 4 * 1024 * 1024, tooLarge };
    const { response, bytes } = await requestBytes(registryURL(address), { signal }, limits);
    if (!response.ok) throw new Failure('plugin_registry_unavailable');
    return bytes;
  }

  return {
    registryURL,
    registryMetadata,
    registryArchive,

    /** The newest release of the OpenClaw plugin. */
    async npmPluginCandidate({ packageName, desktopVersion, hostVersion }: Lookup): Promise<RegistryCandidate> {
      if (!/^@[a-z\d-]+\/[a-z\d-]+$/.test(packageName)) throw invalid();
      const release = await registryMetadata(packageName, 'latest');
      // The empty object stands in for missing metadata, so that its fields are undefined and fail
      // the checks below instead of throwing a TypeError here.
      const { pluginId: id, contractVersion, changes, changesByLocale, ...needs } = release?.tavirn ?? {};
      const { minimumDesktopVersion, minimumOpenClawVersion } = needs;
      const { integrity, tarball } = release?.dist ?? {};
      // The name is compared first, which also proves that release exists before its version is
      // read. A SHA-512 digest has 64 bytes, which base64 writes as 86 characters and "==", hence
      // the pattern for integrity.
      const valid =
        release?.name === packageName &&
        isVersion(release.version) &&
        id === pluginId &&
        [1, 2].includes(contractVersion) &&
        isOptionalVersion(minimumDesktopVersion) &&
        isOptionalVersion(minimumOpenClawVersion) &&
        /^sha512-[A-Za-z\d+/]{86}==$/.test(integrity) &&
        isChangeList(changes);
      if (!valid) throw invalid();
      return {
        packageName,
        version: release.version,
        integrity,
        tarball: registryURL(tarball),
        changes,
        changesByLocale,
        compatible:
          supportsVersion(desktopVersion, minimumDesktopVersion) &&
          supportsVersion(hostVersion, minimumOpenClawVersion),
        minimumDesktopVersion,
        minimumOpenClawVersion,
      };
    },

    /** Gives a folder that is never changed again. */
    async downloadNpmPlugin(
      candidate: Pick<RegistryCandidate, 'packageName' | 'version' | 'integrity' | 'tarball' | 'compatible'>,
      cache: string,
      verify?: (folder: string) => Promise<Downloaded['plan']>,
    ): Promise<Downloaded> {
      if (!candidate.compatible) throw new Failure('plugin_host_update_required');
      const archive = await registryArchive(candidate.tarball);
      const digest = createHash('sha512').update(archive).digest('base64');
      // The digest covers the raw archive and is compared before unpacking, so bytes that differ
      // from the candidate's never reach the disk.
      if (`sha512-${digest}` !== candidate.integrity) throw new Failure('plugin_integrity_mismatch');

      await mkdir(cache, { recursive: true, mode: 0o700 });
      // Staging lies inside the cache because the rename below needs both names on one file
      // system.
      const staging = await mkdtemp(join(cache, 'download-'));
      try {
        await unpackPlugin(archive, staging);
        // A given verify takes the place of readPluginPlan and also waives the check of pluginId
        // below; name and version are compared either way.
        const plan = await (verify ?? readPluginPlan)(staging);
        const metadata = await readRegularJSON(join(staging, 'package.json')).catch((cause) => {
          throw invalid(cause);
        });
        const expected =
          metadata?.name === candidate.packageName &&
          plan.version === candidate.version &&
          (verify || metadata.tavirn?.pluginId === pluginId);
        if (!expected) throw invalid();
        // Twelve random bytes give 24 hex digits, so a second download of the same version gets
        // its own folder and leaves the first one alone.
        const source = join(cache, `verified-${randomBytes(12).toString('hex')}`);
        await rename(staging, source);
        return { source, plan };
      } catch (error) {
        // A failed step leaves no half-filled folder behind. With force, a folder that is already
        // gone doesn't hide the first error.
        await rm(staging, { recursive: true, force: true });
        throw error;
      }
    },
  };
}

export type PluginRegistry = ReturnType<typeof createPluginRegistry>;
