/*
 * Tests the plugin registry client against a local server, and the unpacking of plugin archives.
 * `registry` packs the shipped plugin with `pack`, serves it beside a matching release record, and
 * lets a test replace fields of that record. A candidate found there goes on to the download,
 * where altered copies of it must be refused. The last test feeds archives to `unpackPlugin`
 * directly, some with edited tar headers.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { loopback } from '../../../../test/support/loopback.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { unpackPlugin } from '../../host/openclaw/setup/plugin-archive.js';
import { readRegularJSON } from '../../host/openclaw/setup/plugin-plan.js';
import { createPluginRegistry } from './plugin-registry.js';

const shipped = join(import.meta.dirname, '../../../integrations/openclaw');
const packageName = '@tavirn/openclaw-origin';
const lookup = { packageName, desktopVersion: '0.3.0', hostVersion: '2026.4.24' };

/** What a package of these files looks like. */
function pack(prepare: (folder: string) => void): Buffer {
  const parent = temporaryFolder();
  mkdirSync(join(parent, 'package'));
  prepare(join(parent, 'package'));
  // `-C` makes the paths in the archive start at `package`, and `-` writes it to standard output.
  // The first entry is the folder, which the offsets in the last test rely on.
  return execFileSync('tar', ['--format=ustar', '-czf', '-', '-C', parent, 'package']);
}

/** A registry with one release of the shipped plugin. */
async function registry(change: Record<string, unknown> = {}) {
  const archive = pack((folder) => cpSync(shipped, folder, { recursive: true }));
  const { tavirn, version } = await readRegularJSON(join(shipped, 'package.json'));
  // The hash covers the compressed archive, as it is downloaded.
  const integrity = `sha512-${createHash('sha512').update(archive).digest('base64')}`;
  const origin = await loopback((request, response) => {
    if (request.url === '/plugin.tgz') return response.end(archive);
    // The name is one path segment, so its slash is encoded too: `%40tavirn%2Fopenclaw-origin`.
    if (request.url !== `/${encodeURIComponent(packageName)}/latest`) return response.writeHead(404).end();
    const release = { name: packageName, version, tavirn, dist: { integrity, tarball: `${origin}/plugin.tgz` } };
    // `change` replaces whole top-level fields, so `{ dist: {} }` removes both the integrity and
    // the tarball address.
    response.end(JSON.stringify({ ...release, ...change }));
  });
  return { client: createPluginRegistry({ origin }), version };
}

test('finds, downloads and verifies a release', async () => {
  const { client, version } = await registry();
  const candidate = await client.npmPluginCandidate(lookup);
  expect(candidate).toMatchObject({ version, compatible: true });
  const cache = join(temporaryFolder(), 'plugin-cache');
  const { source, plan } = await client.downloadNpmPlugin(candidate, cache);
  expect(plan.version).toBe(version);
  expect(readdirSync(source)).toContain('update-plan.json');

  // With `==` this makes 88 base64 characters, the length of a 64-byte SHA-512 digest. The value
  // is well formed and fails because it doesn't match.
  const digest = 'A'.repeat(86);
  // Each change spoils one field of a candidate that was just downloaded successfully, so the code
  // can be traced to that field.
  const refused: [object, string][] = [
    [{ integrity: `sha512-${digest}==` }, 'plugin_integrity_mismatch'],
    [{ version: '9.9.9' }, 'plugin_package_invalid'],
    [{ packageName: '@tavirn/other' }, 'plugin_package_invalid'],
    [{ tarball: 'https://elsewhere.example/plugin.tgz' }, 'plugin_registry_url_invalid'],
    [{ tarball: candidate.tarball.replace('//', '//me:secret@') }, 'plugin_registry_url_invalid'],
    [{ tarball: `${candidate.tarball}.old` }, 'plugin_registry_unavailable'],
  ];
  for (const [change, code] of refused) {
    await expect(client.downloadNpmPlugin({ ...candidate, ...change }, cache)).rejects.toThrow(code);
  }
  // The one entry is from the successful download; the six refused ones left nothing behind.
  expect(readdirSync(cache)).toHaveLength(1);

  // A release that needs a newer desktop is still found, but marked, and it's the download that
  // refuses it.
  const old = await client.npmPluginCandidate({ ...lookup, desktopVersion: '0.1.0' });
  expect(old.compatible).toBe(false);
  await expect(client.downloadNpmPlugin(old, cache)).rejects.toThrow('plugin_host_update_required');
});

test('without a registry no release is looked for', async () => {
  // Creating the client without an origin doesn't fail; the lookup does.
  const client = createPluginRegistry({ origin: undefined });
  await expect(client.npmPluginCandidate(lookup)).rejects.toThrow('plugin_registry_unavailable');
});

test.each([{ name: 'other' }, { version: 'new' }, { tavirn: { pluginId: 'other' } }, { dist: {} }])(
  'takes no release with %j',
  async (change) => {
    const { client } = await registry(change);
    await expect(client.npmPluginCandidate(lookup)).rejects.toThrow('plugin_package_invalid');
  },
);

test('unpacks plain files alone', async () => {
  // With the folder's own entry, 100 files make 101 entries, which pass, and 101 files make 102,
  // which don't.
  const files = (count: number) => (folder: string) => {
    for (let index = 0; index < count; index++) writeFileSync(join(folder, `${index}`), 'x');
  };
  const unpack = (archive: Buffer) => unpackPlugin(archive, temporaryFolder());
  // The folder itself is an entry too.
  await unpack(pack(files(100)));
  // Tar works in blocks of 512 bytes: the folder's header is at 0, the file's header at 512, and
  // its content starts at 1024.
  const plain = gunzipSync(pack(files(1)));
  // Latin-1 maps each byte to one character and back, so a change that keeps the length of the
  // text keeps the header at 512 bytes.
  const altered = (change: (header: string) => string) => {
    // The entry of the file follows that of the folder.
    const header = Buffer.from(change(plain.toString('latin1', 512, 1024)), 'latin1');
    // A tar checksum is the sum of the header's bytes, with its own eight bytes from 148 counted
    // as spaces. Writing a fresh one makes sure that an altered header is refused for its path and
    // not for its checksum. The sum is taken on a copy, as `fill` changes the buffer.
    const sum = Buffer.from(header).fill(' ', 148, 156).reduce((total, byte) => total + byte, 0); // prettier-ignore
    header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148, 'latin1');
    return gzipSync(Buffer.concat([plain.subarray(0, 512), header, plain.subarray(1024)]));
  };
  // An unchanged header must pass, which shows that rebuilding the archive isn't what gets the
  // others refused.
  await unpack(altered((header) => header));
  // The replaced names are as long as the originals. The last archive has a changed first byte
  // under the old checksum. Its `fill` writes through `subarray` into `plain` itself, so it must
  // stay after the `altered` ones, which read `plain` when they are built.
  const refused = [
    pack(files(101)),
    pack((folder) => symlinkSync('/etc', join(folder, 'link'))),
    pack((folder) => {
      writeFileSync(join(folder, 'large'), '');
      // Extends the empty file to one byte over 1 MiB without writing the content.
      truncateSync(join(folder, 'large'), 1024 * 1024 + 1);
    }),
    altered((header) => header.replace('package/0\0\0\0', 'package/../x')),
    altered((header) => header.replace('package/0', 'another/0')),
    altered((header) => header.replace('package/0\0', 'package/\\x')),
    gzipSync(Buffer.concat([plain.subarray(0, 512), plain.subarray(512, 1024).fill(7, 0, 1)])),
  ];
  for (const archive of refused) await expect(unpack(archive)).rejects.toThrow('plugin_archive_invalid');
});
