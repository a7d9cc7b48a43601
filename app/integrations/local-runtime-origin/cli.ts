import type { RuntimeConnectionConfig, SessionRecord } from '../../lib/contracts/runtimes/installation.js';
import { readConfig, readPrivate, sessionFile } from './binding.js';
import { runHook, type HookEvent } from './hook-run.js';
import { handleHook } from './hooks.js';
import { serveTools } from './tool-server.js';

const [command, option, configFile] = process.argv.slice(2);
if (option !== '--config' || !configFile) process.exitCode = 64;
else if (command === 'mcp') serveTools(configFile);
else if (command === 'hook') {
  void runHook(async (event) => {
    const config = await readConfig(configFile);
    return handleHook({ config, event, host: await hostOf(config, event) });
  });
}

/** A conversation keeps the host on which it was first seen, also when it is opened elsewhere: it is bound as that. */
async function hostOf(config: RuntimeConnectionConfig, { session_id: id }: HookEvent): Promise<string> {
  if (!config.codexSocket) return 'cli';
  const known = await readPrivate<SessionRecord>(sessionFile(config, String(id))).catch(() => null);
  // Before its first turn the app server may still be loading it.
  const settled = known?.installationId === config.installationId && known.busy !== undefined;
  if (settled) return known.context.host;
  // It reads a library that nobody else needs.
  const { observeThread } = await import('../../lib/host/runtimes/codex/observer.js');
  return observeThread(config, String(id));
}
