import { delimiter, isAbsolute, join } from 'node:path';
import { Failure } from '../../contracts/failure.js';
import type { Log } from '../../contracts/log.js';
import { runCommand, type RunCommand } from '../commands.js';
import { isExecutable } from '../present-program.js';
import { runOpenClaw } from './command-line.js';

interface Dependencies {
  searchPath(): Promise<string>;
  environment(): NodeJS.ProcessEnv;
  log: Log;
  /** The user's home folder. */
  home: string;
  run?: RunCommand;
}

interface FoundOpenClaw {
  path: string;
  /** All that it prints of its version. */
  version: string;
}

/** Finds the OpenClaw executable. */
export function createAgentProbe({ searchPath, environment, log, home, run = runCommand }: Dependencies) {
  return {
    async detect(
      manual: string | null | undefined,
      saved: string,
      assertCurrent: () => void = () => {},
    ): Promise<FoundOpenClaw> {
      const searched = (await searchPath()).split(delimiter).filter(Boolean);
      const usual = [
        saved,
        ...searched.map((folder) => join(folder, 'openclaw')),
        join(home, '.openclaw/bin/openclaw'),
      ];
      let failed = false;
      for (const path of new Set(manual ? [manual] : usual)) {
        if (!isAbsolute(path)) continue;
        try {
          if (!(await isExecutable(path))) continue;
          const command = { agent: path, exec: run, env: environment() };
          const { stdout } = await runOpenClaw(command, ['--version']);
          assertCurrent();
          return { path, version: stdout.trim() };
        } catch {
          assertCurrent();
          failed = true;
          void log('agent', 'OpenClaw 探测失败', { path, error: 'openclaw_probe_failed' });
        }
      }
      throw new Failure(failed ? 'openclaw_probe_failed_check_logs' : 'openclaw_not_found_select_executable');
    },
  };
}
