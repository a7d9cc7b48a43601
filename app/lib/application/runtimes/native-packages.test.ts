/*
 * Exercises the package service on real folders, real tar archives and a loopback registry.
 * `writeRelease` builds a plugin folder together with its plan of hashes, and `computer` lays out
 * a shipped release, an installed one and a registry that serves what `published` holds when a
 * request comes in. The tests then follow a release from check to stage, apply and repair, and
 * look at the files on disk as well as at the answers.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { watchFlushes } from '../../../../test/support/flushes.js';
import { loopback } from '../../../../test/support/loopback.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createPluginRegistry } from '../../clients/openclaw/plugin-registry.js';
import type { RuntimeManifest } from '../../contracts/profile.js';
import { createPluginReleases } from '../../host/runtimes/setup/plugin-releases.js';
import { createNativePackages } from './native-packages.js';

const name = '@tavirn/hermes-origin';
const sources = ['plugin.yaml', 'identity.py', '__init__.py'];
/**
 * Gives the hash object and not a string, because the plan wants hex while the registry's
 * integrity wants base64.
 */
const digest = (content: Buffer, algorithm = 'sha256') => createHash(algorithm).update(content);

interface Release {
  version: string;
  /**
   * Lowest desktop version that can run the release. The default of 0.2.9 lies under the 0.3.0
   * that the tests pass, so a release is compatible unless a case says otherwise.
   */
  needs?: string;
  /** Tells two builds of one version apart. */
  build?: string;
}

/** Writes a release of the Hermes plugin. */
function writeRelease(folder: string, { version, needs = '0.2.9', build = '' }: Release): string {
  // Accepts an existing folder too, which lets the last test write 0.1.8 over an installed 0.1.7.
  mkdirSync(folder, { recursive: true });
  const tavirn = { pluginId: 'hermes-origin', contractVersion: 1, minimumDesktopVersion: needs };
  // Version and build are part of the bytes, so two builds of 0.2.0 differ in their hashes
  // although both call themselves 0.2.0.
  for (const file of sources) writeFileSync(join(folder, file), `version: ${version}\n# ${file} ${build}\n`);
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name, version, tavirn }));
  // Hashes are read back from disk, after package.json has been written, so that it is covered
  // too. The plan can't list itself.
  const files = [...sources, 'package.json'].map((file) => [
    file,
    digest(readFileSync(join(folder, file))).digest('hex'),
  ]);
  const plan = { packageName: name, version, artifacts: Object.fromEntries(files) };
  writeFileSync(join(folder, 'update-plan.json'), JSON.stringify(plan));
  return folder;
}

/** Hermes with an installed plugin, on a desktop that brings a release along, and a registry with others. */
async function computer(installed: string, shipped = installed, published: Record<string, Release> | null = {}) {
  // With `published` as null there is no registry at all; the default empty object gives a
  // registry that answers 404 to whatever it is asked.
  const home = temporaryFolder();
  const at = (...path: string[]) => join(home, ...path);
  writeRelease(at('shipped/hermes-origin'), { version: shipped });
  const live = writeRelease(at('hermes/plugins/tavirn-origin'), { version: installed });
  // The same identity goes into the manifest and into connection.json. That match marks the plugin
  // folder as this installation's own: a manifest with another installationId is refused further
  // down.
  const identity = {
    instanceId: 'one',
    installationId: 'two',
    root: at('root'),
    space: 'home',
    service: 'https://a.b',
  };
  mkdirSync(at('root'));
  const connect = (folder: string) => {
    writeFileSync(join(folder, 'connection.json'), JSON.stringify(identity), { mode: 0o600 });
    return join(folder, 'connection.json');
  };
  connect(live);
  const manifest: RuntimeManifest = {
    runtime: 'hermes',
    ...identity,
    configFile: connect(at('root')),
    pluginPath: live,
    pluginReleaseDirectory: at('releases'),
    pluginVersion: installed,
  };

  const origin = await loopback((request, response) => {
    // Splitting comes before decoding, so a scoped name whose slash is encoded stays one segment
    // and can equal `name`. The empty piece before the leading slash is skipped.
    const [, file = '', tag = ''] = request.url!.split('/').map(decodeURIComponent);
    // `/<name>/<tag>` asks for metadata and `/archive/<tag>` for the tarball. Other paths look up
    // an empty key, find nothing and end in the 404.
    const release = published?.[file === 'archive' ? tag : file === name ? tag : ''];
    if (!release) return response.writeHead(404).end();
    // npm archives hold their files below a top folder called `package`, hence the extra level.
    const folder = writeRelease(join(temporaryFolder(), 'package'), release);
    // The metadata request and the archive request each build the release afresh. Their bytes must
    // still be equal, or the sha512 announced by one wouldn't fit the other, so the modification
    // time is fixed.
    const archive = execFileSync('tar', [
      '--format=ustar',
      '--mtime=2026-01-01',
      '-czf',
      '-',
      '-C',
      join(folder, '..'),
      'package',
    ]);
    if (file === 'archive') return response.end(archive);
    const metadata = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    const integrity = `sha512-${digest(archive, 'sha512').digest('base64')}`;
    // `origin` is assigned by the time a request arrives, and the tarball address leads back to
    // this same handler.
    response.end(JSON.stringify({ ...metadata, dist: { integrity, tarball: `${origin}/archive/${tag}` } }));
  });
  const releases = createPluginReleases({ shipped: () => at('shipped') });
  // A null `published` passes straight through as the missing registry.
  const packages = createNativePackages({ releases, registry: published && createPluginRegistry({ origin }) });
  // Hands out the very object that the handler reads, so a test can alter a release after setup.
  return { at, live, manifest, packages, published: published! };
}

// The columns are a title, the arguments of `computer` (installed, shipped, published), the
// desktop version and what is expected. In the preview case 0.4.0-beta.2 has a hyphen, so both
// tags are asked; 0.3.0-beta.1 needs 0.9.0 and drops out, which leaves 0.2.0.
test.each<[string, Awaited<Parameters<typeof computer>>, string, object]>([
  ['the shipped release needs no registry', ['0.1.8', '0.1.9', null], '0.3.0', { version: '0.1.9' }],
  ['nobody is asked before the name is ours', ['0.1.8', '0.1.8', null], '0.3.0', { status: 'current' }],
  ['nothing is published', ['0.1.8'], '0.3.0', { status: 'unpublished' }],
  ['nothing newer', ['0.1.8', '0.1.8', { latest: { version: '0.1.8' } }], '0.3.0', { status: 'current' }],
  [
    'a stable desktop takes stable releases',
    ['0.1.8', '0.1.8', { latest: { version: '0.2.0' }, next: { version: '0.3.0-beta.1' } }],
    '0.3.0',
    { version: '0.2.0' },
  ],
  [
    'a preview takes the newest of both that it can run',
    [
      ...(['0.1.8', '0.1.8'] as const),
      { latest: { version: '0.2.0' }, next: { version: '0.3.0-beta.1', needs: '0.9.0' } },
    ],
    '0.4.0-beta.2',
    { version: '0.2.0' },
  ],
  [
    'a release for a later desktop',
    ['0.1.8', '0.1.8', { latest: { version: '0.2.0', needs: '0.9.0' } }],
    '0.3.0',
    { status: 'incompatible', version: '0.2.0' },
  ],
])('%s', async (_name, setup, desktopVersion, expected) => {
  const { packages, manifest } = await computer(...setup);
  const { status, candidate } = await packages.check(manifest, desktopVersion);
  // Cases that name no status expect `available`, since `expected` is spread over that default.
  expect({ status, version: candidate?.version }).toMatchObject({ status: 'available', ...expected });
});

test('an unreachable registry, or a preview sold as a release, is a failure and no "current"', async () => {
  // Here `latest` carries a version with a hyphen, which is refused although 0.2.0-beta.1 would be
  // newer than 0.1.8.
  const { packages, manifest } = await computer('0.1.8', '0.1.8', { latest: { version: '0.2.0-beta.1' } });
  await expect(packages.check(manifest, '0.3.0')).rejects.toThrow('plugin_package_invalid');
  // Shipped and installed are both 0.1.8, so the check can't settle on the shipped release and has
  // to ask the registry.
  const { at } = await computer('0.1.8');
  const offline = createNativePackages({
    releases: createPluginReleases({ shipped: () => at('shipped') }),
    registry: createPluginRegistry({ origin: 'http://127.0.0.1:9' }),
  });
  await expect(offline.check(manifest, '0.3.0')).rejects.toThrow('plugin_registry_unavailable');
});

test('an update replaces the plugin and keeps what the installation added', async () => {
  const { packages, manifest, live, at } = await computer('0.1.8', '0.1.8', { latest: { version: '0.2.0' } });
  // A file that no release plan mentions; it has to survive the switch.
  writeFileSync(join(live, 'notes.txt'), 'mine');
  const taken = await watchFlushes(at());
  const { candidate } = await packages.check(manifest, '0.3.0');
  const release = await packages.stage(manifest, '0.3.0', candidate);
  expect(release).toBe(at('releases', '0.2.0'));

  // Stands for a failure in the middle of the switch. The version read afterwards is still 0.1.8,
  // so `apply` has to undo what it did before it rejects.
  const switched = () => {
    throw new Error('another account');
  };
  await expect(packages.apply(manifest, release, '0.3.0', switched)).rejects.toThrow('another account');
  expect(await packages.installedVersion(manifest)).toBe('0.1.8');
  const updated = await packages.apply(manifest, release, '0.3.0', () => {});
  expect(taken()).toEqual([]);
  // `apply` gives a new manifest and later calls must use that one, because the old one still says
  // 0.1.8.
  expect(updated.pluginVersion).toBe('0.2.0');
  expect(await packages.installedVersion(updated)).toBe('0.2.0');
  // The plan is missing from this list: it belongs to the release folder and doesn't stay with the
  // installed plugin.
  expect(readdirSync(live).sort()).toEqual([...sources, 'package.json', 'connection.json', 'notes.txt'].sort());
  // No backup or half-written copy may remain beside the plugin.
  expect(readdirSync(join(live, '..'))).toEqual(['tavirn-origin']);
  // A second run on the updated manifest is an error and doesn't pass as a success without effect.
  await expect(packages.apply(updated, release, '0.3.0', () => {})).rejects.toThrow('plugin_update_changed');

  // A repair never goes back behind it.
  expect(await packages.repair(updated, '0.3.0')).toBe(release);
  // With the kept folder deleted, the same call answers with the shipped release instead.
  rmSync(release, { recursive: true });
  expect(await packages.repair(updated, '0.3.0')).toBe(at('shipped/hermes-origin'));
});

test('takes neither changed files nor another build of a known version, and leaves the folder of others alone', async () => {
  const { packages, manifest, live, published, at } = await computer('0.1.8', '0.1.8', {
    latest: { version: '0.2.0' },
  });
  const stage = async () => packages.stage(manifest, '0.3.0', (await packages.check(manifest, '0.3.0')).candidate);
  const release = await stage();
  // Metadata and archive of the second build agree with each other, so the mismatch arises against
  // the 0.2.0 that is already kept.
  published.latest!.build = 'second';
  await expect(stage()).rejects.toThrow('plugin_integrity_mismatch');
  // The refused build leaves no folder of its own behind.
  expect(readdirSync(at('releases'))).toEqual(['0.2.0']);

  const foreign = { ...manifest, installationId: 'another' };
  await expect(packages.apply(foreign, release, '0.3.0', () => {})).rejects.toThrow('runtime_plugin_name_conflict');
  // Changed after staging had verified it, which shows that `apply` checks the hashes once more.
  writeFileSync(join(release, 'identity.py'), 'changed');
  await expect(packages.apply(manifest, release, '0.3.0', () => {})).rejects.toThrow('plugin_integrity_mismatch');
  // The installed files still carry the old version, so the refusal came before they were
  // replaced.
  expect(readFileSync(join(live, 'identity.py'), 'utf8')).toContain('0.1.8');
});

test('knows plugins from before there were package files, and which ones can answer a connection check', async () => {
  const { packages, manifest, live } = await computer('0.1.7');
  // 0.1.7 is just too old for a connection check and the 0.1.8 written below is enough, so both
  // sides of the limit are covered.
  await expect(packages.ensureConnectionCheck(manifest)).rejects.toThrow('hermes_connection_check_upgrade_required');
  // The version must still be found from the files that remain.
  rmSync(join(live, 'package.json'));
  expect(await packages.installedVersion(manifest)).toBe('0.1.7');
  writeRelease(live, { version: '0.1.8' });
  // Resolving without an error is the whole assertion.
  await packages.ensureConnectionCheck(manifest);
});
