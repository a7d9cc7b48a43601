import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { executable } from '../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { createAgentProbe } from './agent-probe.js';

test('finds the first OpenClaw that works', async () => {
  const home = temporaryFolder();
  const logged: unknown[] = [];
  const probe = createAgentProbe({
    searchPath: async () => `relative:${home}/one::${home}/two`,
    environment: () => ({ PATH: process.env.PATH }),
    log: async (...line) => void logged.push(line),
    home,
  });
  await expect(probe.detect(null, '')).rejects.toThrow('openclaw_not_found_select_executable');

  const broken = executable(join(home, 'one/openclaw'), 'exit 1');
  await expect(probe.detect(null, '')).rejects.toThrow('openclaw_probe_failed_check_logs');
  expect(logged).toEqual([['agent', 'OpenClaw 探测失败', { path: broken, error: 'openclaw_probe_failed' }]]);

  // A script whose interpreter is gone fails as if it weren't there itself.
  writeFileSync(broken, '#!/gone/node\n');
  await expect(probe.detect(null, '')).rejects.toThrow('openclaw_probe_failed_check_logs');

  const working = executable(join(home, '.openclaw/bin/openclaw'), 'echo OpenClaw 2026.4.24');
  expect(await probe.detect(null, broken)).toEqual({ path: working, version: 'OpenClaw 2026.4.24' });
  await expect(probe.detect(broken, working)).rejects.toThrow('openclaw_probe_failed_check_logs');
});
