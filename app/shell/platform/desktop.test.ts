/*
 * Tests what the application asks of a Linux desktop: languages from the environment, opening an
 * address, registering a URL scheme and starting again after exit. The tests run real programs,
 * with a stub in place of the browser and temporary folders in place of the home. What those
 * programs leave in files is then compared with what was handed over.
 */
import { spawn } from 'node:child_process';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { preferredLanguages } from './languages.js';
import { createOpenAddress } from './open-address.js';
import { createURLScheme } from './url-scheme.js';

// As the rows expect it: entries of LANGUAGE come before the one from LANG, LC_ALL replaces LANG,
// and the C locale yields nothing even with LANGUAGE set.
test.each([
  [{ LANG: 'zh_CN.UTF-8' }, ['zh-CN']],
  [{ LANG: 'en_GB.UTF-8', LANGUAGE: 'fr_FR:zh_TW:en' }, ['fr-FR', 'zh-TW', 'en', 'en-GB']],
  [{ LANG: 'de_DE', LC_ALL: 'es_419' }, ['es-419']],
  [{ LANG: 'C.UTF-8', LANGUAGE: 'fr' }, []],
  [{}, []],
])('languages of %j', (environment, languages) => {
  expect(preferredLanguages(environment)).toEqual(languages);
});

/** An `xdg-open` that notes what it was given and ends as told. */
function browser(code: number) {
  const folder = temporaryFolder();
  // `printf '%s'` adds no newline, so the file holds exactly the arguments. The exit code is what
  // the caller sees as success or failure.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s' "$*" > '${folder}/given'\nexit ${code}\n`);
  chmodSync(join(folder, 'xdg-open'), 0o755);
  return { environment: { PATH: `${folder}:/bin:/usr/bin`, DISPLAY: ':1' }, given: join(folder, 'given') };
}

test('an address opens in the browser, or is printed where somebody reads it', async () => {
  const lines: string[] = [];
  const print = (line: string) => lines.push(line);
  const { environment, given } = browser(0);
  // `$(c)` would be run and vanish if the address passed through a shell on its way.
  await createOpenAddress({ environment, print })('https://example.test/a?b=$(c)');
  expect(readFileSync(given, 'utf8')).toBe('https://example.test/a?b=$(c)');
  expect(lines).toEqual([]);

  const address = 'http://127.0.0.1:9/';
  const printed = `Open this address in a browser: ${address}`;
  // The stub would succeed here too; the virtual display alone makes the address get printed.
  await createOpenAddress({ environment: { ...environment, TAVIRN_VIRTUAL_DISPLAY: '1' }, print })(address);
  expect(lines.pop()).toBe(printed);
  // Three ways to have no browser: `xdg-open` fails with 3, there is no display, or the program
  // isn't on the path.
  for (const without of [
    browser(3).environment,
    { ...environment, DISPLAY: '' },
    { PATH: '/nowhere', DISPLAY: ':1' },
  ]) {
    await createOpenAddress({ environment: without, print, terminal: true })(address);
    expect(lines.pop()).toBe(printed);
    // Without a terminal nobody would read the line, so the call rejects and prints nothing.
    const unseen = createOpenAddress({ environment: without, print, terminal: false })(address);
    await expect(unseen).rejects.toThrow('browser_unavailable');
    expect(lines).toEqual([]);
  }
});

test('the application opens its own addresses, unless the user chose another one', async () => {
  const home = temporaryFolder();
  // Only PATH and HOME are given, so the entry and the defaults land in the temporary home.
  const environment = { PATH: process.env.PATH, HOME: home };
  const own = { scheme: 'tavirn', exec: '"/opt/Ta virn/tavirn"', icon: '/opt/icon.png', environment };
  const first = createURLScheme({ ...own, identifier: 'test.tavirn.one' });
  await first.register();
  expect([first.handles('tavirn'), first.handles('https')]).toEqual([true, false]);
  const entry = readFileSync(join(home, '.local/share/applications/test.tavirn.one.desktop'), 'utf8');
  expect(entry).toContain('\nExec="/opt/Ta virn/tavirn" %u\n');
  expect(readFileSync(join(home, '.config/mimeapps.list'), 'utf8')).toContain('tavirn=test.tavirn.one.desktop');

  // The same scheme under a second identifier: registering it must leave the first one's choice in
  // place.
  const other = createURLScheme({ ...own, identifier: 'test.tavirn.two' });
  await other.register();
  expect(other.handles('tavirn')).toBe(false);
});

test('the new start waits for the end of this one and gets its arguments unchanged', async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'a b'));
  const noted = join(folder, 'a b', 'noted');
  // `sh -c` takes the next argument, the path of `noted`, as `$0`. If the `.ending` file isn't
  // there yet, "early|" is printed first and the comparison fails. The output is moved into place
  // when complete, so a reader never meets half of it.
  const next = [
    '/bin/sh',
    '-c',
    '[ -e "$0.ending" ] || early=early; printf "%s|" $early "$@" > "$0.new"; mv "$0.new" "$0"',
  ];
  // The process asks for its successor first and stays alive 300 ms longer before it writes
  // `.ending`, which gives a start that doesn't wait the time to show itself.
  const program = `
    import { writeFileSync } from 'node:fs';
    import { startAgainAfterExit } from ${JSON.stringify(import.meta.resolve('./relaunch.ts'))};
    startAgainAfterExit({ command: [...${JSON.stringify([...next, noted])}, String(process.pid), 'two words', '"$HOME"'] });
    setTimeout(() => writeFileSync(${JSON.stringify(`${noted}.ending`)}, ''), 300);
  `;
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await new Promise((done) => child.on('close', done));
  // Polled, because the successor writes only after this process has ended.
  await expect.poll(() => readFileSync(noted, 'utf8')).toBe(`${child.pid}|two words|"$HOME"|`);
});
