import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import RelationshipsView from './RelationshipsView.vue';

type Prepare = NonNullable<NonNullable<Parameters<typeof mounted>[1]>['prepare']>;

async function relationships(prepare: Prepare = () => {}) {
  const page = await mounted(RelationshipsView, {
    prepare(window) {
      window.store.state.page = 'relationships';
      prepare(window);
    },
  });
  const press = async (name: string) => {
    page.button(name).click();
    await flushPromises();
  };
  return {
    ...page,
    press,
    requests: () => page.asked('relationships').map(([request]) => request as Record<string, unknown>),
    rows: () => page.wrapper.findAll('[data-row]'),
    text: () => page.wrapper.text(),
    dialog: () => document.querySelector('[role=dialog]')?.textContent ?? '',
  };
}

test('a change leaves everything that was read where it is, and comes with one read at a time', async () => {
  const { scripted, press, rows, requests, text } = await relationships();
  await rows()[0]!.trigger('click');
  await flushPromises();
  await press('Load more records');
  await press('Load more records');
  expect(rows()).toHaveLength(72);
  await rows()[65]!.trigger('click');

  const before = requests().length;
  scripted.relationships.grow(25);
  for (let count = 0; count < 5; count += 1) scripted.publish('relationships.changed');
  await flushPromises();
  // Whoever had read to the end still sees the end.
  expect([rows().length, text().includes('Load more records')]).toEqual([97, false]);
  expect(document.querySelector('[role=dialog]')).not.toBeNull();
  // Twice four pages: what the first hint asked for, and a while later once more for all the others.
  await expect.poll(() => requests().length - before).toBe(8);
});

test('more can be read although records have changed, and a page that is gone is not lost', async () => {
  const { scripted, press, rows, text } = await relationships();
  await rows()[0]!.trigger('click');
  await flushPromises();
  scripted.relationships.grow();
  await press('Load more records');
  expect(rows()).toHaveLength(60);
  scripted.answer('relationships', () => fail('relationship_snapshot_expired'));
  await press('Load more records');
  expect(text()).toContain('Relationship records have changed');
  scripted.answer('relationships', scripted.relationships.answer);
  await press('Retry');
  expect([rows().length, text().includes('Relationship records have changed')]).toEqual([60, false]);
});

test('an entry opens in its timeline, and its event leads back to the same entry', async () => {
  const { store, rows, press, requests } = await relationships(({ store }) =>
    store.openTimelineEntry({ conversation_id: '1'.padStart(64, '0'), entry_id: 'delivery-40' }),
  );
  const current = rows().find((row) => row.attributes('aria-current'))!;
  expect([requests().length, document.activeElement === current.element]).toEqual([1, true]);
  await current.trigger('click');
  await press('View event');
  expect(store.state).toMatchObject({ page: 'records', selectedEvent: { id: 'event-40', entryID: 'delivery-40' } });
});

test('unlinking says how much it ends, concerns the login that was asked, and takes the row away', async () => {
  const { scripted, store, press, rows, requests, dialog, wrapper, text } = await relationships();
  const revision = store.state.status.authorizationRevision;
  const button = wrapper.findAll('.unlink')[1]!;
  const described = button.attributes('aria-describedby')!.split(' ');
  expect(described.map((id) => document.getElementById(id)!.textContent).join()).toMatch(/^Claude Code,019c2b7e/);
  await button.trigger('click');
  await flushPromises();
  expect(dialog()).toMatch(/Claude Code · 019c2b7e.*Unlink all 2 artifacts.*These artifacts can’t be linked again/);
  const { answer } = scripted.relationships;
  scripted.answer('relationships', () => fail('relationship_deletion_pending'));
  const unlink = async () => {
    [...document.querySelectorAll<HTMLElement>('[role=dialog] .danger')].at(-1)!.click();
    await flushPromises();
  };
  await unlink();
  expect(dialog()).toContain('Link cleanup is still pending');
  scripted.answer('relationships', (request) =>
    request.action === 'list' ? { ...answer(request), items: [], total: 0 } : answer(request),
  );
  await unlink();
  const conversation_id = '2'.padStart(64, '0');
  expect(requests().find(({ action }) => action === 'delete')).toEqual({
    action: 'delete',
    conversation_id,
    confirm: true,
    authorization_revision: revision,
  });
  expect([dialog(), rows().length]).toEqual(['', 0]);
  expect(text()).toContain('New feedback will no longer be sent');
  await press('Refresh');
});

test('the list was read behind a timeline only once it is seen again', async () => {
  const { scripted, press, rows, requests } = await relationships();
  await press('Load more conversations');
  expect(rows()).toHaveLength(41);
  await rows()[0]!.trigger('click');
  await flushPromises();
  scripted.relationships.grow();
  scripted.publish('relationships.changed');
  await flushPromises();
  expect(requests().filter(({ action }) => action === 'list')).toHaveLength(2);
  await press('Back to relationships');
  expect(requests().filter(({ action }) => action === 'list')).toHaveLength(4);
  expect(rows()).toHaveLength(41);
});

test('a reader whose entry is gone stays where it was', async () => {
  const { scripted, rows, text, requests } = await relationships(({ store }) =>
    store.openTimelineEntry({ conversation_id: '1'.padStart(64, '0'), entry_id: 'feedback-40' }),
  );
  const shown = rows().length;
  const { answer } = scripted.relationships;
  scripted.answer('relationships', (request) =>
    request.entry_id ? fail('relationship_entry_not_found') : answer(request),
  );
  scripted.publish('relationships.changed');
  await flushPromises();
  expect(requests().at(-1)).toMatchObject({ offset: 30, timeline_view: 'activity' });
  expect([rows().length, text().includes('Load earlier records')]).toEqual([shown, true]);
});

test('processing records that cannot be read are not said to be shown', async () => {
  const { scripted, rows, press, wrapper, requests } = await relationships();
  await rows()[0]!.trigger('click');
  await flushPromises();
  const box = wrapper.find('[role=checkbox]');
  scripted.answer('relationships', () => fail('relationship_storage_invalid'));
  await box.trigger('click');
  await flushPromises();
  expect(box.attributes('aria-checked')).toBe('false');
  scripted.answer('relationships', scripted.relationships.answer);
  await press('Load more records');
  expect(requests().at(-1)).toMatchObject({ offset: 30, timeline_view: 'activity' });
});
