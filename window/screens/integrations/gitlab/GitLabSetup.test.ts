/*
 * Mounts two setup panels against a scripted main process and checks what stays on screen as
 * refusals, tab changes and late answers arrive. `opened` shows a connection scene, forces a
 * refresh and then goes to the self-hosted tab; two of the tests mount directly, since they need a
 * prepared snapshot or the other panel. Scripted answers are swapped between the steps of a test,
 * so each must be in place before the act that asks for it.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../../test/support/window/mounted.js';
import { fail } from '../../../../test/support/window/scripted/main-process.js';
import BrowserExtensionSetup from '../BrowserExtensionSetup.vue';
import GitLabSetup from './GitLabSetup.vue';

const press = async (name: string) => {
  const button = buttonNamed(name);
  // The kit's tabs follow the mouse button itself.
  button.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, button: 0 }));
  // A native `click()` fires no mousedown, hence both events: the tabs take the first, ordinary
  // buttons the second.
  button.click();
  await flushPromises();
};

async function opened(scene: 'connected' | 'empty' | 'trouble') {
  const window = await mounted(GitLabSetup, {
    prepare: ({ scripted }) => scripted.connections.show(scene),
  });
  await window.store.refreshConnections({ force: true, invalidated: true });
  await press('Self-hosted GitLab');
  return window;
}

test('the first instance: what was typed stays when it is refused, and the form goes when it is saved', async () => {
  const { wrapper, scripted, store } = await opened('empty');
  const local = '/gitlab/local';
  scripted.answerPath(local, () => fail('gitlab_authorization_required'));
  await wrapper.find('#gitlab-instance').setValue(' https://git.acme.test ');
  await wrapper.find('#gitlab-token').setValue('glpat-ann');
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect((wrapper.find('#gitlab-token').element as HTMLInputElement).value).toBe('glpat-ann');
  const row = { instance: 'https://git.acme.test', enabled: true };
  scripted.answerPath(local, () => ({ instances: [row], tracked: [] }));
  // The saved row goes into the state answer too, because the store's snapshot is expected to hold
  // it at the end.
  scripted.answerPath('/api/v1/state', () => ({ gitlab_local: { instances: [row], tracked: [] } }));
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  // The third item of a call is its body, and the last call to this path belongs to the second
  // submit. The address was typed with a blank on either side and goes out trimmed; the untouched
  // CA field goes out as an empty string.
  expect(scripted.calls.filter(([, path]) => String(path).endsWith(local)).at(-1)![2]).toEqual({
    action: 'save',
    instance: 'https://git.acme.test',
    token: 'glpat-ann',
    ca: '',
  });
  expect([wrapper.find('form').exists(), store.state.snapshot?.gitlab_local?.instances]).toEqual([false, [row]]);
});

test('whoever comes for a deleted project finds it, and what became of it', async () => {
  const project = { instance: 'https://git.acme.test', error: 'gitlab_object_unavailable' };
  const { wrapper } = await mounted(GitLabSetup, {
    prepare({ store }) {
      // The instance itself is enabled and has no error, so the alert has to come from the tracked
      // project.
      const instances = [{ instance: project.instance, enabled: true }];
      store.state.snapshot = { ...store.state.snapshot, gitlab_local: { instances, tracked: [project] } };
    },
  });
  expect(wrapper.get('[role=alert]').text()).toContain('no longer accessible');
});

test('the other tab closes an open form', async () => {
  const { wrapper } = await opened('connected');
  await press('Edit');
  expect(buttonNamed('Add an instance').disabled).toBe(true);
  await press('GitLab.com');
  await press('Self-hosted GitLab');
  expect(wrapper.find('form').exists()).toBe(false);
});

test('an answer from before the switch was used changes nothing any more', async () => {
  // Holds the resolver of the latest pending read. `configure` is answered at once with "off", and
  // the older read then resolves with "on", which must not win.
  let answer = (_: object) => {};
  const { wrapper, scripted } = await mounted(BrowserExtensionSetup);
  scripted.answer('browserReviews', ({ action }) =>
    action === 'configure' ? { enabled: false } : new Promise((done) => (answer = done)),
  );
  scripted.publish('collaboration.changed');
  await press('Allow Collab creation');
  answer({ enabled: true });
  await flushPromises();
  expect(wrapper.text()).toContain('Disabled');
});
