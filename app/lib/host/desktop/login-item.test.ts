/*
 * Checks the Linux autostart entry on a temporary home folder by writing, reading and removing it,
 * and then the quoting of its command by itself. The steps of the first test build on each other:
 * each works on the file that the one before has left.
 */
import { appendFile, readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { desktopExec } from './desktop-entry.js';
import { readLoginItem, setLoginItem } from './login-item.js';

test('on Linux an autostart entry comes and goes', async () => {
  const home = temporaryFolder();
  // `opensAtLogin` says true, so each false below can only come from the entry.
  const app = {
    startCommand: ['/usr/bin/node', '/opt/Tavirn/main.js'] as const,
    setOpenAtLogin() {},
    opensAtLogin: () => true,
  };
  const place = { identifier: 'test.tavirn', platform: 'linux' as const, environment: {}, home };
  const folder = join(home, '.config/autostart');

  // A relative folder is ignored, so the entry lands in `.config` below the home, where the later
  // calls with an empty environment look too.
  await setLoginItem(app, true, { ...place, environment: { XDG_CONFIG_HOME: 'relative' } });
  expect(await readFile(join(folder, 'test.tavirn.desktop'), 'utf8')).toBe(
    [
      '[Desktop Entry]',
      'Type=Application',
      'Version=1.0',
      'Name=Tavirn',
      'Exec="/usr/bin/node" "/opt/Tavirn/main.js"',
      'Terminal=false',
      'X-GNOME-Autostart-enabled=true',
      '',
    ].join('\n'),
  );
  expect(await readLoginItem(app, place)).toBe(true);
  await appendFile(join(folder, 'test.tavirn.desktop'), 'Hidden=true\n');
  expect(await readLoginItem(app, place)).toBe(false);
  await setLoginItem(app, false, place);
  // Turning it off twice is no error, though the file is already gone.
  await setLoginItem(app, false, place);
  expect(await readLoginItem(app, place)).toBe(false);
  expect(await readdir(folder)).toEqual([]);
});

test('the command survives the two escapings of a desktop entry', () => {
  expect(desktopExec(['/a b/100%'])).toBe('"/a b/100%%"');
  // Each special character first gets a backslash, then each backslash is doubled: a quote ends up
  // behind two, and a single backslash becomes four.
  expect(desktopExec(['/a"$`\\b'])).toBe(String.raw`"/a\\"\\$\\` + '`' + String.raw`\\\\b"`);
  for (const path of ['tavirn', '/a\nExec=/bin/sh', '/a\0b']) {
    expect(() => desktopExec([path])).toThrow('invalid_autostart_executable');
  }
});
