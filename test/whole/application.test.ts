/*
 * Follows one user through the application on a desktop with a tray and a window manager: sign-in
 * in a browser, adding an agent, news from the service, hiding and showing the window, changing
 * the language, quitting, starting again, losing the key and signing out. It is one long test
 * because later steps need what earlier ones left: both starts use the same `place`, so the second
 * must find the account and preferences of the first. At the end the folder is searched for
 * leftovers.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { localService } from '../support/account.js';
import { installDsh } from '../support/agents/agents.js';
import { agentsIn } from '../support/agents/application.js';
import { startScriptedDesktop } from '../support/desktop.js';
import { allEnded, openApplication, startProgram, type OpenApplication } from '../support/real-application.js';
import { temporaryFolder } from '../support/temporary.js';

/** A desktop with a tray and a window manager, as people have it. */
async function desktop() {
  const session = await startScriptedDesktop();
  const manager = spawn('openbox', { env: session.environment, stdio: 'ignore' });
  onTestFinished(async () => {
    // The window manager lives on the session's display, so it is ended and waited for before the
    // session stops.
    manager.kill();
    await once(manager, 'exit');
    await session.stop();
  });
  // The tray is there before any application starts, and `quit` later reads its menu.
  await session.run('setTray', true);
  return session;
}

async function agreeInBrowser(address: string) {
  const executablePath = process.env.CHROMIUM ?? '/usr/bin/chromium-headless-shell';
  const browser = await chromium.launch({ executablePath, args: ['--no-sandbox'] });
  try {
    const page = await browser.newPage();
    await page.goto(address);
    await page.getByRole('button', { name: 'Continue as Mara Lindqvist' }).click();
    // The sign-in is complete only when the browser has been sent back to the application's local
    // address. Closing it sooner could cut that off.
    await page.waitForURL('http://127.0.0.1:*/tavirn/callback*');
  } finally {
    await browser.close();
  }
}

test.runIf(process.platform === 'linux')('from the first start to the last quit', async () => {
  const { environment, run } = await desktop();
  const { address: service, control } = await localService();
  const home = temporaryFolder();
  await installDsh({ home });
  const place = { environment: { ...environment, ...agentsIn(home) }, folder: temporaryFolder(), service };

  const first = await openApplication(place);
  await first.press('Log in to Tavirn');
  await agreeInBrowser(await first.openedAddress());
  await first.shows('Mara Lindqvist');

  // Its picture is drawn by a program that is read only then.
  expect(await first.ask('feishuSetup', { action: 'begin' })).toMatchObject({
    qr: expect.stringContaining('image/png'),
  });
  // So is the one that understands this agent's settings.
  const harness = (action: string, fields = {}) =>
    first.ask('api', '/api/v1/runtimes', { runtime: 'deepseek-harness', action, ...fields });
  // The scan gives the agents found in the temporary home, and `add` takes the id of one of them,
  // so the scan has to come first.
  const [found] = (await harness('scan')) as { id: string }[];
  expect(await harness('add', { candidateId: found!.id })).toHaveProperty('connectionId');

  // The computer wakes up, and the service has something to say.
  await first.window.run('window.heard = []; tavirn.onChanged(({ type }) => heard.push(type));');
  control.announce({ phase: 'announced', message: 'We move to a larger house tonight.' });
  // The first time may join a check that is older than the news.
  await expect.poll(() => run('sleep', false).then(first.text)).toContain('We move to a larger house tonight.');
  // The listener was set before the announcement, so `heard` holds whatever changed since then.
  expect(await first.window.run('return heard')).toContain('receiver.changed');

  const hidden = () => first.window.run('return document.hidden');
  execFileSync('xdotool', ['search', '--sync', '--onlyvisible', '--name', '^Tavirn$', 'windowactivate', '--sync'], {
    env: environment,
  });
  // The window manager may miss a key that comes right after it gave the window the focus.
  const pressUntilHidden = async () => {
    // Asked before every key, so that no second Alt+F4 goes to whatever has the focus once the
    // window is gone.
    if (await hidden()) return true;
    execFileSync('xdotool', ['key', 'alt+F4'], { env: environment });
    return false;
  };
  await expect.poll(pressUntilHidden, { interval: 500 }).toBe(true);
  // A second start with the same folder ends by itself with code 0, and the first one shows its
  // hidden window again.
  expect(await startProgram(place).ended).toBe(0);
  await expect.poll(hidden).toBe(false);

  const look = ({ window }: OpenApplication) =>
    window.run('return [document.documentElement.lang, getComputedStyle(document.body).colorScheme]');
  await first.ask('preferences', { theme: 'dark', locale: 'zh-CN' });
  await first.shows('首页');
  await expect.poll(() => look(first)).toEqual(['zh-CN', 'dark']);

  const quit = async ({ window }: OpenApplication) => {
    // Noted before the quit, since afterwards there is no window left to ask. `allEnded` then
    // waits for exactly these processes.
    const running = window.processes();
    const entries = (await run('readMenu')) as { id: number; label: string }[];
    // The entry is found by its Chinese label, so this works only after the language has been
    // changed.
    await run('chooseInMenu', entries.find(({ label }) => label === '退出 Tavirn')!.id);
    await allEnded(running);
  };
  await quit(first);

  const second = await openApplication(place);
  await second.shows('Mara Lindqvist');
  // Not polled, unlike the first time: once the account is shown, the saved language and colours
  // must already be in place.
  expect(await look(second)).toEqual(['zh-CN', 'dark']);

  // The key is withdrawn while the application runs, so it learns of this from a refused call and
  // not from a message.
  control.revokeKeys();
  // Any call finds out. The application's own next one may be minutes away, or come first.
  await expect(second.ask('account')).rejects.toThrow(/api_key_invalid|login_required/);
  await second.shows('登录已失效，请重新登录 Tavirn。');
  await second.press('登录 Tavirn');
  await agreeInBrowser(await second.openedAddress());
  await second.shows('Mara Lindqvist');

  await second.ask('disconnect');
  await second.shows('登录 Tavirn');
  await quit(second);

  const left = readdirSync(place.folder, { recursive: true, encoding: 'utf8' });
  // Sockets, locks and temporary files must be gone. 'tmp/a' counts as left behind, but an empty
  // folder 'tmp' does not, because the pattern wants something after the slash.
  expect(left.filter((path) => /\.(sock|lock|tmp)$|lock\.json$|^tmp\/./.test(path))).toEqual([]);
  // Preferences outlive the sign-out. This also shows that the search above looked into a folder
  // the application had really used.
  expect(left).toContain(join('data', 'preferences.json'));
});
