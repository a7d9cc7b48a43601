import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { brokenRules, examine, sharedWindow } from '../../support/window/examine.js';
import type { ConnectionScene } from '../../support/window/scripted/connection-data.js';

const built = sharedWindow();

async function open(page: Page, platform: string, scene: ConnectionScene) {
  await page.locator('.nav-row').nth(2).click();
  await page.locator('[data-integration]').first().waitFor();
  await page.evaluate((name) => {
    const { scripted } = window as any;
    scripted.connections.show(name);
    scripted.publish('connections.changed');
  }, scene);
  await page.locator(`[data-integration=${platform}]`).click();
  await page.locator('.panel-card').first().waitFor();
}

test.concurrent.for(['github', 'gitee', 'gitlab', 'notion', 'browser'])(
  'the panel of %s breaks no rule in any state',
  async (platform, { expect }) => {
    for (const scene of ['connected', 'empty', 'trouble'] as const) {
      const look = scene === 'empty' ? 'theme=dark&locale=zh-CN' : 'theme=light&locale=en';
      await examine(built(), expect, `state=home&${look}`, async (page) => {
        await open(page, platform, scene);
        if (platform === 'gitlab') await page.getByRole('tab').nth(1).click();
      });
    }
  },
);

test('the keyboard leads from the sidebar to a tracked repository, and back to the card', async () => {
  const { page } = await built().open('state=home&locale=en');
  await open(page, 'github', 'connected');
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
  const garden = page.getByRole('switch', { name: 'Track ann/garden', exact: true });
  await garden.press('Space');
  await expect.poll(() => garden.getAttribute('aria-checked')).toBe('false');
  expect(await focused()).toBe('Track ann/garden');
  await page.getByRole('button', { name: 'How to Use' }).press('Enter');
  await page.getByRole('dialog').waitFor();
  expect(await brokenRules(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Back to integrations' }).press('Enter');
  const card = () => page.evaluate(() => document.activeElement?.getAttribute('data-integration'));
  await expect.poll(card).toBe('github');
  await page.close();
});
