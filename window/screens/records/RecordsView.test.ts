/*
 * Drives the event history with scripted answers: reads that fail, hang or come late, filters and
 * pages, the drawer of a single event, and a change of account. `records` mounts the view and adds
 * helpers that read the DOM anew at each call. The tests swap the answer to `api` midway and then
 * publish a change or press a button to make the view read again, so the answer must be in place
 * first. `asked` returns the requests sent so far, which is how a test proves that something was
 * not read.
 */
import { flushPromises } from '@vue/test-utils';
import { afterEach, expect, test, vi } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import { eventDetail, eventPage, events } from '../../../test/support/window/scripted/event-data.js';
import SelectField from '../../components/fields/SelectField.vue';
import RecordsView from './RecordsView.vue';

// One test fakes the timers; restoring them here also covers the case that it fails halfway.
afterEach(() => vi.useRealTimers());

/**
 * Derived from the parameters of `mounted`, so it follows them. Both the options and `prepare` are
 * optional there, hence the two `NonNullable`.
 */
type Prepare = NonNullable<NonNullable<Parameters<typeof mounted>[1]>['prepare']>;

async function records(prepare: Prepare = () => {}) {
  const page = await mounted(RecordsView, {
    prepare(window) {
      // Set before the caller's `prepare`, which can therefore still change the page or open an
      // event.
      window.store.state.page = 'records';
      prepare(window);
    },
  });
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  const titles = () => page.wrapper.findAll('[data-row] strong').map((title) => title.text());
  return {
    ...page,
    press,
    titles,
    text: () => page.wrapper.text(),
    // Without an open dialog this is an empty string, so a closed drawer can be compared with ''.
    drawer: () => document.querySelector('[role=dialog]')?.textContent ?? '',
  };
}

/**
 * The requests carry a path without a host, which `URL` can't parse alone; the base serves no
 * other purpose.
 */
const query = (address: string) => new URL(address, 'https://tavirn.example').searchParams;

test('a read that fails is no empty history, and a hint during the first read costs nothing', async () => {
  let answer: (page: unknown) => void = () => {};
  const { scripted, text, titles, press } = await records(({ scripted }) =>
    scripted.answer('api', () => new Promise((resolve) => (answer = resolve))),
  );
  expect(text()).not.toContain('No eligible events yet');
  scripted.publish('events.changed');
  // Keeps the resolver of the pending read before the answer is swapped. Reads from here on fail,
  // yet the 20 rows of this one must still appear.
  const first = answer;
  scripted.answer('api', () => fail('event_read_timeout'));
  first(eventPage(new URLSearchParams()));
  await flushPromises();
  expect(titles()).toHaveLength(20);

  // Applying the filter reads again and fails: the error is shown, and the rows already there
  // stay.
  await press('Filter');
  expect(text()).toContain('Reading local events timed out');
  expect(titles()).toHaveLength(20);
  // An answered read without items is what may show the empty history, and it also takes the error
  // away.
  scripted.answer('api', () => ({ items: [], total: 0, next: null }));
  scripted.publish('events.changed');
  await flushPromises();
  expect(text()).toContain('No eligible events yet');
  expect(text()).not.toContain('timed out');
});

test('a filter counts once it is applied; new events wait above a later page', async () => {
  const { wrapper, scripted, store, asked, titles, press, text } = await records();
  const last = () => query(asked('api').at(-1)![0] as string);
  await wrapper.find('input').setValue('Comment');
  await press('Next Page');
  // "Comment" was typed but not applied, so the next page is asked for without `q`. The cursor is
  // 20 because the first page held 20 rows.
  expect([last().get('q'), last().get('cursor')]).toEqual([null, '20']);
  const shown = titles();

  scripted.answer('api', (address: string) => {
    const page = eventPage(query(address));
    // Later pages come back unchanged; the first page alone gains the new event.
    return query(address).has('cursor') ? page : { ...page, items: [{ ...events[0], id: 'new' }, ...page.items] };
  });
  scripted.publish('events.changed');
  await flushPromises();
  expect([titles(), text().includes('Page 2')]).toEqual([shown, true]);
  // Showing the latest events leads back to page 1 and, as a new start, finally applies the typed
  // "Comment".
  await press('New events — show latest');
  expect([last().get('q'), text().includes('Page 1')]).toEqual(['Comment', true]);

  // With the settings open, a hint must cause no read, so the number of requests stays the same.
  const before = asked('api').length;
  store.state.settings = 'general';
  scripted.publish('events.changed');
  await flushPromises();
  expect(asked('api')).toHaveLength(before);
});

test('a page that cannot be read leaves the one before in its place', async () => {
  const { scripted, titles, press, text } = await records();
  const shown = titles();
  scripted.answer('api', () => fail('status_cursor_expired'));
  await press('Next Page');
  // The old rows, the old page number and the message belong together: a page number that had
  // moved on would no longer fit the rows.
  expect([titles(), text().includes('Page 1'), text().includes('The list has changed')]).toEqual([shown, true, true]);
  // Once reads succeed, the same button leads to page 2, which shows that the failed attempt was
  // not counted.
  scripted.answer('api', (address: string) => eventPage(query(address)));
  await press('Next Page');
  expect([text().includes('Page 2'), text().includes('The list has changed')]).toEqual([true, false]);
});

test('a service that hangs holds up one page, not each of them, and its late answer still comes', async () => {
  // `performance` is faked along with the timers, so that durations measured with it move in step
  // with the advanced time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] });
  let answer: (page: unknown) => void = () => {};
  const { wrapper, titles, text } = await records(({ store, scripted }) => {
    store.state.capabilities.browserReviewVersion = 1;
    scripted.answer('browserReviews', () => new Promise((resolve) => (answer = resolve)));
  });
  // The 20 events are shown while the feedback service still hangs; just the way to the next page
  // has to wait for it.
  expect([titles().length, buttonNamed('Next Page').disabled]).toEqual([20, true]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(text()).toContain('Collab feedback is temporarily unavailable.');
  buttonNamed('Next Page').click();
  // Advancing by 0 runs what is already due. Page 2 is there at once, so the five seconds were
  // spent a single time.
  await vi.advanceTimersByTimeAsync(0);
  expect([text().includes('Page 2'), buttonNamed('Next Page').disabled]).toEqual([true, false]);
  buttonNamed('Previous Page').click();
  await vi.advanceTimersByTimeAsync(0);

  // GitHub's events have nothing to do with it.
  const filter = async (platform: string) => {
    // Emits the choice straight from the first select field, without opening its menu.
    wrapper.findAllComponents(SelectField)[0]!.vm.$emit('update:modelValue', platform);
    buttonNamed('Filter').click();
    await vi.advanceTimersByTimeAsync(5000);
    return text().includes('temporarily unavailable');
  };
  // Filtered to GitHub, the view has no use for the feedback service and shows no warning; the
  // empty filter covers all platforms again and brings the warning back.
  expect([await filter('github'), await filter('')]).toEqual([false, true]);

  // Events count in seconds, feedback in milliseconds. An event at 100 gives 101000, one second
  // later, so the feedback has to be the first row.
  const createdAt = (events[0]!.created_at + 1) * 1000;
  answer({ items: [{ id: 'f9', roundId: 'r1', captureKind: 'text', createdAt }], total: 1, next: null });
  await vi.advanceTimersByTimeAsync(0);
  expect(titles()[0]).toBe('Text feedback');
  expect(text()).not.toContain('temporarily unavailable');
});

test('an uncertain delivery is settled by hand, and what the answer no longer says is gone', async () => {
  const { wrapper, scripted, asked, press, drawer, toasts } = await records();
  await wrapper.findAll('[data-row]')[2]!.trigger('click');
  await flushPromises();
  expect(drawer()).toContain('Notification failed');
  // The refusal must leave the delivery unsettled: one toast, and the drawer still asks for
  // verification.
  scripted.answer('resolve', () => fail('pause_before_resolving'));
  await press('Confirm delivery');
  expect(toasts.error).toHaveBeenCalledOnce();
  expect(drawer()).toContain('Needs verification');

  scripted.answer('resolve', () => ({ ok: true }));
  let status = 'uncertain';
  // `status` is read when the request is answered, so changing the variable later changes the
  // detail without new scripting. The detail keeps just the second target, so whatever the first
  // one showed must disappear.
  scripted.answer('api', (address: string) => {
    const page = eventPage(query(address));
    const { event } = eventDetail('e3')!;
    const targets = [{ ...event.targets[1], status }];
    return address.includes('/e3') ? { event: { ...event, targets }, targets, text: '' } : page;
  });
  await press('Confirm delivery');
  // The refused attempt and the repeated one send the same task and the same "ack".
  expect(asked('resolve')).toEqual([
    ['task-uncertain', 'ack'],
    ['task-uncertain', 'ack'],
  ]);
  // The history learns of it a moment later.
  status = 'done';
  // The answer to "ack" doesn't carry the new status; the drawer gets it by reading the event
  // again after this hint.
  scripted.publish('events.changed');
  await flushPromises();
  expect(drawer()).toContain('Delivered');
  expect(drawer()).not.toMatch(/Needs verification|Notification failed/);
});

test('what goes on by itself is no failure', async () => {
  const { wrapper, scripted, drawer } = await records();
  const { event } = eventDetail('e2')!;
  // Two copies of one target that differ in their error; the index serves as `id` to keep them
  // distinct. Both errors pass without the user, so no element may be marked as a failure.
  const targets = ['network_unavailable', 'artifact_binding_pending'].map((last_error, id) => ({
    ...event.targets[0],
    id,
    last_error,
  }));
  scripted.answerPath('/api/v1/events/e2', () => ({ event: { ...event, targets }, targets, text: '' }));
  await wrapper.findAll('[data-row]')[1]!.trigger('click');
  await flushPromises();
  expect(drawer()).toContain('No network connection. Delivery continues once it’s back.');
  expect(drawer()).toContain('Waiting for the link to the conversation to be confirmed.');
  expect(document.querySelector('[role=dialog] .failure')).toBeNull();
});

test('an event opened from elsewhere leads to its place in the timeline', async () => {
  const link = { conversation_id: 'c1', entry_id: 'entry-7' };
  const { store, scripted, asked, press, drawer } = await records(({ store, scripted }) => {
    // Opened before the view is mounted, as another page would do it, and with the entry the link
    // is to be asked for.
    store.openEvent('e1', 'entry-7');
    scripted.answer('relationships', () => ({ link }));
  });
  expect(drawer()).toContain('Round once, at the end?');
  expect(asked('relationships')).toEqual([[{ action: 'event-link', event_id: 'e1', entry_id: 'entry-7' }]]);
  store.state.settings = 'general';
  // Five hints behind the open settings cause no read. Closing the settings makes up for them with
  // a single one, so the count goes from 1 to 2.
  for (let count = 0; count < 5; count += 1) scripted.publish('relationships.changed');
  await flushPromises();
  expect(asked('relationships')).toHaveLength(1);
  store.state.settings = '';
  await flushPromises();
  expect(asked('relationships')).toHaveLength(2);
  await press('View conversation timeline');
  // Going to the timeline also clears the selected event, so its drawer doesn't stay open.
  expect(store.state).toMatchObject({ page: 'relationships', selectedTimelineEntry: link, selectedEvent: null });
});

test('another account sees nothing of the one before', async () => {
  const { wrapper, store, scripted, titles, drawer } = await records();
  await wrapper.find('[data-row]').trigger('click');
  scripted.answer('api', () => ({ items: [], total: 0, next: null }));
  // No hint is published: the raised version alone must empty the list and close the drawer. The
  // empty answer is scripted before it, so that a new read finds nothing.
  store.state.version += 1;
  await flushPromises();
  expect([titles(), drawer()]).toEqual([[], '']);
});
