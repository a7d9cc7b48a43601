import { readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { systemCode } from '../../contracts/failure.js';
import type { RunCommand } from '../commands.js';
import { localListeners } from '../tcp-table.js';

interface System {
  run: RunCommand;
  env: NodeJS.ProcessEnv;
}

const limits = { timeout: 5000, maxOutput: 1024 * 1024 };

/** Whether the process accepts connections of this computer on the port. Fails when it doesn't listen there at all. */
export async function listensLocally({ run, env }: System, pid: number, port: number): Promise<boolean> {
  const args = ['-nP', '-a', '-p', String(pid), `-iTCP:${port}`, '-sTCP:LISTEN', '-Fn'];
  for (const lsof of ['/usr/sbin/lsof', '/usr/bin/lsof']) {
    try {
      const { stdout } = await run(lsof, args, { env, ...limits });
      return /^n(?:127\.0\.0\.1|\[::1\]|\*):/m.test(stdout);
    } catch (error) {
      if (systemCode(error) !== 'ENOENT') throw error;
    }
  }
  return listensAccordingToKernel(pid, port);
}

async function listensAccordingToKernel(pid: number, port: number): Promise<boolean> {
  const folder = join('/proc', String(pid), 'fd');
  const files = await readdir(folder);
  const open = await Promise.all(files.map((file) => readlink(join(folder, file)).catch(() => '')));
  return (await localListeners(port, pid)).some(({ inode }) => open.includes(`socket:[${inode}]`));
}

export async function commandOf({ run, env }: System, pid: number): Promise<string> {
  return (await run('/bin/ps', ['-p', String(pid), '-o', 'command='], { env, ...limits })).stdout;
}
