import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { executable } from '../executables.js';
import { temporaryFolder } from '../temporary.js';

const beginning = `
  const channel = new (require('node:net').Socket)({ fd: 3 }).on('error', () => process.exit());
  channel.on('end', () => process.exit());
  channel.resume();
  const say = (record) => process.stdout.write(JSON.stringify(record) + '\\n');
  process.on('SIGUSR1', () => process.exit());
  // Asked before it could hear it, Node has opened its debugger.
  setInterval(() => require('node:inspector').url() && process.exit(), 20);
`;

/** Stands where the Bridge stands, as a real process that lives until it is asked to end or its desktop is gone. */
export function scriptedBridge(binary = join(temporaryFolder(), 'bridge')) {
  const program = `${binary}-program.cjs`;
  executable(binary, `exec '${process.execPath}' --inspect-port=0 '${program}' "$@"`);
  return {
    binary,
    /** What it does from the next start on. There, `say(record)` prints a status line and `channel` is descriptor 3. */
    runs: (source: string) => writeFileSync(program, beginning + source),
  };
}
