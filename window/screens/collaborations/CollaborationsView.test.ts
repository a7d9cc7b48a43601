/*
 * Tests the collaborations page as a user meets it, with scripted answers in place of the main
 * process. The helper collaborations mounts the view and adds shortcuts to press buttons, use row
 * menus and read the requests that were sent. Tests replace the answer to browserReviews to bring
 * about failures, late replies or odd data, then compare the visible text with those requests. As
 * the view works asynchronously, actions are followed by flushPromises before anything is
 * expected.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import { roundID } from '../../../test/support/window/scripted/review-data.js';
import CollaborationsView from './CollaborationsView.vue';

/**
 * Derived from the options of mounted, so it follows when these change.
 */
type Prepare = NonNullable<NonNullable<Parameters<typeof mounted>[1]>['prepare']>;

async function collaborations(prepare: Prepare = () => {}) {
  const page = await mounted(CollaborationsView, {
    prepare(window) {
      // Set before the caller's own prepare, which may then go on from this page, for example by
      // opening a round.
      window.store.state.page = 'collaborations';
      prepare(window);
    },
  });
  const { wrapper, scripted } = page;
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  // Only the first argument of each call is kept: the request with its action and fields, oldest
  // first.
  const requests = () => page.asked('browserReviews').map(([request]) => request as Record<string, unknown>);
  return {
    ...page,
    press,
    requests,
    actions: () => requests().map(({ action }) => action),
    text: () => wrapper.text(),
    rows: () => wrapper.findAll('[data-row]'),
    remarks: () => wrapper.findAll('[data-feedback]').map((item) => item.attributes('data-feedback')),
    /** From the menu of a row, which a test can only open by keyboard. */
    async choose(row: number, name: string) {
      // Enter on the trigger opens the menu. Its items are then looked for in the whole document,
      // not in the wrapper. A missing row or item throws and so fails the test.
      const menu = wrapper.findAll('[aria-haspopup=menu]')[row]!;
      await menu.trigger('keydown', { key: 'Enter' });
      await flushPromises();
      [...document.querySelectorAll<HTMLElement>('[role=menuitem]')]
        .find((item) => item.textContent.includes(name))!
        .click();
      await flushPromises();
    },
    /** Fails one action until it is called again without a code. */
    refuse: (action: string, code = '') =>
      scripted.answer('browserReviews', (input) =>
        code && input.action === action ? fail(code) : scripted.reviews.answer(input),
      ),
  };
}

// Reopening and reading the list are two requests, and only the second fails here. The success
// must still be announced and the 20 rows already read must stay.
test('a reopened round is said to be open, also when the list cannot be read after it', async () => {
  const { choose, refuse, toasts, text, press, actions, rows } = await collaborations();
  refuse('summaries', 'network_unavailable');
  await choose(2, 'Reopen');
  expect(toasts.success).toHaveBeenCalledWith('Collab reopened');
  expect([text().includes('Retry'), rows().length]).toEqual([true, 20]);
  refuse('');
  await press('Retry');
  // The retry may only read the list: a second "reopen" would mean that the finished part was
  // repeated.
  expect([text().includes('Retry'), actions().filter((action) => action === 'reopen').length]).toEqual([false, 1]);
});

// The scripted data fill one page of 20 rows and leave 4 for the second.
test('a search begins anew, and pages keep the places where they began', async () => {
  const { wrapper, press, requests, text, rows, refuse } = await collaborations();
  await press('Next Page');
  expect([text().includes('Page 2'), rows().length]).toEqual([true, 4]);
  await press('Previous Page');
  // The first page is asked for without a cursor, also when coming back to it.
  expect(requests().at(-1)).toMatchObject({ action: 'summaries', cursor: undefined });
  // The spaces around the word must be gone from the request. The untouched status choice is sent
  // as an empty string.
  await wrapper.find('.search input').setValue('  nobody ');
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect(requests().at(-1)).toMatchObject({ search: 'nobody', status: '', includePaused: false });
  expect(text()).toContain('No matching collabs');
  // The list is empty by now, so the failure has to show by itself and not pass for a search
  // without matches.
  refuse('summaries', 'network_unavailable');
  await wrapper.find('form').trigger('submit');
  await flushPromises();
  expect(text()).toContain('Retry');
});

// Here the very first reading fails, so the view has no knowledge of the list and may not claim
// that there are no collabs.
test('a list that could not be read is not an empty one', async () => {
  const { text } = await collaborations(({ scripted }) =>
    scripted.answer('browserReviews', () => fail('network_unavailable')),
  );
  expect(text()).toContain('Retry');
  expect(text()).not.toMatch(/No (matching )?collabs/);
});

test('feedback that somebody came for stays in the list while newer arrives', async () => {
  const { scripted, remarks, wrapper, requests } = await collaborations(({ store }) =>
    store.openCollaboration(roundID(1), 'remark-1'),
  );
  // A page holds 20 items; remark-1 isn't among them and is fetched by itself, which makes 21. As
  // the oldest it stands last.
  expect([remarks().length, remarks().at(-1)]).toEqual([21, 'remark-1']);
  const target = wrapper.find('[data-feedback=remark-1]');
  expect(document.activeElement).toBe(target.element);
  // Gives up the focus, so that the check further down can tell whether the update pulls it back.
  (document.activeElement as HTMLElement).blur();
  scripted.reviews.say('new', 'One more thing.');
  scripted.publish('collaboration.changed');
  await flushPromises();
  expect([remarks()[0], remarks().at(-1)]).toEqual(['new', 'remark-1']);
  expect(document.activeElement).toBe(document.body);
  // News reads the feedback again but not the round itself, hence a single overview.
  expect(requests().filter(({ action }) => action === 'overview')).toHaveLength(1);
});

// Unfolds three pieces of feedback: one with a usable picture, one whose picture is of a refused
// type, and one that can't be read at all.
test('a selection shows its words and picture, and brings an answer that came meanwhile', async () => {
  const { scripted, wrapper, rows, requests, refuse } = await collaborations();
  await rows()[0]!.trigger('click');
  await flushPromises();
  const item = (id: string) => wrapper.find(`[data-feedback=${id}]`);
  const toggle = async (id: string) => {
    await item(id).find('[aria-expanded]').trigger('click');
    await flushPromises();
  };
  await toggle('remark-23');
  expect(item('remark-23').text()).toContain('Refunds arrive within a few days.');
  expect(item('remark-23').find('img[loading]').attributes('src')).toMatch(/^data:image\/png/);

  // An SVG isn't among the accepted picture types, so the text must say that there is no
  // screenshot. The item also carries a reply that the list didn't have when it was read.
  scripted.answer('browserReviews', (input) =>
    input.action === 'feedback-item'
      ? { id: input.feedback, createdAt: 1, attachmentId: 'a', reply: { text: 'Done so.', createdAt: 2 } }
      : { data: 'data:image/svg+xml;base64,PHN2Zy8+' },
  );
  await toggle('remark-20');
  expect(item('remark-20').text()).toMatch(/Screenshot unavailable.*Done so\./);
  expect(item('remark-20').find('img[loading]').exists()).toBe(false);

  // Brings back the usual answers for everything but this action.
  refuse('feedback-item', 'network_unavailable');
  await toggle('remark-19');
  expect(item('remark-19').text()).toContain('Screenshot unavailable');
  // No picture is asked for where reading the item failed, so remark-19 is absent.
  const images = requests().filter(({ action }) => action === 'feedback-image');
  expect(images.map(({ feedback }) => feedback)).toEqual(['remark-23', 'remark-20']);
});

// The interface translates its own Chinese texts. A member's name that is a Chinese word must come
// out unchanged, in both places where it appears.
test('people keep their names, whatever these mean elsewhere', async () => {
  const { rows, text } = await collaborations(({ scripted }) =>
    scripted.answer('browserReviews', (input) =>
      input.action === 'members' ? [{ userId: 'ana', displayName: '规则' }] : scripted.reviews.answer(input),
    ),
  );
  await rows()[0]!.trigger('click');
  await flushPromises();
  expect(text()).toMatch(/规则.*规则/);
});

test('editing sends the sites only if they changed, and a wrong one not at all', async () => {
  const { choose, press, requests } = await collaborations();
  await choose(1, 'Edit Collab');
  const [name, sites] = document.querySelectorAll<HTMLInputElement>('[role=dialog] .input');
  // Setting the value alone tells Vue nothing; the input event does.
  const type = (field: HTMLInputElement, text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input'));
  };
  expect(name!.value).toBe('Untitled Collab');
  type(name!, 'Garden ');
  // The space keeps this from being a domain. The dialog must stay open with a message, and no
  // edit request may go out.
  type(sites!, 'garden example');
  await press('Save');
  expect(document.querySelector('[role=dialog]')!.textContent).toContain('Enter a domain');
  expect(requests().some(({ action }) => action === 'edit')).toBe(false);
  // The full-width comma separates sites too. The first one becomes the start address with https
  // in front, while the sites are sent as typed; the space after "Garden" is trimmed.
  type(sites!, 'garden.example/new，localhost:3000');
  await press('Save');
  expect(requests().find(({ action }) => action === 'edit')).toMatchObject({
    title: 'Garden',
    startUrl: 'https://garden.example/new',
    sites: 'garden.example/new，localhost:3000',
  });
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

// The overview answers with the state "missing" and the other readings of the round fail. Those
// failures follow from the first fact, so no error and no Retry may appear.
test('of a round that the service forgot nothing else is missed', async () => {
  const { text, rows } = await collaborations(({ scripted }) =>
    scripted.answer('browserReviews', async (input) => {
      if (input.action === 'summaries') return scripted.reviews.answer(input);
      if (input.action !== 'overview') return fail('not_found');
      // Lets the overview arrive after the other requests have failed, so the view has to wait for
      // it before judging them.
      await Promise.resolve();
      return { id: input.round, state: 'missing' };
    }),
  );
  await rows()[0]!.trigger('click');
  await flushPromises();
  expect(text()).toMatch(/Untitled Collab\s*Closed/);
  expect(text()).not.toContain('Retry');
});
