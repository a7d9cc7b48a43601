import { expect, test } from 'vitest';
import { examine, sharedWindow } from '../../support/window/examine.js';

const built = sharedWindow();

test.for(['theme=light&locale=en', 'theme=dark&locale=en'])('collaborations break no rule (%s)', async (look) => {
  await examine(built(), expect, `state=home&${look}`, async (page) => {
    await page.getByRole('button', { name: 'Collab', exact: true }).click();
    await page.getByRole('button', { name: 'Actions for Pricing' }).first().click();
    await page.getByRole('menuitem', { name: 'Edit Collab' }).waitFor();
  });
  await examine(built(), expect, `state=home&${look}`, async (page) => {
    await page.getByRole('button', { name: 'Collab', exact: true }).click();
    await page.locator('[data-row]').first().click();
    await page.getByRole('button', { name: 'Selection' }).first().click();
    await page.getByRole('img', { name: 'Feedback screenshot' }).waitFor();
  });
  await examine(built(), expect, `state=home&${look}`, async (page) => {
    await page.getByRole('button', { name: 'Relationships', exact: true }).click();
    await page.evaluate(() => (window as any).scripted.offer({ browserReviewVersion: 1 }));
    await page.getByRole('button', { name: 'Refresh status' }).click();
    await page.getByRole('button', { name: 'Start Collab' }).first().click();
    await page.getByLabel('Collab sites').fill('garden.example');
  });
});

test('a name that was emptied gives way to the next one', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.getByRole('button', { name: 'Relationships', exact: true }).click();
  await page.evaluate(() => (window as any).scripted.offer({ browserReviewVersion: 1 }));
  await page.getByRole('button', { name: 'Refresh status' }).click();
  await page.getByRole('button', { name: 'Start Collab' }).first().click();
  await page.getByLabel('Collab sites').fill('garden.example');
  const name = page.getByLabel('Name');
  await name.fill('Tulips');
  for (const typed of ['Roses', 'Irises']) {
    await name.press('ControlOrMeta+A');
    await page.keyboard.press('Delete');
    expect(await name.inputValue()).toContain('-garden.example');
    await page.keyboard.type(typed);
    expect(await name.inputValue()).toBe(typed);
  }
  await page.close();
});
