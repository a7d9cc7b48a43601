import { expect, test } from 'vitest';
import { keys } from '../../support/web-driver.js';
import { sharedWindow } from '../../support/window/examine.js';
import { openRealWindow } from '../../support/window/real-window.js';
import { newAccount } from '../../support/window/scripted/states.js';

const built = sharedWindow();

test.runIf(process.platform === 'linux')('in the real window the keys stay in a dialog until it closes', async () => {
  const { run, press } = await openRealWindow('state=home&locale=en');
  const focused = () => run('return document.activeElement.ariaLabel ?? document.activeElement.innerText.trim()');
  const goTo = (selector: string) =>
    expect
      .poll(() =>
        run(
          'document.querySelector(arguments[0])?.focus(); return document.activeElement.matches(arguments[0])',
          selector,
        ),
      )
      .toBe(true);
  await goTo('.account');
  await press(keys.enter);
  await expect.poll(focused).toBe('Account & usage');
  await press(keys.shift, keys.tab);
  expect(await focused()).toBe('Close');

  await goTo('[role=dialog] .general');
  await press(keys.enter);
  await goTo('[aria-label="Appearance Themes"]');
  await press(keys.enter);
  await expect.poll(focused).toBe('System');
  // The field is disabled until its choice was saved.
  await run("window.saving = scripted.hold('preferences')");
  await press(keys.down);
  await press(keys.enter);
  await expect.poll(() => run("return document.querySelector('[role=listbox]')")).toBeNull();
  await run('saving.release()');
  await expect.poll(focused).toBe('Appearance Themes');
  await press(keys.escape);
  await expect.poll(focused).toContain('Settings');
});

test('a page that takes the place of what was pressed begins at its heading', async () => {
  const { page, show } = await built().open('state=quickstart&locale=en');
  const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter');
  const beginsAt = (heading: string) =>
    expect.poll(() => page.evaluate(() => document.activeElement!.closest('h1')?.textContent)).toContain(heading);
  await press('Connect an agent');
  await beginsAt('Agents');

  await show('state=home&locale=en');
  await page.locator('.account').press('Enter');
  await press('Log Out');
  await press('Log out');
  await beginsAt('Connect Your Agents');

  await show('state=signin&locale=en');
  await press('Log in to Tavirn');
  // The page comes before what it has to show.
  await page.evaluate((signedIn) => {
    const { scripted } = window as any;
    Object.assign(window, { reading: scripted.hold('/api/v1/state') });
    scripted.update(signedIn);
  }, newAccount);
  await page.getByText('Loading connection status').waitFor();
  await page.evaluate(() => (window as any).reading.release());
  await beginsAt('Quick Start');

  await show('state=recovery&locale=en');
  await page.evaluate(() => {
    const { scripted } = window as any;
    scripted.answer('recoverStorage', () => scripted.update({ storageRecovery: null }));
  });
  await press('Retry the data upgrade');
  await beginsAt('Connect Your Agents');
  await page.close();
});

test('a dialog from a menu begins with its first field, and leads back to the menu', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Collab', exact: true }).press('Enter');
  const menu = page.getByRole('button', { name: 'Actions for Pricing' }).first();
  await menu.press('Enter');
  await page.getByRole('menuitem', { name: 'Edit Collab' }).press('Enter');
  const isFocused = (element: Element) => element === document.activeElement;
  await expect.poll(() => page.getByLabel('Name').evaluate(isFocused)).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(() => menu.evaluate(isFocused)).toBe(true);

  // Behind the last one there is nowhere else to go.
  await page.getByLabel('Search collabs').fill('Pricing');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('[data-row]').count()).toBe(6);
  const last = page.getByRole('button', { name: 'Actions for Pricing' }).last();
  await last.press('Enter');
  await page.getByRole('menuitem').first().waitFor();
  await page.keyboard.press('Tab');
  await expect.poll(() => last.evaluate(isFocused)).toBe(true);
  await page.close();
});

test('whom the keys lead on, they lead to something in sight', async () => {
  const { page } = await built().open('state=quickstart&locale=en', { viewport: { width: 760, height: 560 } });
  // On a busy computer the user has gone on before what the page does a moment later.
  await page.evaluate(() => {
    const { setTimeout: wait } = window;
    Object.assign(window, { setTimeout: (work: () => void, delay: number) => wait(work, delay || 1000) });
  });
  const press = (name: string) => page.getByRole('button', { name }).press('Enter');
  await press('Connect to collaboration platforms');
  await press('Feishu');
  await press('Scan the QR code to get started');
  const next = page.getByRole('button', { name: 'Open the authorization page in your browser' });
  await expect.poll(() => next.evaluate((element) => element === document.activeElement)).toBe(true);
  const { y, height } = (await next.boundingBox())!;
  expect(y + height).toBeLessThanOrEqual(560);
  await page.close();
});
