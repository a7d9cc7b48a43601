/*
 * Drives a locally started service through its HTTP API as a known device and checks which written
 * comments come back as signals. `call` plays the desktop's part, while `service.control` plays
 * the platforms': it writes comments and moves a scope to another state. A comment that nobody
 * will hear carries the reason in `unheard`, so a test can check the cause as well as the silence.
 * Each test gets a freshly started service, which is stopped when the test finishes.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { knownDevice } from '../../test/support/device.js';
import { startService, type LocalService } from '../server.js';

let service: LocalService;
let call: (path: string, data?: unknown) => Promise<any>;

beforeEach(async () => {
  service = await startService();
  onTestFinished(service.stop);
  const { send } = await knownDevice(service);
  call = (path, data) => send(`/api/v1/${path}`, data);
});

const presentation = { locale: 'en', openApp: false };
/**
 * The authorize call only returns an address; the connection comes about when that address is
 * fetched. No form is posted, so the first choices count.
 */
const connect = async (platform: string) => {
  const { url } = await call(`connections/desktop/${platform}/authorize`, { presentation });
  await fetch(url);
};
const scopeOf = async (platform: string) => (await call('state')).connections[platform].scopes[0];
const signals = async () =>
  (await call('collaboration-signals?workspace=1&batch2=1')).items.map((item: any) => item.id);

test('comments arrive for what was chosen, while they are wanted', async () => {
  const written = () =>
    service.control.comment({ url: 'https://linear.app/acme/issue/GRD-7', text: 'Why?' }) as {
      id: string;
      unheard?: string;
    };
  // Linear was never connected at this point, so `silenceAt` has no objection and the comment is
  // heard.
  const { id } = written();
  expect(await signals()).toEqual([id]);

  await connect('linear');
  // Connecting alone leaves `scopes` empty, and an empty list covers no address.
  expect(written().unheard).toContain('chosen');
  const { teams, next } = await call('connections/desktop/linear/teams', {});
  const more = await call('connections/desktop/linear/teams', { cursor: next });
  expect([teams.length, more.teams.length, more.next]).toEqual([2, 2, null]);
  const add = () => call('connections/desktop/linear/add', { team_id: teams[0].id });
  await add();
  const scope = await scopeOf('linear');
  expect(scope.state).toBe('creating');
  // A scope would turn live by itself after two seconds; setting it here spares the test the wait.
  service.control.scope({ id: scope.id, state: 'live' });
  // The second `add` finds the scope of the same team, which hasn't failed, and leaves the list at
  // one entry.
  await add();
  expect((await call('state')).connections.linear.scopes).toHaveLength(1);
  const heard = written().id;
  expect(await signals()).toEqual([id, heard]);

  await call('connections/desktop/linear/settings', { group: 'comments', enabled: false });
  expect(written().unheard).toContain('switched off');
  await call('connections/desktop/linear/disconnect', { confirm: true });
  expect(written().unheard).toContain('disconnected');
  // Disconnecting silences what is written afterwards but doesn't withdraw the two signals that
  // were heard before.
  expect(await signals()).toHaveLength(2);
});

test('a subscribed website brings its articles, unless it is paused', async () => {
  const url = 'https://example.com/feed';
  await call('connections/desktop/websub/add', { url });
  const { id } = await scopeOf('websub');
  // No `connect` came before: the first call to a websub operation creates the connection.
  service.control.scope({ id, state: 'live' });
  const article = service.control.comment({ url, text: 'Tulips are out' }) as { id: string };
  expect(await signals()).toEqual([article.id]);
  await call('connections/desktop/websub/pause', { id, paused: true });
  expect(service.control.comment({ url, text: 'Roses too' })).toHaveProperty('unheard');
  // The second removal finds nothing to drop and still succeeds.
  for (let times = 0; times < 2; times++) await call('connections/desktop/websub/remove', { id });
  expect((await call('state')).connections.websub.scopes).toEqual([]);
});

test('mail reaches the connected address', async () => {
  await connect('gmail');
  const { email } = (await call('state')).connections.gmail;
  const { id } = service.control.comment({ url: `mailto:${email}`, text: 'Seeds' }) as { id: string };
  expect((await call('gmail-signals')).items).toMatchObject([{ id, title: 'Seeds', sender: 'Ana' }]);
  expect(service.control.comment({ url: 'mailto:eve@example.com', text: 'Seeds' })).toHaveProperty('unheard');
});

test('files are chosen on a page of their own, which closes after ten minutes', async () => {
  await connect('google');
  const pick = async () =>
    (await call('connections/desktop/google/picker', { presentation })) as { id: string; url: string };
  const { id, url } = await pick();
  const headers = { accept: 'text/html' };
  expect(await (await fetch(url, { headers })).text()).toContain('Planting plan');
  // `decision` goes along even without files, which is how the page tells an empty answer from its
  // first opening.
  const allow = async (...files: string[]) => {
    const body = new URLSearchParams([['decision', 'allow'], ...files.map((file) => ['file', file])]);
    return (await fetch(url, { method: 'POST', headers: { origin: service.address }, body })).text();
  };
  expect(await allow()).toContain('Choose at least one file.');
  await allow('seed-budget', 'open-day');
  expect(await call('connections/desktop/google/operation', { id })).toMatchObject({ status: 'selected' });
  const names = (await call('connections/desktop/google/files', {})).files.map((file: any) => file.name);
  expect(names).toEqual(['Seed budget', 'Open day']);

  const late = await pick();
  // 600_001 ms is one millisecond past the ten minutes. The mocked clock stands still at that
  // moment until it is restored.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_001);
  onTestFinished(() => now.mockRestore());
  expect(await call('connections/desktop/google/operation', { id: late.id })).toEqual({ status: 'expired' });
});
