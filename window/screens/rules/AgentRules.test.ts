import { flushPromises } from '@vue/test-utils';
import { expect, test } from 'vitest';
import type { Rules } from '../../../app/lib/contracts/openclaw/rules.js';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import { fail } from '../../../test/support/window/scripted/main-process.js';
import AgentRules from './AgentRules.vue';

async function editor(platform?: string, rules?: Rules) {
  const page = await mounted(AgentRules, {
    props: { platform },
    prepare({ store }) {
      if (rules) store.state.rules = { ...store.state.rules!, revision: 5, rules };
    },
  });
  if (platform) buttonNamed('Collaboration Rules').click();
  await flushPromises();
  const text = () => page.wrapper.find('textarea');
  const press = async (name: string) => {
    buttonNamed(name).click();
    await flushPromises();
  };
  return { ...page, text, press };
}

test('a draft outlives a change from elsewhere until the user loads the latest rules', async () => {
  const { scripted, text, press, wrapper, asked, toasts } = await editor();
  await text().setValue('Mine');
  scripted.answer('agentRules', () => fail('agent_rules_changed_reload'));
  await press('Save rules');
  expect(asked('agentRules').at(-1)![0]).toMatchObject({ action: 'save', revision: 4, rules: { common: 'Mine' } });
  expect([text().element.value, text().element.readOnly, buttonNamed('Save rules').disabled]).toEqual([
    'Mine',
    true,
    true,
  ]);
  expect(toasts.error).toHaveBeenCalledOnce();

  scripted.answer('agentRules', ({ rules } = {}) => ({ revision: 5, rules: rules ?? { common: 'Theirs' } }));
  await press('Load the latest rules');
  expect([text().element.value, wrapper.text().includes('Saved version: 5')]).toEqual(['Theirs', true]);
  await text().setValue('Both');
  await press('Save rules');
  expect(buttonNamed('Save rules').disabled).toBe(true);
});

test.for([
  ['stays when another section was saved', { 'gitee/all/comment': 'Answer.', github: 'New' }, 'Mine'],
  ['gives way when its own was', { 'gitee/all/comment': 'Theirs' }, 'Theirs'],
] as const)('what was typed and not saved %s', async ([, saved, shown]) => {
  const first = await editor('gitee', { 'gitee/all/comment': 'Answer.' });
  await first.text().setValue('Mine');
  first.wrapper.unmount();
  const { text, press } = await editor('gitee', saved);
  expect(text().element.value).toBe(shown);
  if (shown === 'Mine') await press('Save rules');
});

test('an editor that opens while another reads gets its rules too', async () => {
  let done = () => {};
  const { wrapper } = await mounted(AgentRules, {
    prepare: ({ store }) => void store.action('rules', () => new Promise<void>((resolve) => (done = resolve))),
  });
  expect(wrapper.find('textarea').exists()).toBe(false);
  done();
  await flushPromises();
  expect(wrapper.find('textarea').exists()).toBe(true);
});

test('a section without a text has that of its platform, and switching hides no change', async () => {
  const { text, press, wrapper } = await editor('feishu');
  await text().setValue('All comments');
  await press('Cloud Docs');
  expect(text().element.value).toBe('All comments');
  await text().setValue('Documents');
  await press('Slides');
  expect(text().element.value).toBe('All comments');
  expect(wrapper.findAll('.unsaved')).toHaveLength(2);
  await press('Cloud Docs');
  await press('Restore Defaults');
  expect(text().element.value).toBe('All comments');
});
