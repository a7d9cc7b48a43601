/*
 * Tests the dialog that creates an invitation from a conversation: the suggested name, the retry
 * after a failure and the draft that outlives the dialog. Fields and buttons are found in the
 * document, and scripted answers decide whether an invitation succeeds.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import CreateCollaboration from './CreateCollaboration.vue';

/**
 * The event makes Vue take over the value, and flushing lets dependent fields, such as the
 * suggested name, follow.
 */
async function type(field: HTMLInputElement, text: string) {
  field.value = text;
  field.dispatchEvent(new Event('input'));
  await flushPromises();
}

test('an invitation that failed is asked for again as the same one, with what was typed', async () => {
  const conversation = { id: 'abcdef0123456789' };
  const { scripted, asked, wrapper, store } = await mounted(CreateCollaboration, { props: { conversation } });
  const dialog = () => document.querySelector('[role=dialog]')!;
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  const [name, sites] = dialog().querySelectorAll<HTMLInputElement>('.input');
  expect(buttonNamed('Create invitation').disabled).toBe(true);
  await type(sites!, 'garden.example, localhost:3000');
  // The suggestion joins the first eight characters of the conversation id to the first site.
  // Emptying the field brings it back.
  expect(name!.value).toBe('abcdef01-garden.example');
  await type(name!, '');
  expect(name!.value).toBe('abcdef01-garden.example');

  scripted.answer('browserReviews', () => fail('review_receiver_not_ready'));
  await press('Create invitation');
  expect(dialog().textContent).toContain('Start receiving events');
  scripted.answer('browserReviews', () => ({ inviteUrl: 'https://tavirn.example/join/1', reused: true }));
  await press('Create invitation');
  // The two attempts must be equal in every field, so that the second counts as the same
  // invitation.
  const [first, second] = asked('browserReviews').slice(-2);
  expect(second).toEqual(first);
  expect(dialog().textContent).toContain('Existing Collab invitation');
  await press('Copy');
  expect(scripted.calls.at(-1)).toEqual(['copy', 'https://tavirn.example/join/1']);

  // A changed authorization revision makes the dialog ask to be closed, once.
  store.state.status.authorizationRevision! += 1;
  await flushPromises();
  expect(wrapper.emitted('close')).toHaveLength(1);
});

// Unmounting alone keeps the draft, while Cancel discards it. The third opening therefore starts
// with empty fields.
test('what was typed is there again when something took the dialog away, and gone when the user closed it', async () => {
  const open = async () => {
    const { wrapper } = await mounted(CreateCollaboration, { props: { conversation: { id: '12345678' } } });
    const fields = [...document.querySelectorAll<HTMLInputElement>('[role=dialog] .input')];
    return { wrapper, fields, texts: fields.map(({ value }) => value) };
  };
  const first = await open();
  await type(first.fields[0]!, 'Garden');
  await type(first.fields[1]!, 'garden.example');
  first.wrapper.unmount();
  const second = await open();
  expect(second.texts).toEqual(['Garden', 'garden.example']);
  buttonNamed('Cancel').click();
  second.wrapper.unmount();
  expect((await open()).texts).toEqual(['', '']);
});
