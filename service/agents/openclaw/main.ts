import type { Plugin } from './configuration.js';
import { runCommand } from './command-line.js';
import { hostPlugin } from './plugin-host.js';

/** The program behind the launcher, which tells where its state is. */
const [first, ...rest] = process.argv.slice(2);
if (first === 'plugin-host') await hostPlugin(JSON.parse(rest[0]!) as Plugin);
else process.exitCode = await runCommand(process.env.OPENCLAW_STATE!, process.argv.slice(2));
