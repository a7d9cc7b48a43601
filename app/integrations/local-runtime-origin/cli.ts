import { readConfig } from './binding.js';
import { runHook } from './hook-run.js';
import { handleHook } from './hooks.js';
import { serveTools } from './tool-server.js';

const [command, option, configFile] = process.argv.slice(2);
if (option !== '--config' || !configFile) process.exitCode = 64;
else if (command === 'mcp') serveTools(configFile);
else if (command === 'hook') {
  void runHook(async (event) => handleHook({ config: await readConfig(configFile), event, host: 'cli' }));
}
