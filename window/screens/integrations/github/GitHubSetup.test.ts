import { flushPromises } from '@vue/test-utils';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mounted } from '../../../../test/support/window/mounted.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import GitHubSetup from './GitHubSetup.vue';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
});

async function opened(scene: 'connected' | 'empty' = 'connected', capabilities = {}) {
  const window = await mounted(GitHubSetup, {
    prepare({ store, scripted }) {
      scripted.connections.show(scene);
      Object.assign(store.state.capabilities, capabilities);
    },
  });
  await window.store.refreshConnections({ force: true, invalidated: true });
  await flushPromises();
  const { scripted, button } = window;
  const sent = (part: string) =>
    scripted.calls.filter(([name, path]) => name === 'api' && String(path).includes(part)).map(([, , data]) => data);
  return {
    ...window,
    sent,
    press: async (name: string) => {
      button(name).click();
      await flushPromises();
    },
    comesBack: async () => {
      globalThis.window.dispatchEvent(new Event('focus'));
      await vi.advanceTimersByTimeAsync(100);
      await flushPromises();
    },
    passes: async (time: number) => {
      await vi.advanceTimersByTimeAsync(time);
      await flushPromises();
    },
  };
}

test('a changed scope is synchronized when the user comes back, also while a read runs', async () => {
  const { press, sent, passes, comesBack, scripted, store } = await opened();
  await press('Modify GitHub Authorization Scope');
  await passes(20_000);
  expect(sent('github/sync')).toEqual([]);
  const { snapshot } = store.state;
  let answer = () => {};
  scripted.answerPath('/state', () => new Promise((done) => (answer = () => done(snapshot))));
  await passes(10_000);
  await comesBack();
  expect(sent('github/sync')).toEqual([]);
  answer();
  await passes(0);
  expect(sent('github/sync')).toEqual([{ all: true }]);
});

test('a revocation on GitHub ends the connection here', async () => {
  const { press, sent, passes, scripted, store } = await opened();
  await press('Revoke access');
  await press('Open GitHub');
  expect(store.state.githubFlow).toMatchObject({ cancellation: true, wasAuthorized: true, userId: 7 });
  scripted.connections.show('trouble');
  scripted.answerPath('github/discover', () => fail('github_authorization_invalid'));
  await passes(10_000);
  expect(sent('github/disconnect')).toEqual([{ expected_user_id: 7 }]);
  expect(store.state.githubFlow.cancellation).toBe(false);
});

test('what one look failed to read, the next one takes back', async () => {
  const { press, passes, scripted, store } = await opened();
  await press('Revoke access');
  await press('Open GitHub');
  scripted.answerPath('github/discover', () => fail('platform_unavailable'));
  await passes(10_000);
  expect(store.state.errors.github).toBeTruthy();
  scripted.answerPath('github/discover', () => ({ items: [] }));
  await passes(10_000);
  expect(store.state.errors.github).toBeUndefined();
  expect(store.state.githubFlow.cancellation).toBe(true);
});

test('neither connections that cannot be read nor a look that nobody sees make GitHub need attention', async () => {
  const { press, passes, scripted, store, wrapper } = await opened();
  await press('Revoke access');
  await press('Open GitHub');
  scripted.answerPath('/state', () => fail('service_timeout'));
  await passes(10_000);
  expect(Object.keys(store.state.errors)).toEqual(['snapshot']);
  const probe = scripted.hold('github/discover', 'platform_unavailable');
  await passes(10_000);
  wrapper.unmount();
  probe.release();
  await passes(0);
  expect([probe.asked, Object.keys(store.state.errors)]).toEqual([true, ['snapshot']]);
});

test('a page that was opened counts, although the connections could not be read afterwards', async () => {
  const { press, asked, scripted, store, toasts, wrapper } = await opened('empty');
  scripted.answerPath('/state', () => fail('service_timeout'));
  await press('Connect GitHub');
  expect(asked('openURL')).toEqual([['https://github.example/authorize']]);
  expect(toasts.error).not.toHaveBeenCalled();
  expect(wrapper.text()).toContain('Please complete the authorization on GitHub.');

  // The service says first that it is done.
  scripted.answerPath('/state', () => ({ connections: { github: { authorization: { status: 'authorized' } } } }));
  await store.refreshConnections({ invalidated: true });
  await flushPromises();
  expect(wrapper.text()).not.toContain('Please complete the authorization on GitHub.');
});

test('without synchronization in one call, each installation that works has its own', async () => {
  const { press, sent, scripted } = await opened('connected', { connections: { github: { ready: true } } });
  const pages = [{ items: [{ id: 1 }, { id: 2, suspended: true }], next: 2 }, { items: [{ id: 3 }] }];
  scripted.answerPath('github/discover', () => pages.shift());
  await press('Synchronize data');
  expect(sent('github/sync')).toEqual([{ id: 1 }, { id: 3 }]);
});

test('the list follows its filters, and what is left of it', async () => {
  const { wrapper, press, scripted, store } = await opened();
  await press('Next Page');
  expect(wrapper.text()).toContain('Page 2 of 2 · 26 repositories');
  const { repositories } = store.state.snapshot!;
  scripted.connections.change({ repositories: Object.fromEntries(Object.entries(repositories!).slice(0, 15)) });
  await store.refreshConnections({ force: true, invalidated: true });
  await flushPromises();
  expect(wrapper.findAll('li')).toHaveLength(15);
  await wrapper.find('input').setValue('GARDEN');
  expect(wrapper.findAll('li strong').map((row) => row.text())).toEqual([
    'ann/garden',
    'ann/garden-7',
    'acme/garden-14',
  ]);
});
