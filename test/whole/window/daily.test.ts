import { expect, test } from 'vitest';
import { keys } from '../../support/web-driver.js';
import { sharedWindow } from '../../support/window/examine.js';
import { openRealWindow } from '../../support/window/real-window.js';

const built = sharedWindow();

test.runIf(process.platform === 'linux')('the real window shows the focus to keys, and only to them', async () => {
  const { run, click, press } = await openRealWindow('state=home&locale=en');
  const focused = () =>
    run(`const { activeElement: focused } = document;
      return [focused.querySelector('strong')?.textContent, focused.matches(':focus-visible')]`);
  const rows = () => run("return document.querySelectorAll('.page [data-row]').length");
  await expect.poll(() => run("return document.querySelectorAll('.nav-row').length")).toBe(8);
  await click('.data-pages .nav-row');
  await expect.poll(rows).toBe(20);
  await click('li:nth-child(2) [data-row]');
  // A click on what still moves may miss it.
  await expect.poll(() => run("return document.querySelector('.drawer')?.getAnimations().length")).toBe(0);
  await click('.drawer header button');
  await expect.poll(focused).toEqual(['New discussion reply', false]);
  await press(keys.down);
  expect(await focused()).toEqual(['New comment', true]);
  await press(keys.enter);
  await expect.poll(() => run("return document.querySelectorAll('.drawer').length")).toBe(1);
  await press(keys.escape);
  await expect.poll(focused).toEqual(['New comment', true]);
});

test('in the smallest window the calendar is there as a whole', async () => {
  const { page } = await built().open('state=home&locale=en', { viewport: { width: 760, height: 560 } });
  await page.getByRole('button', { name: 'Event history' }).click();
  await page.getByRole('button', { name: 'Select a time range' }).click();
  for (const name of ['Today', 'Clear Date'])
    await page.getByRole('button', { name, exact: true }).click({ trial: true, timeout: 5000 });
  await page.close();
});

test('a double click leaves open what it has opened', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Event history' }).click();
  const name = page.locator('[data-row] strong').first();
  await name.dblclick();
  await page.getByRole('dialog').waitFor();
  await name.click({ force: true });
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0);
  await page.close();
});

test('a double click on another row opens it in place of the one that was open', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Event history' }).click();
  const rows = page.locator('[data-row]');
  await rows.first().click();
  await page.getByRole('dialog').waitFor();
  await rows.nth(1).locator('strong').dblclick({ force: true });
  await expect.poll(() => rows.evaluateAll((all) => all.map((row) => row.matches('.open')).indexOf(true))).toBe(1);
  await page.close();
});

test('a double click presses nothing that it has brought under the pointer', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Agents', exact: true }).click();
  await page.locator('[data-integration=codex]').click();
  await page.getByRole('button', { name: 'Add connection' }).click();
  const added = () =>
    page.evaluate(() => (window as any).scripted.calls.filter(([, , input]: any[]) => input?.action === 'add').length);
  await page.getByRole('button', { name: 'Next' }).dblclick();
  await page.getByRole('dialog', { name: 'Confirm connection' }).waitFor();
  expect(await added()).toBe(0);
  await page.getByRole('dialog').getByRole('button', { name: 'Add connection' }).dblclick();
  await page.getByRole('dialog', { name: 'Added' }).waitFor();
  expect(await added()).toBe(1);
  await page.close();
});

test('a notification stands beside an open drawer', async () => {
  const { page } = await built().open('state=home&locale=en', { viewport: { width: 820, height: 620 } });
  await page.getByRole('button', { name: 'Event history' }).click();
  await page.locator('[data-row]').nth(2).click();
  await page.evaluate(() => {
    (window as any).scripted.answer('resolve', () => {
      throw new Error('pause_before_resolving');
    });
  });
  await page.getByRole('button', { name: 'Confirm delivery' }).click();
  const toast = page.locator('[data-sonner-toast]');
  await toast.waitFor();
  const [{ x, width }, drawer] = [(await toast.boundingBox())!, (await page.locator('.drawer').boundingBox())!];
  expect(x + width).toBeLessThanOrEqual(drawer.x);
  await page.close();
});

test('two failures at once can both be read', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.evaluate(() => {
    for (const name of ['openURL', 'preferences']) {
      (window as any).scripted.answer(name, () => {
        throw new Error(name);
      });
    }
  });
  await page.getByRole('button', { name: 'GitHub ·' }).click();
  await page.getByRole('button', { name: 'Collapse sidebar' }).click();
  const toasts = page.locator('[data-sonner-toast]');
  const room = async () => {
    const [lower, upper] = [await toasts.first().boundingBox(), await toasts.last().boundingBox()];
    return lower!.y - (upper!.y + upper!.height);
  };
  await expect.poll(() => toasts.count()).toBe(2);
  await expect.poll(room).toBeGreaterThan(0);
  await page.close();
});

test.for([820, 1100])('at %i px the filters are legible, and no agent stands alone', async (width) => {
  const { page } = await built().open('state=home&locale=en', { viewport: { width, height: 760 } });
  await page.getByRole('button', { name: 'Event history' }).click();
  await page.getByLabel('Search History').fill('roses');
  const clear = page.getByRole('button', { name: 'Clear Filters' });
  await page.getByRole('button', { name: 'Select a time range' }).click();
  await page.getByRole('button', { name: 'Last 7 days' }).click();
  expect((await page.getByLabel('Search History').boundingBox())!.width).toBeGreaterThan(150);
  const [button, list] = [(await clear.boundingBox())!, (await page.locator('.list').boundingBox())!];
  expect(button.x + button.width).toBeLessThanOrEqual(list.x + list.width);
  const cut = page
    .locator('.filter-bar :is(button, span)')
    .evaluateAll((parts) =>
      parts.filter((part) => part.scrollWidth > part.clientWidth && part.clientWidth).map((part) => part.textContent),
    );
  expect(await cut).toEqual([]);
  await page.getByRole('button', { name: 'Agents', exact: true }).click();
  const columns = await page
    .locator('.page-items')
    .first()
    .evaluate((grid) => getComputedStyle(grid).gridTemplateColumns);
  expect(columns.split(' ')).toHaveLength(width < 900 ? 2 : 3);
  await page.close();
});

test('a timeline that was opened from an event leads back to its conversation', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Event history' }).click();
  const group = page.getByRole('button', { name: 'Data center' });
  await group.click();
  await page.locator('[data-row]').first().click();
  await page.getByRole('button', { name: 'View conversation timeline' }).click();
  await expect.poll(() => group.getAttribute('aria-expanded')).toBe('true');
  await page.getByRole('button', { name: 'Back to relationships' }).press('Enter');
  const focused = () => page.evaluate(() => document.activeElement?.matches('[data-row]'));
  await expect.poll(focused).toBe(true);
  await page.close();
});

test('a start that failed gives one advice, which its button follows', async () => {
  const { page } = await built().open('state=startup-failed&locale=en');
  expect((await page.getByRole('alert').innerText()).split(/\n+/)).toEqual([
    'Tavirn couldn’t start',
    'Retry',
    'Exit Tavirn',
  ]);
  await page.close();
});
