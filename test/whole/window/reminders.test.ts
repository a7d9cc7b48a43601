import { expect, test } from 'vitest';
import { examine, sharedWindow } from '../../support/window/examine.js';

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
