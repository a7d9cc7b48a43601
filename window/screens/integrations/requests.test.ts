/*
 * Puts the requests of the integration pages through shared request tests, then checks how waits
 * for the browser end and what the page says after failed reads. A case built by `asks` joins a
 * request with an opener from `panel` and the steps that lead to the request. `commands` and
 * `reads` go to `testRequests` together, but `testFollowUps` gets the commands alone. Timers are
 * faked in all tests, so a scheduled look at the service happens when a step advances the time.
 */
import { flushPromises } from '@vue/test-utils';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { buttonNamed, mounted, type Mounted } from '../../../test/support/window/mounted.js';
import { testFollowUps, testRequests, type RequestCase, type Step } from '../../../test/support/window/requests.js';
import type { ConnectionScene } from '../../../test/support/window/scripted/connection-data.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import ConnectionsView from './ConnectionsView.vue';

beforeEach(() => {
  // Just the timer functions are replaced, so `Date` stays real. The restore is registered for the
  // running test and happens even if that test fails.
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
});

type Parts = Pick<Mounted, 'store' | 'scripted'>;

/**
 * Returns an opener instead of a window, so the tables below can name pages without mounting
 * anything until a test runs. The caller's `prepare` comes last and can override the scene and the
 * platform; an empty platform shows the catalogue.
 */
const panel =
  (platform: string, scene: ConnectionScene, prepare: (window: Parts) => void = () => {}) =>
  async () => {
    const window = await mounted(ConnectionsView, {
      prepare(parts) {
        parts.scripted.connections.show(scene);
        parts.store.state.connection = platform;
        prepare(parts);
      },
    });
    // Some cases script this very read to fail. The rejection is swallowed so that the test can go
    // on and look at what the window shows.
    await window.store.refreshConnections({ force: true }).catch(() => null);
    await flushPromises();
    return window;
  };

const passes = (time: number) => () => vi.advanceTimersByTimeAsync(time);
/**
 * Coming back from the browser reaches the window as a focus event; the 100 ms let short timers
 * started by it run out.
 */
const comesBack: Step = async () => {
  window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(100);
};
const type =
  (field: string, text: string): Step =>
  ({ wrapper }) =>
    wrapper.find(field).setValue(text);
const submit: Step = ({ wrapper }) => wrapper.find('form').trigger('submit');
/**
 * Searches inside dialogs, because the page behind may have a button of the same name: Notion's
 * "Revoke access" is both the opener and the confirmation.
 */
const inDialog = (name: string) => () =>
  [...document.querySelectorAll<HTMLElement>('[role=dialog] button')]
    .find(({ textContent }) => textContent.trim() === name)!
    .click();
/**
 * Changes what the service tells as well as what the probe of GitHub hears, since `nextStep` asks
 * for a disconnect when the probe says the authorization is gone and the account is no longer
 * authorized. The refresh comes last, so that it reads the new scene.
 */
const revokedOnGithub: Step = async ({ scripted, store }) => {
  scripted.connections.show('trouble');
  scripted.answerPath('github/discover', () => fail('github_authorization_invalid'));
  await store.refreshConnections({ force: true, invalidated: true });
};
const failsAtFirst = (request: string) => (window: Parts) => window.scripted.hold(request, 'not_found').release();
/** The page around the panel asks too. */
function failsTwice(answer: object) {
  // The count belongs to one scripted answer and is raised before it is compared: calls 1 and 2
  // fail, call 3 and later ones get `answer`.
  let asked = 0;
  return () => (++asked > 2 ? answer : fail('not_found'));
}
/**
 * With shared installations, the same "Synchronize data" button is expected to ask
 * `github/discover` instead of `github/sync`. `void` drops the assigned value, as `prepare`
 * returns nothing.
 */
const eachByItself = ({ store }: Parts) =>
  void (store.state.capabilities.connections = { github: { ready: true, sharedInstallations: true } });

const github = panel('github', 'connected');
const newGithub = panel('github', 'empty');
const gitee = panel('gitee', 'connected');
const newGitee = panel('gitee', 'empty');
const gitlab = panel('gitlab', 'connected');
const notion = panel('notion', 'connected');
const newNotion = panel('notion', 'empty');
const browser = panel('browser', 'connected');

/**
 * `request` is either part of a path or a quoted word from the body such as "toggle", which tells
 * apart the actions sent to one path. A step given as a plain string is the name of a button.
 */
const asks = (request: string, open: RequestCase['open'], ...steps: Step[]): RequestCase => ({ request, open, steps });

/**
 * One button can stand in two cases: "Connect GitHub" first asks for the authorization and then
 * opens its page, and either request may fail by itself. `again` gives the steps for repeating a
 * command where the way back differs.
 */
const commands = {
  'GitHub, authorization': asks('github/connect', newGithub, 'Connect GitHub'),
  'GitHub, its page': asks('openURL', newGithub, 'Connect GitHub'),
  'GitHub, scope': asks('github/install', github, 'Modify GitHub Authorization Scope'),
  'GitHub, synchronization': asks('github/sync', github, 'Synchronize data'),
  'GitHub, each installation': asks('github/discover', panel('github', 'connected', eachByItself), 'Synchronize data'),
  'GitHub, revocation': {
    ...asks('openURL', github, 'Revoke access', 'Open GitHub'),
    again: ['Revoke access', 'Open GitHub'],
  },
  'GitHub, tracking': asks('repositories/action', github, 'Track ann/garden'),
  'GitHub, kind of event': asks('"group"', github, 'Receiving scope', 'Update alerts'),
  'Gitee, authorization': asks('gitee/authorize', newGitee, 'Connect Gitee'),
  'Gitee, its page': asks('openURL', newGitee, 'Connect Gitee'),
  'Gitee, end': asks('gitee/disconnect', gitee, 'Unlink', 'Disconnect'),
  'Gitee, another repository': asks('"bind"', gitee, 'Add a repository', 'acme/website', 'Confirm Add'),
  'Gitee, check': asks('"check"', gitee, 'Check Subscription'),
  'Gitee, pause': asks('"toggle"', gitee, 'Receive events from acme/garden'),
  'GitLab, instance': asks(
    '"save"',
    panel('gitlab', 'empty'),
    'Self-hosted GitLab',
    type('#gitlab-instance', 'https://git.acme.test'),
    type('#gitlab-token', 'glpat-ann'),
    submit,
  ),
  'GitLab, pause': asks('"toggle"', gitlab, 'Self-hosted GitLab', 'Receive events from https://git.relay.internal'),
  'GitLab, removal': asks('"remove"', gitlab, 'Self-hosted GitLab', 'Unlink', 'Disconnect'),
  'Notion, authorization': asks('notion/authorize', newNotion, 'Connect Notion'),
  'Notion, its page': asks('openURL', newNotion, 'Connect Notion'),
  'Notion, end': asks('notion/disconnect', notion, 'Revoke access', inDialog('Revoke access')),
  'Website reviews, switch': asks('"configure"', browser, 'Allow Collab creation'),
  'Website reviews, guide': { ...asks('openURL', browser, 'Open guide'), messageStays: true },
};

/**
 * These requests fetch something or follow from time passing. For GitHub's end the revocation is
 * staged before the 10 seconds pass, so the look that falls into them already finds it.
 */
const reads = {
  'GitHub, probe': asks('github/discover', github, 'Revoke access', 'Open GitHub', passes(10_000)),
  'GitHub, end': asks('github/disconnect', github, 'Revoke access', 'Open GitHub', revokedOnGithub, passes(10_000)),
  'GitHub, kinds of events': asks(
    'github-signals/settings',
    panel('github', 'connected', failsAtFirst('github-signals/settings')),
    'Receiving scope',
    'Retry',
  ),
  'Gitee, state': asks('api/v1/state', gitee, 'Synchronize data'),
  'Gitee, repositories': asks('gitee/discover', gitee, 'Add a repository'),
  'Gitee, more repositories': asks('discover?page=2', gitee, 'Add a repository', 'acme/website', 'Next Page'),
  'Notion, state': asks('api/v1/state', notion, 'Sync access'),
  'Website reviews, state': {
    ...asks(
      '"settings"',
      panel('browser', 'connected', ({ scripted }) => scripted.answer('browserReviews', failsTwice({ enabled: true }))),
      comesBack,
    ),
    messageStays: true,
  },
};

testRequests({ ...commands, ...reads });
testFollowUps(commands);

test.for([
  ['Connect GitHub', newGithub],
  ['Connect Gitee', newGitee],
  ['Connect Notion', newNotion],
] as const)('"%s" waits no longer once the user has given it up', async ([name, open]) => {
  const { wrapper } = await open();
  const waits = () => wrapper.find('.browser-step').exists();
  buttonNamed(name).click();
  await flushPromises();
  expect(waits()).toBe(true);
  buttonNamed('Cancel').click();
  // Ten seconds are what the probe case above waits for a look, so one still scheduled would have
  // its chance to bring the wait back.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(waits()).toBe(false);
});

// The second name differs where the button is relabelled during the wait: "Connect Gitee" has
// become "Reconnect Gitee" by the time it is pressed again.
test.for([
  ['Connect GitHub', 'Connect GitHub', newGithub],
  ['Modify GitHub Authorization Scope', 'Modify GitHub Authorization Scope', github],
  ['Connect Gitee', 'Reconnect Gitee', newGitee],
  ['Connect Notion', 'Reauthorize Notion', newNotion],
] as const)('"%s" waits no longer when "%s" fails', async ([name, again, open]) => {
  const { wrapper, scripted } = await open();
  buttonNamed(name).click();
  await flushPromises();
  expect(wrapper.find('.browser-step').exists()).toBe(true);
  // Scripted after the first attempt got through, so it is the second opening of the page that
  // fails and has to end the wait left by the first.
  scripted.hold('openURL', 'not_found').release();
  buttonNamed(again).click();
  await flushPromises();
  expect(wrapper.find('.browser-step').exists()).toBe(false);
});

test('the failure of a command is forgotten once the connections were read again', async () => {
  const { wrapper, scripted, store } = await notion();
  scripted.hold('notion/disconnect', 'not_found').release();
  buttonNamed('Revoke access').click();
  await flushPromises();
  inDialog('Revoke access')();
  await flushPromises();
  // The dialog is closed before looking for the alert, which therefore has to stand on the page
  // and outlast the dialog.
  buttonNamed('Keep connected').click();
  await flushPromises();
  expect(wrapper.find('[role=alert]').exists()).toBe(true);
  await store.refreshConnections({ force: true });
  expect(wrapper.find('[role=alert]').exists()).toBe(false);
});

test('what is connected stays in the catalogue when nobody could read what the service offers', async () => {
  const { wrapper } = await panel('', 'connected', ({ store, scripted }) => {
    // Empty capabilities together with an error mean that the offer couldn't be read. Linear still
    // has a connection in the state answer and must show it; ClickUp has none, so its card has to
    // admit that nothing could be read.
    store.state.capabilities = {};
    store.state.errors.capabilities = '服务响应超时。';
    const linear = { connected: true, display_name: 'Garden club', scopes: [] };
    scripted.answerPath('api/v1/state', () => ({ connections: { linear } }));
  })();
  const card = (id: string) => wrapper.get(`[data-integration=${id}]`).text();
  expect(card('linear')).toMatch(/Authorized.*Garden club/);
  expect(card('clickup')).toContain('Couldn’t read');
});

test('what nobody could read yet is not "not connected", and can be read again', async () => {
  const { wrapper } = await panel('notion', 'empty', ({ store, scripted }) => {
    // Null means "not read yet", unlike an empty snapshot. The first two reads of the state fail,
    // so "Retry" gets the empty object, and that one does mean "not connected".
    store.state.snapshot = null;
    scripted.answerPath('api/v1/state', failsTwice({}));
  })();
  expect(wrapper.text()).not.toContain('Connect to Notion');
  buttonNamed('Retry').click();
  await flushPromises();
  expect(wrapper.text()).toContain('Connect to Notion');
});
