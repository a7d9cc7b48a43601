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

  const terminal = { cwd: home, env: { CODEX_HOME: state } };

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
    /** A conversation in a terminal of its own, which the app server holds. */
    open: () => openTerminal(launcher, terminal),
    /** The same, but the terminal holds it itself. */
    openApart: () => openTerminal(launcher, { args: ['--no-daemon'], ...terminal }),
    /** A conversation in the desktop application, for which the app server must run. */
    async openInApplication(user: { hesitant?: boolean } = {}) {
      const { id } = (await ask('thread/start', user)).thread as { id: string };
      let turnId = '';
      return {
        id,
        async say(text: string): Promise<void> {
          const { turn } = await ask('turn/start', { threadId: id, input: [{ type: 'text', text }] });
          turnId = turn.id;
        },
        /** Gives the permission that a hesitant user is asked for. */
        agree: () => ask('reference/agree', { threadId: id }),
        /** As with the Escape key. */
        interrupt: () => ask('turn/interrupt', { threadId: id, turnId }),
      };
    },
    transcript: (id: string) => readTranscript(places.sessions, id) ?? [],
    /** The app server takes the next message, and ends the connection before it answers. */
    loseAnswer: () => ask('reference/lose-answer'),
    /** It was started by whoever needed it first. */
    stopAppServer: ({ abruptly = false } = {}) => ask('reference/stop', { abruptly }).catch(() => {}),
  };
}

export type Codex = Awaited<ReturnType<typeof createCodex>>;
