import { dirname, join } from 'node:path';
import { openCodexControl } from '../../../app/integrations/local-runtime-origin/codex-control.js';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { readTranscript, type Host } from '../conversation.js';
import { quoted, writeLauncher } from '../launcher.js';
import { readJSON } from '../openclaw/state.js';
import { obligingAgent, type Scenario } from '../script.js';
import { openTerminal } from '../terminal.js';
import { files } from './threads.js';

interface Options {
  /** The home folder of the agents. What is there already stays. */
  home: string;
  /** The built program. */
  program: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

/** A Codex to develop and test against. */
export async function createCodex({ home, program, service }: Options) {
  const launcher = join(home, 'bin', 'codex');
  const codexHome = join(home, '.codex');
  const places = files(codexHome);
  const setScript = (script: Scenario[]) => atomicJSON(places.host, { service, script } satisfies Host);

  const usualHome = `[ -n "$CODEX_HOME" ] || CODEX_HOME=${quoted(codexHome)}`;
  const start = `exec ${quoted(process.execPath)} ${quoted(program)} "$@"`;
  await writeLauncher(launcher, `${usualHome}\nexport CODEX_HOME\n${start}`);
  await setScript(readJSON<Host>(places.host)?.script ?? obligingAgent);

  /** As the desktop application asks the app server. */
  async function ask(method: string, params: object = {}): Promise<any> {
    const control = await openCodexControl(places.socket);
    try {
      return await control.call(method, params);
    } finally {
      control.close();
    }
  }

  return {
    launcher,
    /** For the search path. */
    bin: dirname(launcher),
    home: codexHome,
    files: places,
    setScript,
    /** A conversation in a terminal of its own. */
    open: () => openTerminal(launcher, { cwd: home, env: { CODEX_HOME: codexHome } }),
    /** A conversation in the desktop application, for which the app server must run. */
    async openInApplication() {
      const { id } = (await ask('thread/start')).thread as { id: string };
      const say = (text: string) => ask('turn/start', { threadId: id, input: [{ type: 'text', text }] });
      return { id, say };
    },
    transcript: (id: string) => readTranscript(places.sessions, id) ?? [],
    /** It was started by whoever needed it first. */
    stopAppServer: ({ abruptly = false } = {}) => ask('reference/stop', { abruptly }).catch(() => {}),
  };
}

export type Codex = Awaited<ReturnType<typeof createCodex>>;
