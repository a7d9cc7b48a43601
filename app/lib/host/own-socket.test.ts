import { chmodSync, chownSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import type { Manifest } from '../contracts/profile.js';
import type { SessionRecord } from '../contracts/runtimes/installation.js';
import { findOwnSocket } from './own-socket.js';
import { knock } from './runtimes/claude-code/inbox.js';
import { withCodexControl } from './runtimes/codex/control.js';
import { ensureCodexControlSocket } from './runtimes/codex/daemon.js';
import { createHostedRoad } from './runtimes/hosted/road.js';

const [root, user, stranger, nobody] = [0, 1000, 1001, 65_534];
/** Only root can give files to others. */
const asRoot = test.runIf(process.getuid!() === root);

async function listen(path: string, connected = () => {}) {
  const server = createServer((socket) => {
    connected();
    socket.on('error', () => {}).destroy();
  });
  await new Promise<void>((done) => void server.listen(path, done));
  onTestFinished(() => void server.close());
}

asRoot.each([
  ['in a folder of the user, which a group of their own may change', user, 0o775, user, true],
  ['in a folder that everybody may change', user, 0o777, user, false],
  ["in root's folder, which a group may change", root, 0o775, user, false],
  ['in the folder for temporary files', root, 0o1777, user, true],
  ['there, as it looks in a container', nobody, 0o1777, user, true],
  ["there, but somebody else's", root, 0o1777, stranger, false],
  ["in somebody else's folder", stranger, 0o1777, user, false],
])('only a socket that nobody else can exchange counts: one %s', async (_place, owner, mode, socketOwner, found) => {
  const asked = vi.spyOn(process, 'getuid').mockReturnValue(user);
  onTestFinished(() => asked.mockRestore());
  const folder = realpathSync(temporaryFolder());
  const socket = join(folder, 'a.sock');
  await listen(socket);
  chownSync(socket, socketOwner, socketOwner);
  chownSync(folder, owner, owner);
  chmodSync(folder, mode);
  expect(findOwnSocket(socket)).toBe(found ? socket : undefined);
});

test('a link leads to its socket, unless somebody could exchange a folder below the home', async () => {
  const folder = realpathSync(temporaryFolder());
  const socket = join(folder, 'inner', 'a.sock');
  mkdirSync(join(folder, 'inner'));
  await listen(socket);
  symlinkSync(socket, join(folder, 'link'));
  expect(findOwnSocket(join(folder, 'link'))).toBe(socket);
  chmodSync(folder, 0o777);
  expect(findOwnSocket(join(folder, 'link'))).toBeUndefined();
  vi.stubEnv('HOME', join(folder, 'inner'));
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(findOwnSocket(join(folder, 'link'))).toBe(socket);
});

test('a link to a place with too long a name counts, unless somebody could exchange a link on the way', async () => {
  const folder = realpathSync(temporaryFolder());
  const deep = join(folder, 'deep'.repeat(30));
  const links = join(folder, 'links');
  for (const made of [deep, links]) mkdirSync(made);
  symlinkSync(deep, join(links, 'second'));
  symlinkSync('links/second', join(folder, 'first'));
  const socket = join(folder, 'first/a.sock');
  await listen(socket);
  expect(findOwnSocket(socket)).toBe(socket);
  chmodSync(links, 0o777);
  expect(findOwnSocket(socket)).toBeUndefined();
});

asRoot("no agent's socket is spoken to once somebody else has taken its name", async () => {
  const home = temporaryFolder();
  const socket = join(home, 'agent.sock');
  const connected = vi.fn();
  await listen(socket, connected);
  chownSync(socket, stranger, stranger);
  writeFileSync(join(home, 'host.json'), JSON.stringify({ socket }), { mode: 0o600 });
  const manifest = { root: home, home, codexSocket: socket } as Manifest;
  const hosted = createHostedRoad({ now: Date.now, wait: pause });

  expect(await knock(socket)).toBeUndefined();
  await expect(withCodexControl(socket, async () => {})).rejects.toThrow('codex_observer_unavailable');
  await expect(ensureCodexControlSocket(manifest, 'cli', vi.fn())).rejects.toThrow('codex_connection_daemon_missing');
  await expect(hosted.check(manifest, {} as SessionRecord, true)).rejects.toThrow('original_session_unavailable');
  expect(connected).not.toHaveBeenCalled();
});
