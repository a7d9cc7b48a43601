import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** One end of a connection, or a listener, as Linux lists it. */
interface Entry {
  /** Address and port, as hexadecimal digits. IPv4 within IPv6 looks like IPv4. */
  local: string;
  remote: string;
  state: string;
  uid: number;
  /** "0" when no process holds it any more. */
  inode: string;
}

/** What a process sees of a port. Nothing where the system has no such table, or doesn't show it. */
async function tcpTable(port: number, pid: number | 'self' = 'self'): Promise<Entry[] | undefined> {
  const read = (name: string) => readFile(`/proc/${pid}/net/${name}`, 'utf8').catch(() => '');
  const tables = await Promise.all(['tcp', 'tcp6'].map(read));
  const lines = tables.flatMap((table) => table.split('\n').slice(1, -1));
  // A busy computer has thousands.
  return lines.length ? lines.filter((line) => line.includes(`:${hexPort(port)} `)).map(entryOf) : undefined;
}

function entryOf(line: string): Entry {
  const fields = line
    .replaceAll(/\b0{16}FFFF0{4}/g, '')
    .trim()
    .split(/\s+/);
  const [, local = '', remote = '', state = '', , , , uid, , inode = ''] = fields;
  return { local, remote, state, uid: Number(uid), inode };
}

const [established, listening] = ['01', '0A'];

/**
 * Whether another user of this computer calls, over IPv4. Whoever has hung up counts as one, since nobody can tell any
 * more who it was. Root doesn't: some systems hand on the browser's calls as root.
 */
export async function isFromStranger(socket: Socket): Promise<boolean> {
  const { localPort = 0 } = socket;
  const own = endOf(socket.localAddress, localPort);
  const other = endOf(socket.remoteAddress, socket.remotePort);
  const caller = (await tcpTable(localPort))?.find(({ local, remote }) => local === other && remote === own);
  if (caller) return caller.inode === '0' || isStranger(caller.uid);
  // A browser outside a virtual machine isn't listed either, but it is still connected.
  const table = await tcpTable(localPort);
  const here = table?.find(({ local, remote }) => local === own && remote === other);
  return table !== undefined && here?.state !== established;
}

/** 127.0.0.1, ::1, and all addresses of both kinds. */
const localAddresses = ['0100007F', `${'0'.repeat(24)}01000000`, '0'.repeat(8), '0'.repeat(32)];

/** Who accepts connections of this computer on the port. */
export async function localListeners(port: number, pid?: number): Promise<Entry[]> {
  const ends = localAddresses.map((address) => `${address}:${hexPort(port)}`);
  const table = (await tcpTable(port, pid)) ?? [];
  return table.filter(({ local, state }) => state === listening && ends.includes(local));
}

/** Whether another user of this computer does. Root may: it holds the ports of containers. */
export async function isStrangersPort(port: number): Promise<boolean> {
  return (await localListeners(port)).some(({ uid }) => isStranger(uid));
}

const isStranger = (uid: number) => ![0, process.getuid!()].includes(uid);
const hexPort = (port: number) => port.toString(16).padStart(4, '0').toUpperCase();

function endOf(address = '', port = 0): string {
  const bytes = Buffer.from(address.split('.').map(Number)).reverse();
  return `${bytes.toString('hex').toUpperCase()}:${hexPort(port)}`;
}
