/*
 * Drives the setup of a code host through its buttons, with a scripted main process that answers
 * the requests. The tests cover adding several repositories when some fail, closing the chooser, a
 * change of the linked account and a platform without connections. `opened` mounts the view with a
 * connected Gitee account and returns helpers, so each test only overrides the answers it cares
 * about, before the press that asks for them.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../../test/support/window/mounted.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import CodeHostSetup from './CodeHostSetup.vue';

async function opened() {
  const window = await mounted(CodeHostSetup, {
    props: { provider: 'gitee' },
    prepare: ({ scripted }) => scripted.connections.show('connected'),
  });
  await window.store.refreshConnections({ force: true, invalidated: true });
  await flushPromises();
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  // Repositories and Next Page are pressed alike, so one list of names can lead over several
  // pages.
  const choose = async (...names: string[]) => {
    await press('Add a repository');
    for (const name of names) await press(name);
  };
  // The last part of each address sent to a `/repository` path, in the order of the calls, whether
  // or not the call succeeded.
  const bound = () =>
    window.scripted.calls.flatMap(([name, path, data]) =>
      name === 'api' && String(path).endsWith('/repository') ? [(data as { url: string }).url.split('/').at(-1)] : [],
    );
  return { ...window, press, choose, bound };
}

test('several repositories over two pages: what fails alike is told once, and stays chosen', async () => {
  const { press, choose, scripted, toasts, bound } = await opened();
  await choose('acme/orchard-map', 'acme/website', 'Next Page', 'acme/greenhouse-sensors-10');
  // Kept before it is replaced, so that the new answer can pass on the repository that is to
  // succeed.
  const subscribe = scripted.connections.answer;
  scripted.answerPath('/repository', () => {
    // The call being answered is the last one recorded.
    const data: any = scripted.calls.at(-1)![2];
    if (/orchard|website/.test(data.url)) fail('gitee_webhook_create_forbidden');
    return subscribe('/api/v1/connections/gitee/repository', new URLSearchParams(), data);
  });
  await press('Confirm Add');
  // The third is still sent although the first two were refused.
  expect(bound()).toEqual(['orchard-map', 'website', 'greenhouse-sensors-10']);
  // Two failures with the same cause make one message, which counts them and names the first.
  expect(toasts.error.mock.calls.map(([title]) => title)).toEqual([
    "Couldn't confirm adding 2 repositories, including acme/orchard-map",
  ]);
  // Only the two that failed remain chosen, ready for another try.
  expect(document.body.textContent).toContain('2 selected');
});

test('the chooser closes once everything was added, although nobody could read that', async () => {
  const { press, choose, scripted } = await opened();
  await choose('acme/website');
  // Fails only the reading of the state, not the adding, so the dialog has to close on the success
  // of the latter.
  scripted.answerPath('/state', () => fail('service_timeout'));
  await press('Confirm Add');
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

test('nobody reads on for a chooser that was closed', async () => {
  const { press, scripted } = await opened();
  await press('Add a repository');
  let reads = 0;
  let answer = () => {};
  scripted.answerPath('/discover', () => {
    // Each page is empty and names a next one, so a chooser that was still open would have reason
    // to read on.
    const next = 10 + (reads += 1);
    // The answer is held back until the test calls `answer`, which lets Cancel come while the read
    // is under way.
    return new Promise((done) => (answer = () => done({ items: [], next })));
  });
  await press('Next Page');
  await press('Cancel');
  answer();
  await flushPromises();
  // One read was started by Next Page; the late answer must not start a second.
  expect(reads).toBe(1);
});

test('another linked account forgets what was chosen for the first', async () => {
  const { choose, scripted, store } = await opened();
  await choose('acme/website');
  const { connections } = store.state.snapshot!;
  // Everything but the account id stays the same, so that alone must close the dialog.
  scripted.connections.change({ connections: { ...connections, gitee: { ...connections!.gitee, account_id: '42' } } });
  await store.refreshConnections({ force: true, invalidated: true });
  await flushPromises();
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

test('a service without the platform says so, and is asked for nothing', async () => {
  const { press, store, toasts, asked } = await opened();
  store.state.capabilities.connections = {};
  await press('Reconnect Gitee');
  expect(toasts.error).toHaveBeenCalledWith('Gitee authorization is not available yet.');
  // The message is not enough: no page may have been opened in the browser either.
  expect(asked('openURL')).toEqual([]);
});
