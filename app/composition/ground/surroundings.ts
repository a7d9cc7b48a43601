import { homedir } from 'node:os';

/** What the process was started with. */
export interface Surroundings {
  platform: NodeJS.Platform;
  architecture: string;
  /** Those after the executable. */
  args: readonly string[];
  environment: NodeJS.ProcessEnv;
  home: string;
}

export const processSurroundings = (): Surroundings => ({
  platform: process.platform,
  architecture: process.arch,
  args: process.argv.slice(1),
  environment: process.env,
  home: homedir(),
});
