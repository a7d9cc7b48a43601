/*
 * Lists the requests that the connections view must send, each with the provider to mount for and
 * the steps that lead to it, and hands the table to the shared `testRequests`. A step is either
 * the name of a button to press or a function that receives the mounted window. Steps run in order
 * and build on one another: a team can only be chosen after connecting. The last test walks
 * through steps itself to show that a list whose first read failed comes back with Retry.
 */
import { flushPromises } from '@vue/test-utils';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CloudProvider } from '../../../../app/lib/contracts/sources/desktop-connections.js';
import { buttonNamed, mounted } from '../../../../test/support/window/mounted.js';
import { testRequests, type RequestCase, type Step } from '../../../../test/support/window/requests.js';
import ConnectionsView from '../ConnectionsView.vue';

beforeEach(() => {
  // Only the listed functions are faked: promises still settle by themselves, while timeouts wait
  // until a step advances the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
});

/**
 * Gives back a function, so a case in the table mounts nothing until it is opened.
 */
const panel = (platform: CloudProvider) => () =>
  mounted(ConnectionsView, { prepare: ({ store }) => void (store.state.connection = platform) });

/** What was being set up is ready by now. */
const later: Step = async ({ store }) => {
  await vi.advanceTimersByTimeAsync(2000);
  await store.refreshConnections({ force: true, invalidated: true });
};
const submit: Step = ({ wrapper }) => wrapper.get('form').trigger('submit');
/**
 * Searched in the whole document, not in the wrapper; the step throws if no dialog is open.
 */
const confirm: Step = () => document.querySelector<HTMLElement>('[role=dialog] .danger')!.click();
/**
 * `field` counts the select fields in the order they are found: for ClickUp 0 is the workspace and
 * 1 the task.
 */
const choose =
  (field: number, value: string): Step =>
  ({ wrapper }) =>
    void wrapper.findAllComponents({ name: 'SelectField' })[field]!.vm.$emit('update:modelValue', value);
const comesBack: Step = async () => {
  window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(100);
};
const forget: Step = ({ toasts }) => toasts.success.mockClear();
/**
 * Connect only opens the authorization; Check status then asks how it ended.
 */
const connected: Step[] = ['Connect', 'Check status'];
const website: Step[] = [({ wrapper }) => wrapper.get('input').setValue('https://example.com/feed'), submit];
const team = 'Garden · GRD';

/**
 * `request` may be a path or a piece of the body: `"cancel":true` tells giving up from a mere
 * check, which uses the same path.
 */
const asks = (request: string, platform: CloudProvider, ...steps: Step[]): RequestCase => ({
  request,
  open: panel(platform),
  steps,
});

testRequests({
  authorization: asks('linear/authorize', 'linear', 'Connect'),
  'its page': asks('openURL', 'linear', 'Connect'),
  'another authorization': asks('"cancel":true', 'linear', 'Connect', 'Reauthorize'),
  'how it went': asks('linear/operation', 'linear', 'Connect', 'Check status'),
  'no authorization': asks('"cancel":true', 'linear', 'Connect', 'Cancel'),
  'the end of a connection': {
    ...asks('linear/disconnect', 'linear', ...connected, 'Disconnect', confirm),
    again: ['Disconnect', confirm],
  },
  'a kind of event': asks('linear/settings', 'linear', ...connected, 'Comment feedback'),
  'a team': asks('linear/add', 'linear', ...connected, team),
  'no team': asks('linear/remove', 'linear', ...connected, team, later, team),
  'a file': asks('google/picker', 'google', 'Select file'),
  'no file': asks('google/remove', 'google', 'Select file', comesBack, forget, 'Remove Planting plan'),
  workspaces: { ...asks('clickup/selections', 'clickup', ...connected), again: ['Retry'] },
  tasks: { ...asks('"workspace_id"', 'clickup', ...connected, choose(0, '9001')), again: ['Retry'] },
  'a task': asks('clickup/add', 'clickup', ...connected, choose(0, '9001'), choose(1, '86a1'), 'Add'),
  'a workspace': { ...asks('bitbucket/add', 'bitbucket', ...connected, choose(0, 'greenhouse')), again: ['Retry'] },
  'a website': asks('websub/add', 'websub', ...website),
  'its state': asks('websub/status', 'websub', ...website, 'Check status'),
  'its pause': asks('websub/pause', 'websub', ...website, later, 'Pause'),
  'its removal': asks('websub/remove', 'websub', ...website, 'Remove'),
});

test.each([
  ['linear', 'linear/teams', team, connected],
  ['google', 'google/files', 'Planting plan', ['Select file', comesBack]],
] as const)('%s: a list that nobody could read at first can be read again', async (platform, request, row, steps) => {
  const window = await panel(platform)();
  // Set before the steps, because they are what triggers the first read of the list.
  window.scripted.hold(request, 'service_timeout').release();
  for (const step of steps) {
    if (typeof step === 'string') buttonNamed(step).click();
    else await step(window);
    // A later button may exist only once the answer to an earlier one has been rendered.
    await flushPromises();
  }
  // Without this the test would also pass if the first read had succeeded.
  expect(window.wrapper.text()).not.toContain(row);
  buttonNamed('Retry').click();
  await flushPromises();
  expect(document.body.innerHTML).toContain(row);
});
