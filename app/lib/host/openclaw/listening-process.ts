import { readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { systemCode } from '../../contracts/failure.js';
import type { RunCommand } from '../commands.js';
import { tcpTable } from '../tcp-table.js';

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

/** 127.0.0.1, ::1, and all addresses of both kinds, as Linux lists them. */
const localAddresses = new Set(['0100007F', `${'0'.repeat(24)}01000000`, '0'.repeat(8), '0'.repeat(32)]);
const listening = '0A';

async function listensAccordingToKernel(pid: number, port: number): Promise<boolean> {
  const folder = join('/proc', String(pid), 'fd');
  const files = await readdir(folder);
  const open = await Promise.all(files.map((file) => readlink(join(folder, file)).catch(() => '')));
  return (await tcpTable(pid)).some(({ local, state, inode }) => {
    const [address = '', hexPort = ''] = local.split(':');
    const mine = state === listening && parseInt(hexPort, 16) === port && open.includes(`socket:[${inode}]`);
    return mine && localAddresses.has(address);
  });
}

export async function commandOf({ run, env }: System, pid: number): Promise<string> {
  return (await run('/bin/ps', ['-p', String(pid), '-o', 'command='], { env, ...limits })).stdout;
}
