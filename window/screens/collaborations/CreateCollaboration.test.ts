import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import CreateCollaboration from './CreateCollaboration.vue';

test('an invitation that failed is asked for again as the same one, with what was typed', async () => {
  const conversation = { id: 'abcdef0123456789' };
  const { scripted, asked, wrapper, store } = await mounted(CreateCollaboration, { props: { conversation } });
  const dialog = () => document.querySelector('[role=dialog]')!;
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  const [name, sites] = dialog().querySelectorAll<HTMLInputElement>('.input');
  sites!.value = 'garden.example, localhost:3000';
  sites!.dispatchEvent(new Event('input'));
  await flushPromises();
  expect(name!.value).toBe('abcdef01-garden.example');

  scripted.answer('browserReviews', () => fail('review_receiver_not_ready'));
  await press('Create invitation');
  expect(dialog().textContent).toContain('Start receiving events');
  scripted.answer('browserReviews', () => ({ inviteUrl: 'https://tavirn.example/join/1', reused: true }));
  await press('Create invitation');
  const [first, second] = asked('browserReviews').slice(-2);
  expect(second).toEqual(first);
  expect(dialog().textContent).toContain('Existing Collab invitation');
  await press('Copy');
  expect(scripted.calls.at(-1)).toEqual(['copy', 'https://tavirn.example/join/1']);

  store.state.status.authorizationRevision! += 1;
  await flushPromises();
  expect(wrapper.emitted('close')).toHaveLength(1);
});
