import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Writes a shell script that can be run. */
export function executable(file: string, script: string): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return file;
}

/** As npm installs a program: its Node.js, here a shell script, lies beside it, and may be on nobody's search path. */
export function withOwnNode(file: string, script: string): string {
  executable(join(dirname(file), 'node'), script);
  writeFileSync(file, '#!/usr/bin/env node\n', { mode: 0o755 });
  return file;
}
