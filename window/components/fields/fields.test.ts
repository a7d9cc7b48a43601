/*
 * Mounts the form fields one at a time and checks what they emit and display in their edge cases:
 * a mixed tick box, a cleared search, an empty option value and a date preset. The emitted updates
 * aren't fed back, so a test that needs another value sets the props itself.
 */
import { flushPromises } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { mounted } from '../../../test/support/window/mounted.js';
import CheckboxField from './CheckboxField.vue';
import DateRangeFilter from './DateRangeFilter.vue';
import SearchField from './SearchField.vue';
import SelectField from './SelectField.vue';

test('a mixed box becomes ticked', async () => {
  const { wrapper } = await mounted(CheckboxField, { props: { modelValue: true, label: 'All', indeterminate: true } });
  await wrapper.find('[role=checkbox]').trigger('click');
  // The value was true already; a plain toggle would have emitted false.
  expect(wrapper.emitted('update:modelValue')).toEqual([[true]]);
});

test('a cleared search goes on in the same field', async () => {
  const { wrapper, button } = await mounted(SearchField, { props: { modelValue: 'relay', label: 'Search' } });
  button('Clear search').click();
  expect(wrapper.emitted('update:modelValue')).toEqual([['']]);
  expect(document.activeElement).toBe(wrapper.find('input').element);
});

test('an empty value is a choice like any other; names from outside stay as they are', async () => {
  const options = [
    { value: '', label: '全部事件' },
    { value: 'a', label: '连接 GitHub', translateLabel: false },
  ];
  const { wrapper } = await mounted(SelectField, { props: { modelValue: '', label: '选择', options } });
  expect(wrapper.text()).toBe('All Events');
  await wrapper.setProps({ modelValue: 'a' });
  expect(wrapper.text()).toBe('连接 GitHub');
  // Without the option for the empty value, the same value shows the placeholder.
  await wrapper.setProps({ modelValue: '', options: options.slice(1) });
  expect(wrapper.text()).toBe('Please select');
  // Starts from `a`, so that choosing the first option is a change, and its empty value has to be
  // emitted like any other.
  await wrapper.setProps({ modelValue: 'a', options });
  await wrapper.find('button').trigger('keydown', { key: 'Enter' });
  await flushPromises();
  const [first] = document.querySelectorAll<HTMLElement>('[role=option]');
  first!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await flushPromises();
  expect(wrapper.emitted('update:modelValue')).toEqual([['']]);
});

test('a preset counts back from today, here', async () => {
  // Month 2 is March. Half past midnight local time is still 4 March in UTC for zones east of it,
  // so a date taken in UTC would be a day off there. Only `Date` is faked: real timers keep
  // `waitFor` going.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 5, 0, 30) });
  onTestFinished(() => void vi.useRealTimers());
  const { wrapper, button } = await mounted(DateRangeFilter, { props: { from: '2026-03-01', to: '2026-03-01' } });
  expect(wrapper.text()).toBe('2026-03-01');
  await wrapper.find('button').trigger('click');
  await vi.waitFor(() => expect(document.querySelectorAll('tbody tr')).toHaveLength(6));
  expect(document.querySelector('th')!.textContent).toMatch(/^M/);
  button('Last 7 days').click();
  // Today counts as one of the seven: 27 and 28 February, then 1 to 5 March.
  expect(wrapper.emitted()).toMatchObject({ 'update:from': [['2026-02-27']], 'update:to': [['2026-03-05']] });
});
