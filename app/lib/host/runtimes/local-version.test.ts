import { expect, test } from 'vitest';
import { localVersion } from './local-agents.js';

test.each([
  ['codex', 'codex-cli v1.2.3-beta\nnode 20.1.0', '1.2.3'],
  ['claude-code', 'no version\n1.2.3', ''],
  ['deepseek-harness', 'dsh 0.2.3-alpha.2 (x)', '0.2.3-alpha.2'],
  ['hermes', 'Hermes 0.9.1', '0.9.1'],
  ['hermes', 'Hermes vUnknown (2026.1), python 3.12.1', '构建 2026.1'],
  ['hermes', 'Hermes unknown, python 3.12.1', '版本未知'],
])('%s: %j', (runtime, output, version) => {
  expect(localVersion(runtime, output)).toBe(version);
});
