import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { executable } from '../../../../test/support/executables.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { CommandError, runCommand } from '../commands.js';
import { createLocalAgents, type Dependencies } from './local-agents.js';

/** A home folder with programs that print the given texts. */
function computer(programs: Record<string, string>, deps: Partial<Dependencies> = {}) {
  const home = temporaryFolder();
  const at = (path: string) => join(home, path);
  for (const [path, output] of Object.entries(programs)) executable(at(path), `echo '${output}'`);
  const environment = { PATH: process.env.PATH };
  const agents = createLocalAgents({ run: runCommand, platform: 'darwin', home, environment, ...deps });
  const applicationDirectories = [at('Applications')];
  return {
    at,
    agents,
    detect: (runtime: string, source: 'any' | 'cli' | 'desktop' = 'any', binary?: string) =>
      agents.detectLocalAgent(runtime, `relative:${at('none')}:${at('bin')}`, binary, {
        source,
        applicationDirectories,
      }),
  };
}

const codexApp = 'Applications/Codex.app/Contents/Resources/codex';
const dshApp = 'Applications/DeepSeek Harness.app/Contents/Resources/runtime/cli/bin/dsh';
const claudeCopies = '.claude/remote/ccd-cli';

test.each<[string, Record<string, string>, 'any' | 'cli' | 'desktop', string]>([
  ['codex', { [codexApp]: '1.0.0', 'bin/codex': '2.0.0' }, 'any', codexApp],
  ['codex', { [codexApp]: '1.0.0', 'bin/codex': '2.0.0' }, 'cli', 'bin/codex'],
  ['codex', { [codexApp]: 'silent', 'bin/codex': '2.0.0' }, 'any', 'bin/codex'],
  ['codex', { [codexApp]: 'silent' }, 'any', 'codex_version_unavailable'],
  ['codex', { 'bin/codex': '2.0.0' }, 'desktop', 'codex_not_found'],
  ['deepseek-harness', { [dshApp]: '1.0.0', 'bin/dsh': '2.0.0' }, 'any', 'bin/dsh'],
  [
    'claude-code',
    { [`${claudeCopies}/2.0.9`]: '2.0.9', [`${claudeCopies}/2.0.10/claude`]: '2.0.10', 'bin/claude': '3.0.0' },
    'any',
    `${claudeCopies}/2.0.10/claude`,
  ],
  ['claude-code', { [`${claudeCopies}/2.0.9`]: 'broken', 'bin/claude': '3.0.0' }, 'any', 'claude_version_unavailable'],
  ['openclaw', {}, 'any', 'invalid_runtime_action'],
])('%s among %j from "%s" is %s', async (runtime, programs, source, expected) => {
  const { at, detect } = computer(programs);
  if (expected in programs) expect(await detect(runtime, source)).toMatchObject({ binary: at(expected) });
  else await expect(detect(runtime, source)).rejects.toThrow(expected);
});

test('takes an explicit executable alone, and no link into a desktop application for a terminal command', async () => {
  const { at, detect } = computer({ [dshApp]: '1.0.0', 'bin/codex': '2.0.0' });
  symlinkSync(at(dshApp), at('bin/dsh'));
  await expect(detect('deepseek-harness', 'cli')).rejects.toThrow('dsh_not_found');
  await expect(detect('codex', 'any', 'codex')).rejects.toThrow('runtime_executable_required');
  await expect(detect('codex', 'any', at('bin'))).rejects.toThrow('codex_not_found');
});

test('a Hermes that hangs is still found by its profile', async () => {
  const hangs: Dependencies['run'] = async (file, args, options) => {
    if (args[0] === '--version') throw new CommandError(file, { timedOut: true });
    return runCommand(file, args, options);
  };
  const { at, detect, agents } = computer({ 'bin/hermes': 'config.yaml' }, { run: hangs });
  await expect(detect('hermes')).rejects.toThrow('hermes_version_unavailable');

  mkdirSync(at('profile'));
  executable(at('bin/hermes'), `echo '${at('profile/config.yaml')}'`);
  expect(await detect('hermes')).toMatchObject({ version: '版本未知' });
  expect(await agents.localAgentHome('hermes', at('bin/hermes'), '')).toBe(at('profile'));
});
