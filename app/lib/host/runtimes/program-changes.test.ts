import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { executable } from '../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createProgramChanges } from './program-changes.js';

test('notices that a program has gone, but not that it moved along the search path', async () => {
  const [home, PATH] = [temporaryFolder(), temporaryFolder()];
  const binary = executable(join(home, 'hermes'), 'exit 0');
  let environment: NodeJS.ProcessEnv | undefined = { PATH };
  const isServed = createProgramChanges({
    environment: () => environment,
    detect: async () => ({ binary, version: '1.0.0' }),
    supports: () => true,
  });
  const connections = { cli: { enabled: true }, gateway: { enabled: false } };
  const manifest = { runtime: 'hermes', binary, connections };
  expect(await isServed(manifest)).toBe(true);
  renameSync(binary, join(PATH, 'hermes'));
  expect(await isServed(manifest)).toBe(true);
  renameSync(join(PATH, 'hermes'), binary + '.old');
  expect(await isServed(manifest)).toBe(false);
  environment = undefined;
  expect(await isServed(manifest)).toBe(true);
  expect(await isServed({ ...manifest, connections: { cli: { enabled: false } } })).toBe(true);
});
