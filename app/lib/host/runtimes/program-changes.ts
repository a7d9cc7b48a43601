import { stat } from 'node:fs/promises';
import type { Manifest } from '../../contracts/profile.js';
import { connectionAllows, connectionKinds, executableOf } from '../../domain/runtimes/agent-connections.js';
import { isExecutable, presentProgram } from '../present-program.js';
import { nativeAgent } from './agents.js';
import type { LocalAgent } from './local-agents.js';

interface Dependencies {
  /** Undefined while the search path is being found out: the status doesn't wait for it. */
  environment(): NodeJS.ProcessEnv | undefined;
  detect(runtime: string, binary: string): Promise<LocalAgent>;
  /** Whether our plugin works in that version. */
  supports(manifest: Manifest, version: string): boolean;
}

/**
 * Notices agents that were removed, or updated to a version that our plugin doesn't know, and those that would run our
 * scripts with a Node.js that is gone.
 */
export function createProgramChanges({ environment, detect, supports }: Dependencies) {
  const versions = new Map<string, { stamp: string; version?: string }>();

  /** Undefined until the program has answered: it may be slow, and the status doesn't wait for it. */
  async function versionOf(runtime: string, program: string): Promise<string | undefined> {
    const { ino, size, ctimeMs } = await stat(program);
    const stamp = `${ino}:${size}:${ctimeMs}`;
    const known = versions.get(program);
    if (known?.stamp === stamp) return known.version;
    const asked: { stamp: string; version?: string } = { stamp };
    versions.set(program, asked);
    void detect(runtime, program).then(
      ({ version }) => (asked.version = version),
      () => {},
    );
    return undefined;
  }

  async function serves(manifest: Manifest, kind: string): Promise<boolean> {
    const { runtime } = manifest;
    if (nativeAgent(runtime)?.needsNoProgram === kind) return true;
    const known = environment();
    if (!known) return true;
    const program = await presentProgram(executableOf(manifest, kind), known);
    if (!program) return false;
    const version = await versionOf(runtime, program);
    return version === undefined || supports(manifest, version);
  }

  /** Whether a program is there for at least one of the connections that are in use, and one for our scripts. */
  return async function isServed(manifest: Manifest): Promise<boolean> {
    const used = connectionKinds(manifest.runtime).filter((kind) => connectionAllows(manifest, kind, false));
    if (!used.length) return true;
    if (manifest.node && !(await isExecutable(manifest.node))) return false;
    return (await Promise.all(used.map((kind) => serves(manifest, kind)))).includes(true);
  };
}
