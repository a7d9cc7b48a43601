// `npm test` runs all tests, `npm test -- PATH` those under a path; other Vitest options work too.
import { existsSync, mkdtempSync, readFileSync, rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { withDesktop } from './desktop.mjs';
import { main, run, withoutCertificates } from './run.mjs';
import { root, setUp } from './setup.mjs';

const memory = '/dev/shm';

/** In memory nothing waits for a disk. Some systems let no program start from there. */
function isRoomy() {
  if (!existsSync(memory)) return false;
  const mounts = readFileSync('/proc/mounts', 'utf8').split('\n');
  const [, , , options = 'noexec'] = mounts.findLast((line) => line.split(' ')[1] === memory)?.split(' ') ?? [];
  const { bavail, bsize } = statfsSync(memory);
  return !options.split(',').includes('noexec') && bavail * bsize > 6 * 2 ** 30;
}

await main(async () => {
  await setUp(['agents', 'window', 'virtual', 'tests']);
  const args = ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)];
  const folder = isRoomy() && mkdtempSync(join(memory, 'tavirn-tests-'));
  try {
    return await withDesktop((desktop) => {
      const env = { ...withoutCertificates(desktop), ...(folder && { TMPDIR: folder }) };
      return run(process.execPath, args, { cwd: root, env });
    });
  } finally {
    if (folder) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});
