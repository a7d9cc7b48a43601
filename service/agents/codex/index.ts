import { dirname, join } from 'node:path';
import { openCodexControl } from '../../../app/lib/host/runtimes/codex/control.js';
import { readTranscript } from '../conversation.js';
import { quoted, startOf, writeLauncher } from '../launcher.js';
import { prepareReference, type AgentOptions } from '../reference.js';
import { openTerminal } from '../terminal.js';
import { files } from './threads.js';

/** A Codex to develop and test against. */
export async function createCodex({ home, program, service }: AgentOptions) {
  const launcher = join(home, 'bin', 'codex');
  const state = join(home, '.codex');
  const places = files(state);

  const usualState = `[ -n "$CODEX_HOME" ] || CODEX_HOME=${quoted(state)}`;
  await writeLauncher(launcher, `${usualState}\nexport CODEX_HOME\n${startOf(program)}`);
  const { setScript } = await prepareReference(places.reference, { service });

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
    state,
    files: places,
    setScript,
    /** A conversation in a terminal of its own. */
    open: () => openTerminal(launcher, { cwd: home, env: { CODEX_HOME: state } }),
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
