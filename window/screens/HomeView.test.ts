import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { fail } from '../../test/support/window/scripted/main-process.js';
import { mounted } from '../../test/support/window/mounted.js';
import HomeView from './HomeView.vue';

test('a new account is led through its first steps', async () => {
  const { wrapper, store, button } = await mounted(HomeView, { state: 'quickstart' });
  expect(wrapper.find('h1').text()).toBe('Quick Start');
  expect(wrapper.findAll('li.done')).toHaveLength(1);
  expect(wrapper.text()).not.toContain('Latest Events');
  button('Connect an agent').click();
  expect(store.state.page).toBe('agents');
});

test('an event opens in the history, feedback on a website in its collaboration', async () => {
  const { wrapper, store } = await mounted(HomeView);
  const rows = wrapper.findAll('.row');
  expect(rows.map((row) => row.find('strong').text())).toEqual([
    'New PR inline comment',
    'New discussion reply',
    'Text feedback',
    'New comment',
    'PR review',
  ]);
  await rows[2]!.trigger('click');
  expect(store.state).toMatchObject({ page: 'collaborations', collaborationSelection: { id: 'r1', feedback: 'f1' } });
  await rows[0]!.trigger('click');
  expect(store.state).toMatchObject({ page: 'records', selectedEvent: { id: 'e1' } });
});

test('what is not there yet is an empty state', async () => {
  const { wrapper, store, scripted } = await mounted(HomeView, { state: 'quickstart' });
  const connections = { google: { connected: true } };
  scripted.answer('api', (endpoint: string) =>
    endpoint === '/api/v1/state' ? { connections } : fail('unknown_request'),
  );
  scripted.answer('browserReviews', () => fail('unknown_request'));
  scripted.update({ setupPrepared: true });
  await store.loadInitialState();
  await flushPromises();
  expect(wrapper.find('.empty-state').text()).toContain('No new events yet');
});

test('events that cannot be read are no empty list', async () => {
  const { wrapper, store, scripted, button } = await mounted(HomeView);
  store.state.recent = [];
  store.state.recentKnown = false;
  scripted.answer('api', () => fail('event_read_timeout'));
  await store.refreshLocalRecent(true);
  await flushPromises();
  expect(wrapper.text()).toContain('Reading local events timed out.');
  expect(wrapper.find('.empty-state').exists()).toBe(false);
  scripted.answer('api', () => ({ items: [{ id: 'e1', created_at: 1 }], total: 1, next: null }));
  button('Retry').click();
  await flushPromises();
  expect([wrapper.find('.row').exists(), wrapper.text().includes('timed out')]).toEqual([true, false]);
});

test('connections that cannot be read can be asked for again', async () => {
  const { wrapper, store, scripted, button } = await mounted(HomeView, { state: 'quickstart' });
  scripted.answer('api', () => fail('service_timeout'));
  store.state.snapshot = null;
  await store.loadInitialState();
  await flushPromises();
  expect(wrapper.find('.loading').attributes('role')).toBe('alert');
  scripted.answer('api', () => ({}));
  button('Retry').click();
  await flushPromises();
  expect(wrapper.find('h1').text()).toBe('Quick Start');
});

test('trouble in several documents is one warning, and OpenClaw only counts while no other agent is ready', async () => {
  const { wrapper, store } = await mounted(HomeView);
  const titles = () => wrapper.findAll('.notice strong').map((title) => title.text());
  store.state.snapshot = { ...store.state.snapshot, documents: { a: { last_error: 'x' }, b: { last_error: 'y' } } };
  store.state.status.integration = { installed: true, error: 'openclaw_cli_unavailable' };
  await flushPromises();
  expect(titles()).toEqual(['Some Feishu documents are temporarily unavailable.']);
  store.state.status.runtimes = [];
  await flushPromises();
  expect(titles()[0]).toBe('OpenClaw needs attention');
});
