/*
 * Plays both the desktop and the browser against a local service, for GitHub, the two code hosts
 * and Notion. `choose` walks through the browser pages that set up or widen a connection, and
 * `comment` then writes at an address and tells whether it arrives as a signal. Most checks are
 * such pairs: change a setting, then see if the next comment is heard. The steps of a test build
 * on one another, so their order matters.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { ConnectionsState } from '../../app/lib/contracts/sources/connections-state.js';
import { knownDevice } from '../../test/support/device.js';
import { startService, type LocalService } from '../server.js';

let service: LocalService;
let call: (path: string, data?: unknown) => Promise<any>;
const presentation = { locale: 'en', openApp: false };

beforeEach(async () => {
  service = await startService();
  onTestFinished(service.stop);
  const { send } = await knownDevice(service);
  call = (path, data) => send(`/api/v1/${path}`, data);
});

const state = (): Promise<ConnectionsState> => call('state');

/**
 * The origin goes along as a browser would send it; the default is the service's own, and a test
 * passes another to see it refused.
 */
const post = (url: string, fields: [string, string][], origin = service.address) =>
  fetch(url, { method: 'POST', body: new URLSearchParams(fields), headers: { origin } });

/** Goes through the pages of a step as a browser does, one form for each list of answers. */
async function choose(path: string, ...forms: [string, string][][]) {
  const { url } = await call(`connections/${path}`, { presentation });
  const page = await fetch(url, { headers: { accept: 'text/html' } });
  expect(await page.text()).toContain('Not now');
  // Answers pile up: each post repeats all earlier ones, so the service can tell from a single
  // request which page comes next.
  const answers: [string, string][] = [['decision', 'allow']];
  for (const form of forms) {
    answers.push(...form);
    expect((await post(url, answers)).status).toBe(200);
  }
}

const comment = async (url: string) => {
  const { id } = service.control.comment({ url, text: 'Shorter' });
  // GitHub's signals have a list of their own; those of the other platforms tested here share one.
  const kind = url.includes('github') ? 'github' : 'collaboration';
  const { items } = await call(`${kind}-signals`);
  return items.some((item: { id: string }) => item.id === id);
};

test('GitHub: a wider scope counts once synchronized, a paused repository is silent, and a revocation ends it', async () => {
  const garden = 'https://github.com/ann/garden/pull/7';
  // User 501 is ann, and installation 3 holds a single repository, whose id 7 is the one key
  // expected below.
  await choose(
    'github/connect',
    [['user', '501']],
    [
      ['asked', 'yes'],
      ['installation', '3'],
    ],
  );
  expect(Object.keys((await state()).repositories!)).toEqual(['7']);
  await choose('github/install', [
    ['asked', 'yes'],
    ['installation', '3'],
    ['installation', '4'],
    ['installation', '6'],
  ]);
  // Installation 6 waits for its administrator, which shows at once, although nothing has been
  // synchronized since the choice.
  expect(await state()).toMatchObject({ github_approval_pending: true, installations: { 3: { account: 'ann' } } });
  await call('connections/github/sync', { all: true });
  // One repository of ann's and 24 of acme's. The one in installation 6 stays out while approval
  // is pending.
  expect(Object.keys((await state()).repositories!)).toHaveLength(25);

  expect(await comment(garden)).toBe(true);
  await call('repositories/action', { repo: 'ann/garden', action: 'disable' });
  expect(await comment(garden)).toBe(false);
  await call('repositories/action', { repo: 'ann/garden', action: 'enable' });
  // Ben's repository belongs to none of ann's installations, so it is silent without having been
  // paused.
  expect([await comment(garden), await comment('https://github.com/ben/notes/pull/1')]).toEqual([true, false]);

  const apps = `${service.address}/platforms/github.com/settings/apps/authorizations`;
  // The form is refused when it comes from another site's origin; the same form from the service's
  // own page goes through.
  expect((await post(apps, [['revoke', 'yes']], 'https://page.example')).status).toBe(403);
  await post(apps, [['revoke', 'yes']]);
  await expect(call('connections/github/discover?page=1')).rejects.toThrow('github_authorization_invalid');
  expect((await state()).connections!.github!.authorization).toEqual({
    ...{ status: 'reauthorization_required', reason: 'revoked', login: 'ann', user_id: 501 },
  });
  // 502 is ben, not the connected user, so the connection stays and the next call can still end
  // it.
  await expect(call('connections/github/disconnect', { expected_user_id: 502 })).rejects.toThrow('changed');
  await call('connections/github/disconnect', { expected_user_id: 501 });
  // A disconnected platform stays on record as such, which is what keeps it silent; one that was
  // never connected would be heard.
  expect([(await state()).connections, await comment(garden)]).toEqual([{ github: { connected: false } }, false]);
});

test('new issues and releases arrive once they are wanted', async () => {
  const release = { repo: 'ann/garden', kind: 'release', title: 'Spring' } as const;
  // Published before updates are switched on, this release must not turn up: the list at the end
  // holds one release, the later one.
  service.control.publish(release);
  await call('github-signals/settings', { group: 'updates', enabled: true });
  await call('github-signals/settings', { group: 'collaboration', enabled: false });
  service.control.publish(release);
  service.control.publish({ ...release, kind: 'issue' });
  // Collaboration is off while updates are on, so the two groups are shown to work apart.
  expect(await comment('https://github.com/ann/garden/pull/7')).toBe(false);
  expect((await call('github-signals?updates=1')).items).toMatchObject([{ topic: 'release' }, { topic: 'issue' }]);
});

test.each(['gitee', 'gitlab'])('%s: repositories are found by pages, and subscribed one by one', async (host) => {
  await choose(`${host}/authorize`, [['person', '42']]);
  const pages = [];
  // `next` is null on the last page, which ends the loop after pages 1, 2 and 3.
  for (let next = '1'; next;) {
    const page = await call(`connections/${host}/discover?page=${next}`);
    pages.push(...page.items);
    next = page.next;
  }
  // Counting distinct ids shows that the pages neither overlap nor leave a gap.
  expect(new Set(pages.map(({ id }) => id)).size).toBe(30);
  const act = (action: string, more: object) => call(`connections/${host}/repository`, { action, ...more });
  const { url, id } = pages[0];
  expect(await act('bind', { url })).toEqual({ configured: true });
  // Position 4 refuses webhooks. The pattern has two words because each host words its refusal
  // differently.
  await expect(act('bind', { url: pages[4].url })).rejects.toThrow(/forbidden|denied/);
  // Position 6 doesn't confirm at first, so binding reports false and only the check that follows
  // reports true.
  expect(await act('bind', { url: pages[6].url })).toEqual({ configured: false });
  expect(await act('check', { url: pages[6].url })).toEqual({ configured: true });
  const change = `${url}/${host === 'gitee' ? 'pulls' : '-/merge_requests'}/3`;
  expect(await comment(change)).toBe(true);
  await act('toggle', { id, enabled: false });
  expect(await comment(change)).toBe(false);
  // '41' is the other person, so this is refused and the connection is still there for the last
  // call.
  await expect(call(`connections/${host}/disconnect`, { confirm: true, account_id: '41' })).rejects.toThrow('changed');
  await call(`connections/${host}/disconnect`, { confirm: true, account_id: '42' });
});

test('Notion: a workspace with some of its pages', async () => {
  const page = 'https://www.notion.so/Plan-0123456789abcdef0123456789abcdef';
  // The workspace is answered first and posted again with the second form, which names the page.
  await choose(
    'notion/authorize',
    [['workspace', 'w-garden']],
    [
      ['asked', 'page'],
      ['page', 'Planting plan'],
    ],
  );
  expect((await state()).connections!.notion).toMatchObject({ display_name: 'Garden Club', webhook_ready: true });
  expect(await comment(page)).toBe(true);
  await call('connections/notion/disconnect', { confirm: true, workspace_id: 'w-garden' });
  expect(await comment(page)).toBe(false);
});

test('a page of an artifact takes a comment', async () => {
  const address = `${service.address}/platforms/github.com/ann/garden/pull/7`;
  expect(await (await fetch(address)).text()).toContain('ann/garden/pull/7');
  // No connection was made before: GitHub sends feedback without set-up, and a comment posted on
  // the page arrives like one from `service.control`.
  await post(address, [['text', 'From the browser']]);
  expect((await call('github-signals')).items).toMatchObject([{ text: 'From the browser' }]);
});
