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
