import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { examine, sharedWindow } from '../../support/window/examine.js';
import { reminderTarget } from '../../support/window/scripted/reminder-data.js';

const built = sharedWindow();

test.for(['theme=light&locale=en', 'theme=dark&locale=en'])('reminders break no rule (%s)', async (look) => {
  await examine(built(), expect, `state=home&${look}`, async (page) => {
    await page.getByRole('button', { name: 'Notifications', exact: true }).click();
    await page.getByRole('switch').click();
    await page.getByPlaceholder('Email or phone').fill('mara@example.com');
    const save = page.getByRole('button', { name: 'Save Configuration' });
    const before = await save.boundingBox();
    await page.keyboard.press('Enter');
    await page.getByRole('radio', { name: 'Feishu member' }).click();
    await page.getByRole('radio', { name: 'Concise' }).waitFor();
    expect(await save.boundingBox()).toEqual(before);
  });
});

test('in the smallest window the buttons cover neither the field that the keys lead to nor what it finds', async () => {
  const { page } = await built().open('state=home&locale=en', { viewport: { width: 760, height: 560 } });
  await page.evaluate(
    (target) => (window as any).scripted.reminders.set({ enabled: true, targets: [target] }),
    reminderTarget,
  );
  await page.getByRole('button', { name: 'Notifications', exact: true }).click();
  await page.getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('radio').last().press('Tab');
  const isAboveButtons = async (place: Locator) => {
    const { y, height } = (await place.boundingBox())!;
    return y + height < (await page.locator('footer').last().boundingBox())!.y;
  };
  const field = page.getByPlaceholder('Email or phone');
  expect(await isAboveButtons(field)).toBe(true);
  await field.fill('mara@example.com');
  await field.press('Enter');
  const found = page.getByRole('radio', { name: 'Feishu member' });
  await expect.poll(() => isAboveButtons(found)).toBe(true);
  await page.close();
});

test('two clicks on the trash icon remove a recipient', async () => {
  const { page } = await built().open('state=home&locale=en');
  await page.evaluate(
    (target) => (window as any).scripted.reminders.set({ enabled: true, targets: [target] }),
    reminderTarget,
  );
  await page.getByRole('button', { name: 'Notifications', exact: true }).click();
  await page.locator('[data-delete] svg').click();
  await page.getByRole('button', { name: 'Confirm Deletion' }).click();
  await expect.poll(() => page.locator('[data-delete]').count()).toBe(0);
  await page.close();
});
