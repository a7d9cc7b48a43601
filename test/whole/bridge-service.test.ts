/*
 * Has the local service record a comment and waits until the receiver has acknowledged it in its
 * history and sent the service a receipt. The comment is made only after the push connection
 * stands, so the time printed is that of the push and the run, not of the start.
 */
import { expect, test } from 'vitest';
import { localService } from '../support/account.js';
import { servedAccount } from '../support/delivering-account.js';

test('a comment at the service is in the conversation seconds later, and the service hears of it', async () => {
  const service = await localService();
  const account = await servedAccount(service);
  const { url } = await account.bindAt(7);
  const { lines, problems } = account.launch();
  await expect.poll(() => lines).toContainEqual({ module: 'signal-push', status: 'connected' });
  const started = Date.now();
  const { id } = service.control.comment({ url, text: 'Shorter, please' });
  await expect.poll(account.history, { timeout: 20_000 }).toMatchObject({ [id]: { action: 'ack' } });
  console.log(Date.now() - started, account.runs()[0]!.message, lines.filter(({module})=>module!=='history'), problems);
  // One receipt is expected: none would leave the service uninformed, and two would report the
  // comment twice.
  await expect.poll(() => service.control.seen().filter(({ call }) => call.endsWith('/receipts'))).toHaveLength(1);
});
