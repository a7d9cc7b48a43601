/*
 * Follows one comment from the service into the event history and out again. It is made during a
 * first run and has to show up in a second on the same folder; there the history is cleared, first
 * with an obstacle in the way and then without.
 */
import { mkdirSync, readdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { historyViewFile } from '../../app/lib/host/events/history-view.js';
import { localService } from '../support/account.js';
import { startApplication } from '../support/application.js';

test('what people write reaches the event history, where the user can clear it for good', async () => {
  const service = await localService();
  const first = await startApplication({ service });
  await first.signIn();
  const called = (call: string) => service.control.seen().filter((seen) => seen.call === call).length;
  // Either call will do as a sign that the application has begun to ask for signals.
  await expect.poll(() => called('GET /api/v1/share-signals') + called('GET /api/v1/gmail-signals')).toBeGreaterThan(0);
  const { id } = service.control.comment({ url: 'https://github.com/acme/app/pull/7', text: 'Shorter, please' });
  await first.quit();

  const second = await startApplication({ service, dataFolder: first.dataFolder, vault: first.vault });
  const events = async () => (await second.tavirn.api('/api/v1/events?include_saved=1')).items as unknown[];
  await expect.poll(events).toMatchObject([{ id: `signal:${id}`, text: 'Shorter, please' }]);
  // The window can't reach this path, although the application itself reports to the service below
  // it.
  await expect(second.tavirn.api('/api/v1/github-signals?updates=1')).rejects.toThrow('invalid_api_path');
  await expect.poll(() => called('POST /api/v1/github-signals/received')).toBe(1);

  const { authorizationRevision } = await second.status();
  const clear = () => second.tavirn.clearEventHistory({ confirm: true, authorization_revision: authorizationRevision });
  const [account] = readdirSync(join(first.dataFolder, 'spaces'));
  const view = historyViewFile(join(first.dataFolder, 'spaces', account!, 'bridge.json.state'));
  // A folder where the view's file belongs makes the clearing fail partway.
  mkdirSync(view);
  await expect(clear()).rejects.toThrow('invalid_history_view');
  // Whatever cuts a clearing off, it leaves nothing to show of events that are half gone.
  expect(await events()).toEqual([]);
  rmdirSync(view);
  await clear();
  expect(await events()).toEqual([]);
});
