// A desktop of its own for machines without one, and for tests: display, session bus, unlocked keyring.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { end, Sorry, startBeside } from './run.mjs';

/** Whether this session has what the window, the tray and the keyring need. */
export function hasDesktop({ DISPLAY, WAYLAND_DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env) {
  if (process.platform !== 'linux') return true;
  const bus = DBUS_SESSION_BUS_ADDRESS || (XDG_RUNTIME_DIR && existsSync(join(XDG_RUNTIME_DIR, 'bus')));
  return Boolean((DISPLAY || WAYLAND_DISPLAY) && bus) && opensWindows();
}

/** A terminal can outlive its session, and goes on naming its display. */
function opensWindows() {
  const check = `imports.gi.versions.Gtk = '3.0'; if (!imports.gi.Gtk.init_check(null)[0]) imports.system.exit(3);`;
  return spawnSync('gjs', ['-c', check], { stdio: 'ignore' }).status !== 3;
}

/**
 * Starts a private desktop. Its keyring lies in the given folder, or goes with the desktop.
 * @param {{ keyring?: string }} options
 */
export async function startDesktop({ keyring } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tavirn-desktop-'));
  const children = [];
  const environment = {
    ...process.env,
    XDG_RUNTIME_DIR: folder,
    TAVIRN_VIRTUAL_DISPLAY: '1',
    GDK_BACKEND: 'x11',
    NO_AT_BRIDGE: '1',
    // Containers often name no locale, and gjs then takes only ASCII.
    LC_CTYPE: 'C.UTF-8',
  };
  delete environment.WAYLAND_DISPLAY;
  delete environment.XAUTHORITY;

  const start = (command, args, stdio) => {
    const child = startBeside(command, args, { stdio, env: environment });
    children.push(child);
    return child;
  };
  const stop = async () => {
    for (const child of children.reverse()) await end(child);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  };

  try {
    const screen = ['-screen', '0', '1440x900x24', '-nolisten', 'tcp', '-displayfd', '3'];
    const display = start('Xvfb', screen, ['ignore', 'ignore', 'ignore', 'pipe']);
    environment.DISPLAY = `:${await firstLine(display, display.stdio[3], 'a virtual display')}`;

    const bus = start(
      'dbus-daemon',
      ['--session', '--nofork', '--nopidfile', '--print-address', `--address=unix:path=${folder}/bus`],
      ['ignore', 'pipe', 'ignore'],
    );
    environment.DBUS_SESSION_BUS_ADDRESS = await firstLine(bus, bus.stdout, 'a session bus');

    const data = keyring ?? join(folder, 'keyring');
    mkdirSync(data, { recursive: true, mode: 0o700 });
    // It goes to the background once it serves, and ends with the bus.
    const secrets = spawn('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
      stdio: ['pipe', 'ignore', 'ignore'],
      env: { ...environment, XDG_DATA_HOME: data },
      detached: true,
    });
    // The password of a keyring that only this desktop uses, and that lies beside what it seals: none.
    secrets.stdin.on('error', () => {}).end('\n');
    const [code] = await once(secrets, 'exit');
    if (code !== 0) throw new Sorry('Tavirn could not start a keyring.');
    return { environment, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

async function firstLine(child, stream, what) {
  return new Promise((done, fail) => {
    let text = '';
    const failed = () => fail(new Sorry(`Tavirn could not start ${what}.`));
    child.on('error', failed).on('exit', failed);
    stream.setEncoding('utf8').on('data', (part) => {
      text += part;
      if (text.includes('\n')) done(text.split('\n')[0]);
    });
  });
}

/** Runs work with the environment of a desktop of its own. */
export async function withDesktop(work) {
  if (process.platform !== 'linux') return work(process.env);
  const desktop = await startDesktop();
  // An interrupt reaches the work too; when it has ended, the desktop goes.
  const wait = () => {};
  process.on('SIGINT', wait).on('SIGTERM', wait);
  try {
    return await work(desktop.environment);
  } finally {
    process.off('SIGINT', wait).off('SIGTERM', wait);
    await desktop.stop();
  }
}
