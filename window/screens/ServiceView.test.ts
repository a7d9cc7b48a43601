import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { fail } from '../../test/support/window/scripted/main-process.js';
import { mounted } from '../../test/support/window/mounted.js';
import ServiceView from './ServiceView.vue';

test('a double press opens one authorization, and only "Reauthorize" begins another', async () => {
  const { wrapper, asked, button } = await mounted(ServiceView, { state: 'signin' });
  await Promise.all([wrapper.find('form').trigger('submit'), wrapper.find('form').trigger('submit')]);
  await flushPromises();
  expect(asked('official')).toEqual([[{}]]);
  expect(button('Awaiting approval…').disabled).toBe(true);
  button('Reauthorize').click();
  await flushPromises();
  expect(asked('official')).toEqual([[{}], [{ action: 'restart' }]]);
});

test('nobody is asked about a closed page before it has opened', async () => {
  const { wrapper, scripted, store } = await mounted(ServiceView, { state: 'signin-failed' });
  const hints = () => wrapper.findAll('.hint').map((hint) => hint.text());
  expect(hints()).toEqual(['Authorization is incomplete; please log in again.']);
  const opening = scripted.hold('official');
  await wrapper.find('form').trigger('submit');
  await store.pollStatus();
  expect(hints()).toEqual([]);
  scripted.update({ authorizationError: '' });
  opening.release();
  await flushPromises();
  expect(hints()).toEqual([expect.stringContaining('Did you close the webpage')]);
});

test('an own service is asked for by a bare address; the key goes only after it was accepted', async () => {
  const { wrapper, scripted, asked, button } = await mounted(ServiceView, { state: 'internal' });
  const selfHosted = wrapper.findAll('button').find((one) => one.text().startsWith('Self-hosted'))!;
  await selfHosted.trigger('click');
  const secret = ` ${'k'.repeat(32)} `;
  await wrapper.find('[type=url]').setValue('https://own.example/path');
  await wrapper.find('[type=password]').setValue(secret);
  button('Connect Services').click();
  expect(asked('connect')).toEqual([]);
  await wrapper.find('[type=url]').setValue(' https://own.example/ ');
  const key = () => (wrapper.find('[type=password]').element as HTMLInputElement).value;

  scripted.answer('connect', () => fail('invalid_api_key'));
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect(wrapper.find('.failure').text()).toContain('This key isn’t valid');
  expect(key()).toBe(secret);
  scripted.answer('connect', () => ({ capabilities: {} }));
  button('Connect Services').click();
  await flushPromises();
  expect(asked('connect')).toEqual(Array(2).fill(['https://own.example', secret, 'self']));
  expect(key()).toBe('');
});

test('credentials that cannot be read come before everything else', async () => {
  const { wrapper, scripted, store, asked } = await mounted(ServiceView, { state: 'internal' });
  await wrapper.findAll('.choice button')[1]!.trigger('click');
  await wrapper.find('[type=url]').setValue('https://own.example');
  await wrapper.find('[type=password]').setValue('key');
  scripted.update({ credentialError: 'secure_storage_read_failed' });
  await store.pollStatus();
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect(asked('recoverCredentials')).toEqual([[{ action: 'read' }]]);
  expect(asked('connect')).toEqual([]);
});

test('while the login cannot be checked, the button reads the status and signs nobody in', async () => {
  const { wrapper, asked, button } = await mounted(ServiceView, { state: 'offline' });
  const before = asked('status').length;
  button('Retry connection');
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect([asked('status').length, asked('official')]).toEqual([before + 1, []]);
  button('Log in again').click();
  await flushPromises();
  expect(asked('official')).toEqual([[{}]]);
});
