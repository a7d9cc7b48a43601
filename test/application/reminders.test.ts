/*
 * Saves a webhook reminder, restarts on the same data folder and vault to find it again, and then
 * clears the credentials to see it go, even after a new sign-in. Saving begins once the service
 * has seen the device being bound.
 */
import { expect, test } from 'vitest';
import { localService } from '../support/account.js';
import { startApplication } from '../support/application.js';

const webhook = `https://open.feishu.cn/open-apis/bot/v2/hook/${'a'.repeat(16)}`;

test('a reminder that the user sets up is there after a restart, and gone after a reset', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  const settings = { enabled: true, scope: 'all' } as const;
  const bound = () => service.control.seen().some(({ call }) => call === 'POST /api/v1/devices/bind');
  await expect.poll(bound).toBe(true);
  // Each poll saves again until the answer fits. The list must hold exactly one target, so
  // repeated saves may not add up.
  await expect
    .poll(() => first.tavirn.notifications({ action: 'save', kind: 'webhook', webhook, settings }))
    .toMatchObject({ enabled: true, targets: [{ kind: 'webhook' }] });
  await first.quit();

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  const status = () => second.tavirn.notifications({ action: 'status' });
  expect(await status()).toMatchObject({ enabled: true, targets: [{ location: '机器人所在群', locale: 'en' }] });

  const { authorizationRevision } = await second.status();
  await second.tavirn.clearCredentials({ confirm: true, authorization_revision: authorizationRevision });
  await second.signIn();
  expect(await status()).toMatchObject({ enabled: false, targets: [] });
});
