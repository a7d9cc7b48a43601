import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { atomicJSON } from '../../../app/lib/host/files.js';
import { obligingAgent, type Scenario } from '../script.js';
import { files, readTranscript, transcriptFile, type Host, type Turn } from './conversation.js';

interface Options {
  /** The home folder of the agents. What is there already stays. */
  home: string;
  /** The built program. */
  program: string;
  /** The address of the local service, which stands for the platforms. */
  service: string;
}

/** A Claude Code to develop and test against. */
export async function createClaude({ home, program, service }: Options) {
  const launcher = join(home, 'bin', 'claude');
  const places = files(home);
  const setScript = (script: Scenario[]) => atomicJSON(places.host, { service, script } satisfies Host);

  await mkdir(dirname(launcher), { recursive: true });
  await writeFile(launcher, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`);
  await chmod(launcher, 0o755);
  await setScript(obligingAgent);
  // Its user lets it post on the platforms.
  if (!existsSync(places.settings)) await atomicJSON(places.settings, { permissions: { allow: ['Bash'] } });

  return {
    launcher,
    /** For the search path. */
    bin: dirname(launcher),
    files: places,
    setScript,
    /** A conversation in a terminal of its own, in that folder. */
    async open(folder = home) {
      const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('TAVIRN_'));
      const child = spawn(launcher, [], {
        ...{ cwd: folder, env: { ...Object.fromEntries(inherited), HOME: home }, stdio: ['pipe', 'pipe', 'inherit'] },
      });
      const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
      const next = async () => JSON.parse((await lines.next()).value as string);
      const { id } = (await next()) as { id: string };
      return {
        id,
        pid: child.pid!,
        /** Resolves when the agent is done, with what it did. */
        say(message: string): Promise<Turn> {
          child.stdin.write(`${message}\n`);
          return next();
        },
        async close(): Promise<void> {
          if (child.exitCode !== null || child.signalCode !== null) return;
          const ended = once(child, 'exit');
          child.stdin.end();
          await ended;
        },
      };
    },
    transcript(id: string): Turn[] {
      const file = transcriptFile(home, id);
      return file ? readTranscript(file) : [];
    },
  };
}

export type Claude = Awaited<ReturnType<typeof createClaude>>;
