/*
 * Mounts the catalogue with plain numbers as items and checks its paging: which pages are inert,
 * where the focus goes and what a shrinking list leaves. The helper plays the parent's half of the
 * `page` model, so a click takes effect once its update has come back as a prop.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import { h } from 'vue';
import { buttonNamed, mounted } from '../../test/support/window/mounted.js';
import IntegrationCatalog from './IntegrationCatalog.vue';

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);

async function catalogue(count: number, page = 1) {
  // The page handler uses `wrapper` before it is assigned, which works as long as mounting itself
  // emits no page update.
  const { wrapper } = await mounted(IntegrationCatalog, {
    props: {
      items: numbers(count),
      pageSize: 12,
      label: 'Platforms',
      page,
      'onUpdate:page': (next: number) => wrapper.setProps({ page: next }),
    },
    slots: { default: ({ items }: { items: number[] }) => h('p', items.join()) },
  });
  const pages = () => wrapper.findAll('.page-items').map((element) => (element.element as HTMLElement).inert);
  return { wrapper, pages };
}

test('only the current page can be reached, and focus leaves a button that has become useless', async () => {
  const { pages } = await catalogue(30);
  // 30 items at 12 a page make three pages: 12, 12 and 6.
  expect(pages()).toEqual([false, true, true]);
  buttonNamed('Next Page').focus();
  buttonNamed('Next Page').click();
  await flushPromises();
  expect(pages()).toEqual([true, false, true]);
  expect(document.activeElement).toBe(buttonNamed('Next Page'));
  buttonNamed('Next Page').click();
  await flushPromises();
  expect(document.activeElement).toBe(buttonNamed('Page 3'));
});

test('a list that became shorter shows its last page; one page needs no navigation', async () => {
  const { wrapper, pages } = await catalogue(30, 3);
  await wrapper.setProps({ items: numbers(20) });
  // 20 items fill two pages, so page 3 is gone and page 2 takes over.
  expect(pages()).toEqual([true, false]);
  await wrapper.setProps({ items: [] });
  expect([pages(), wrapper.find('nav').exists()]).toEqual([[false], false]);
});
