/*
 * Runs one app through its life against a local service: made in the console, refused while it
 * lacks permissions, then allowed to find a person and write to her. The notification process does
 * the asking through a bridge program, so the errors expected here are the ones it reports.
 */
import { expect, test } from 'vitest';
import { createNotificationProcess } from '../../../app/lib/host/reception/notification-process.js';
import { localService } from '../../../test/support/account.js';
import { hurriedBridge } from '../../../test/support/bridge/hurried-bridge.js';
import { temporaryFolder } from '../../../test/support/temporary.js';

test('an app made in the console finds people and writes to them once it may', async () => {
  const { address } = await localService();
  const origin = `${address}/platforms/open.larksuite.com`;
  const submit = (url: string, fields: string[][]) => fetch(url, { method: 'POST', body: new URLSearchParams(fields) });
  // `url` is where fetch ended up, which is the new app's own page. Later forms go to it too. The
  // tag in the name is there for the escaping check near the end.
  const { url: app } = await submit(`${origin}/app`, [['name', '<b>Reminders']]);
  const page = async () => (await fetch(app)).text();
  const [, appId, secret] = /App ID<\/dt><dd>(.+?)<.*App Secret<\/dt><dd>(.+?)</.exec(await page())!;

  const binary = await hurriedBridge(1);
  const environment = () => ({ ...process.env, REMINDER_PLATFORM: origin });
  const { run } = createNotificationProcess({
    binary: () => binary,
    environment,
    bridgeEnvironment: environment,
    secrets: () => [],
  });
  const input = {
    dir: temporaryFolder(),
    target: { id: 'one', provider: 'lark', appId, receiver: 'open_id', address: 'ou_1' },
    credentials: { one: { secret } },
    email: 'ana@example.com',
  };
  // Verifying needs only the id and secret. The two calls after it fail because no scope has been
  // granted yet.
  await run('verify', input);
  await expect(run('lookup', input)).rejects.toThrow('lark_contact_permission_denied');
  await expect(run('test', input)).rejects.toThrow('lark_message_permission_99991672');

  await submit(app, [
    ['scope', 'contact:user.id:readonly'],
    ['scope', 'im:message:send_as_bot'],
  ]);
  const { id } = (await run('lookup', input)) as { id: string };
  // The lookup by email gave Ana's id, which replaces the made-up `ou_1`, so the page can show her
  // name.
  await run('test', { ...input, target: { ...input.target, address: id } });
  expect(await page()).toMatch(/Reminders from Tavirn will arrive here\.\s*<small>To Ana Duarte/);
  expect(await page()).not.toContain('<b>Reminders');
  await expect(run('lookup', { ...input, email: 'nobody@example.com' })).rejects.toThrow('lark_user_not_found');
});
