import { join } from 'node:path';
import { hasHooks } from '../../../domain/runtimes/hook-settings.js';
import type { NativeAgent } from '../agent.js';
import { createAgentCommands } from '../runtime-host.js';
import { readNativeFile, settingsIn } from '../setup/native-files.js';
import { ensureCodexControlSocket } from './daemon.js';
import { queueCodexMessage } from './messages.js';
import { createCodexRoad } from './road.js';
import { createCodexSetup } from './setup.js';

const applications = ['ChatGPT.app', 'Codex.app'];
const resources = ['codex-cli/bin/codex', 'codex-cli/CodexCLI.app/Contents/MacOS/codex', 'codex'];

export const codex: NativeAgent = {
  candidates: ({ terminal, inApplications }) => [
    ...inApplications(applications, resources).map(({ file }) => ({ file, mayBeSilent: true })),
    ...terminal,
  ],
  home: ({ home, environment: { CODEX_HOME } }) => CODEX_HOME || join(home, '.codex'),

  entry: 'cli',
  createSetup({ environment, ended, userHome, scripts }) {
    const run = createAgentCommands(environment, 'CODEX_HOME', ended);
    return {
      install: createCodexSetup({ run, userHome, shipped: () => join(scripts(), 'integrations/local-runtime-origin') }),
      prepareCheck: (manifest, kind) => ensureCodexControlSocket(manifest, kind, run),
      queueMessage: queueCodexMessage,
    };
  },
  async servesAccount({ home = '', hookCommand = '' }) {
    const hooks = settingsIn(readNativeFile(join(home, 'hooks.json')));
    return hasHooks(hooks, hookCommand, ['SessionStart', 'PreToolUse']);
  },

  createRoad: createCodexRoad,
};
