import { readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { isatty } from 'node:tty';

/** What the process was started with. */
export interface Surroundings {
  platform: NodeJS.Platform;
  architecture: string;
  /** Those after the executable. */
  args: readonly string[];
  environment: NodeJS.ProcessEnv;
  home: string;
  /** In a terminal: the environment is that of the user's shell. */
  inTerminal: boolean;
}

/** A Linux console hands itself on to the desktop that is started from it. */
const isTerminal = (descriptor: number) =>
  isatty(descriptor) &&
  (process.platform !== 'linux' || readlinkSync(`/proc/self/fd/${descriptor}`).startsWith('/dev/pts/'));

export const processSurroundings = (): Surroundings => ({
  platform: process.platform,
  architecture: process.arch,
  args: process.argv.slice(1),
  environment: process.env,
  home: homedir(),
  inTerminal: [0, 1, 2].some(isTerminal),
});
