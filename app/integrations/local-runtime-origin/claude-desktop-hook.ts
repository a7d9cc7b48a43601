import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { Failure } from '../../lib/contracts/failure.js';
import { runHook } from './hook-run.js';

/**
 * Runs for each event of Claude Code, also for each prompt, so it reads no more than it needs. It lies in the folder
 * `desktop-hook` of an installation, beside the plugin.
 */
const entryPoint = process.env.CLAUDE_CODE_ENTRYPOINT ?? '';

if (!['claude-desktop', 'claude-desktop-3p', 'local-agent'].includes(entryPoint)) {
  void import(pathToFileURL(join(__dirname, '../../../plugin/cli')).href);
} else {
  void runHook(async (event) => {
    if (entryPoint !== 'claude-desktop') throw new Failure('claude_desktop_inbox_unavailable');
    const { readConfig } = await import('./binding.js');
    const { handleDesktopClaudeHook } = await import('./claude-desktop-runtime.js');
    const config = await readConfig(process.argv[process.argv.indexOf('--config') + 1] ?? '');
    return handleDesktopClaudeHook(config, event, process.env.CLAUDE_CODE_MESSAGING_SOCKET);
  });
}
