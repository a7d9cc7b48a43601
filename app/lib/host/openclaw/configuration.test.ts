import { expect, test } from 'vitest';
import type { Release } from '../../../../service/agents/openclaw/index.js';
import { startOpenClaw } from '../../../../test/support/agents/agents.js';
import { CommandError, runCommand } from '../commands.js';
import { pluginConfigurationDiagnostic, readOpenClawPlugins, replacePluginLoadPaths } from './configuration.js';

const refusal = (message: string) => JSON.stringify({ ok: false, error: { message } });
const unset = 'Config path is valid but unset: plugins. The runtime default applies.';

test.each([
  [{ stdout: refusal(unset) }, 'openclaw_plugin_configuration_missing', 'failure_json'],
  [{ stderr: unset }, 'openclaw_hook_policy_unknown', 'empty'],
  [{ stderr: '\u001b[31mConfig path not found: plugins\u001b[0m\n' }, 'openclaw_plugin_configuration_missing', 'empty'],
  [{ stdout: 'x', stderr: 'Missing environment variable TOKEN' }, 'openclaw_environment_missing', 'non_json'],
  [{ stderr: 'Configuration validation failed: a secret' }, 'openclaw_configuration_invalid', 'empty'],
  [{ stdout: '{}', stderr: "error: unknown option '--json'" }, 'openclaw_permissions_cli_unsupported', 'json'],
  [{ timedOut: true }, 'openclaw_permissions_check_timeout', 'empty'],
  [{ code: 'ENOENT' }, 'openclaw_cli_unavailable', 'empty'],
  [{ tooLong: true }, 'openclaw_hook_policy_unknown', 'empty'],
])('%j is %s', async (outcome, code, form) => {
  const exec = async () => {
    throw new CommandError('openclaw', { exitCode: 1, ...outcome });
  };
  const error: Error = await readOpenClawPlugins({ agent: '/openclaw', exec, env: {} }).catch((error) => error);
  expect(error.message).toBe(code);
  expect(pluginConfigurationDiagnostic(error)).toEqual({ configuration_output: form, cli_exit_code: 1 });
});

test.each(['', '[]', '{"ok":true}'])('%j is no section', async (stdout) => {
  const exec = async () => ({ stdout, stderr: '' });
  const reading = readOpenClawPlugins({ agent: '/openclaw', exec, env: {}, allowUnset: true });
  await expect(reading).rejects.toThrow('openclaw_permissions_response_invalid');
});

test.each<Release>(['2026.4.24', '2026.7.35', '2026.9.6'])(
  'rewrites the load paths of OpenClaw %s',
  async (release) => {
    const openclaw = await startOpenClaw({ release });
    const host = { agent: openclaw.launcher, exec: runCommand, env: process.env };
    expect(await readOpenClawPlugins({ ...host, allowUnset: true })).toEqual({});
    await expect(readOpenClawPlugins(host)).rejects.toThrow('openclaw_plugin_configuration_missing');

    await runCommand(openclaw.launcher, ['config', 'set', 'plugins.load.paths', '["/a","/b"]'], {
      env: process.env,
      timeout: 10_000,
      maxOutput: 10_000,
    });
    const replace = (previous: string[], next: string[], assertCurrent = () => {}) =>
      replacePluginLoadPaths({ ...host, previous, next, assertCurrent });
    await expect(replace(['/other'], ['/b'])).rejects.toThrow('openclaw_qa_paths_changed');
    const gone = () => {
      throw new Error('gone');
    };
    await expect(replace(['/a', '/b'], ['/b'], gone)).rejects.toThrow('gone');
    expect((await readOpenClawPlugins(host)).load?.paths).toEqual(['/a', '/b']);

    // The answer is lost, not the write.
    const write = release === '2026.9.6' ? 'config set' : 'gateway call config.patch';
    await openclaw.fail({ command: write, exit: 1 });
    expect(await replace(['/a', '/b'], ['/b'])).toEqual({ load: { paths: ['/b'] } });
  },
);
