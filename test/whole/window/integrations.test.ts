import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { brokenRules, isWide, sharedWindow } from '../../support/window/examine.js';
import type { ConnectionScene } from '../../support/window/scripted/connection-data.js';

const built = sharedWindow();

const show = (page: Page, scene: ConnectionScene) =>
  page.evaluate((name) => {
    const { scripted } = window as any;
    scripted.connections.show(name);
    scripted.publish('connections.changed');
  }, scene);

async function open(page: Page, platform: string, scene: ConnectionScene) {
  await page.locator('.nav-row').nth(2).click();
  await page.locator('[data-integration]').first().waitFor();
  await show(page, scene);
  await page.locator(`[data-integration=${platform}]`).click();
  await page.locator('.panel-card').first().waitFor();
}

const [main, other, end] = ['.actions .primary', '.actions .button', '.actions .danger'];
const ownInstances = '[role=tab]:nth-child(2)';

/** What can be seen of each platform, by what has to be pressed for it. */
const states: Record<string, [scene: ConnectionScene, ...press: string[]][]> = {
  github: [
    ['connected'],
    ['connected', other],
    ['connected', end],
    ['connected', '.beside [aria-haspopup]'],
    ['trouble'],
    ['empty', main],
  ],
  gitee: [['connected', 'section header .button:not(.actions *)'], ['connected', end], ['trouble'], ['empty', main]],
  gitlab: [
    ['connected', ownInstances, '[aria-expanded=false].button'],
    ['connected', ownInstances, end],
    ['trouble', ownInstances],
    ['empty', ownInstances],
  ],
  notion: [['connected', end], ['trouble'], ['empty', main]],
  browser: [['connected']],
};
const looks = ['theme=light&locale=en', 'theme=dark&locale=zh-CN'];

test.concurrent.for(Object.keys(states).flatMap((platform) => looks.map((look) => [platform, look] as const)))(
  'no state of %s breaks a rule, with %s',
  async ([platform, look], { expect }) => {
    const viewport = { width: 760, height: 560 };
    const { page, problems } = await built().open(`state=home&${look}`, { reducedMotion: 'reduce', viewport });
    for (const [scene, ...press] of states[platform]!) {
      await open(page, platform, scene);
      for (const button of press) await page.locator(button).first().click();
      const found = [...(await brokenRules(page)), ...problems];
      expect({ scene, press, found, wide: await isWide(page) }).toEqual({ scene, press, found: [], wide: false });
      if (await page.getByRole('dialog').count()) await page.keyboard.press('Escape');
      await page.locator('.back').click();
    }
    expect(await brokenRules(page)).toEqual([]);
    await page.close();
  },
);

test('the keyboard alone leads from the sidebar to a tracked repository, and back to the card', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.locator('.nav-row').first().waitFor();
  await show(page, 'empty');
  const focused = () =>
    page.evaluate(() => {
      const element = document.activeElement!;
      return element.getAttribute('data-integration') ?? element.ariaLabel ?? element.textContent.trim();
    });
  async function reach(name: string) {
    for (let count = 0; (await focused()) !== name; count += 1) {
      expect(count, `Tab keys to "${name}"`).toBeLessThan(30);
      await page.keyboard.press('Tab');
    }
  }
  for (const [name, next] of [
    ['Integrations', '[data-integration=github]'],
    ['github', '.panel-card'],
    ['Connect GitHub', 'text=Please complete the authorization'],
  ] as const) {
    await reach(name);
    await page.keyboard.press('Enter');
    await page.locator(next).first().waitFor();
  }
  await show(page, 'connected');
  const garden = page.getByRole('switch', { name: 'Track ann/garden', exact: true });
  await garden.waitFor();
  await reach('Track ann/garden');
  await page.keyboard.press('Space');
  await expect.poll(() => garden.getAttribute('aria-checked')).toBe('false');
  expect(await focused()).toBe('Track ann/garden');
  await page.getByRole('button', { name: 'How to Use' }).press('Enter');
  await page.getByRole('dialog').waitFor();
  expect(await brokenRules(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Back to integrations' }).press('Enter');
  await expect.poll(focused).toBe('github');
  await page.close();
});
