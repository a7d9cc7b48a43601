import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { executable } from '../executables.js';
import { hurriedClock } from '../hurried-clock.js';
import { builtProgram } from '../programs.js';
import { temporaryFolder } from '../temporary.js';

const root = join(import.meta.dirname, '../../..');

/** The Bridge with a clock that runs ahead, ten times as fast if nothing is said. DIE_AT_WRITE ends it just before that one of its writes. */
export async function hurriedBridge(speed = 10, clock = hurriedClock()): Promise<string> {
  const folder = temporaryFolder();
  for (const name of ['node_modules', 'package.json']) symlinkSync(join(root, name), join(folder, name));
  const file = join(folder, 'dist/receiver.js');
  mkdirSync(join(folder, 'dist'));
  writeFileSync(file, await builtProgram('test/support/bridge/hurried-bridge-entry.ts'));
  clock.run(speed);
  const { HURRIED_CLOCK, NODE_OPTIONS } = clock.environment;
  // Agents have the usual time.
  const start = `exec '${process.execPath}' ${NODE_OPTIONS} --inspect-port=0 '${file}' "$@"`;
  return executable(join(folder, 'bridge'), `export HURRIED_CLOCK='${HURRIED_CLOCK}'\n${start}`);
}
