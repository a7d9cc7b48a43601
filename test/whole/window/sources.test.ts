import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { examine, sharedWindow } from '../../support/window/examine.js';

const built = sharedWindow();
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first().click();

async function open(page: Page, name: string) {
  await press(page, 'Integrations');
  const card = page.locator(`[data-integration=${name}]`);
  await card.waitFor({ state: 'attached' });
  // It may stand on the second page.
  if (await card.evaluate((element) => Boolean(element.closest('[inert]')))) await press(page, 'Next Page');
  await card.click();
}

async function connect(page: Page) {
  await press(page, 'Connect');
  await press(page, 'Check status');
  await page.getByRole('button', { name: 'Disconnect' }).waitFor();
}

/** The panels with as much on them as there can be. */
const panels: [platform: string, use: (page: Page) => Promise<unknown>][] = [
  [
    'linear',
    async (page) => {
      await connect(page);
      await page.getByRole('checkbox').first().click();
      await page.getByText('Setting up…').waitFor();
    },
  ],
  [
    'frameio',
    async (page) => {
      await connect(page);
      await page.getByRole('combobox', { name: 'Workspace' }).click();
      await page.getByRole('option').nth(1).click();
      await page.getByRole('combobox', { name: 'Select project' }).click();
      await page.getByRole('option').nth(1).click();
      await press(page, 'Add');
      await page.getByText('Setting up…').waitFor();
    },
  ],
  [
    'google',
    async (page) => {
      await press(page, 'Select file');
      await press(page, 'Cancel');
      await page.getByText('Planting plan').waitFor();
    },
  ],
  [
    'websub',
    async (page) => {
      const field = page.getByRole('textbox');
      await field.fill('https://example.com/feed');
      await press(page, 'Add');
      await page.getByText('Setting up…').waitFor();
      await field.fill('example.com');
      await press(page, 'Add');
      await page.getByRole('alert').waitFor();
    },
  ],
  [
    'lark',
    async (page) => {
      await press(page, 'Scan the QR code to get started');
      await page.getByRole('img', { name: 'Lark app authorization QR code' }).waitFor();
    },
  ],
  [
    'feishu',
    async (page) => {
      await press(page, 'Unlink');
      await page.getByRole('dialog').waitFor();
    },
  ],
];

test.concurrent.for(panels)('the panel of %s breaks no rule, in either theme', async ([platform, use], { expect }) => {
  for (const theme of ['light', 'dark']) {
    await examine(built(), expect, `state=home&theme=${theme}&locale=en`, async (page) => {
      await open(page, platform);
      await use(page);
    });
  }
});

test('a Mac shows how the notifications of an iPhone get to it', async () => {
  await examine(built(), expect, 'state=home&theme=light&locale=en', async (page) => {
    await page.evaluate(() => {
      const { scripted } = window as any;
      scripted.answer('deviceNotifications', () => ({ enabled: false, status: 'store_missing', legacy_scope: false }));
      scripted.update({ platform: 'darwin' });
    });
    await press(page, 'Integrations');
    await page.locator('[data-integration=system-notifications]').click({ timeout: 20_000 });
    await page.getByRole('switch', { name: 'iPhone Notifications' }).click();
    await page.getByRole('dialog').waitFor();
  });
});
