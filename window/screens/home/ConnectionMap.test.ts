import { expect, test } from 'vitest';
import { buttonNamed, mounted } from '../../../test/support/window/mounted.js';
import ConnectionMap from './ConnectionMap.vue';
import type { MapEntry } from './overview.js';

const entry = (id: string, more: Partial<MapEntry> = {}): MapEntry => ({
  id,
  name: id,
  ready: true,
  status: '已接入',
  ...more,
});
const agents = [entry('codex', { healthLabel: '已接入' }), entry('hermes', { healthLabel: '已接入' })];

test('the focus stays while the arrow keys change the agent', async () => {
  const { wrapper } = await mounted(ConnectionMap, { props: { agents, sources: [entry('github')], active: true } });
  buttonNamed('codex Connected').focus();
  await wrapper.find('.agent .cover').trigger('keydown', { key: 'ArrowRight' });
  expect(document.activeElement).toBe(buttonNamed('hermes Connected'));
  buttonNamed('hermes Connected').click();
  expect(wrapper.emitted('open')).toEqual([['hermes']]);
});

test('each light says what comes through, and trouble before everything else', async () => {
  const sources = [
    entry('github'),
    entry('notion', { tone: 'warning', healthLabel: '待完成' }),
    entry('gmail', { ready: false, status: '已暂停' }),
    entry('gitee', { ready: false }),
  ];
  const { wrapper } = await mounted(ConnectionMap, { props: { agents: [agents[0]], sources, active: true } });
  const lights = () => wrapper.findAll('.status-light').map((light) => light.attributes('aria-label'));
  expect(lights()).toEqual(['Receiving events', 'Setup incomplete', 'Paused', 'Not receiving', 'Receiving events']);
  expect(wrapper.findAll('.flow')).toHaveLength(2);
  await wrapper.setProps({ agents: [{ ...agents[0], tone: 'danger', healthLabel: '需要处理' }] });
  expect(lights()[0]).toBe('Not receiving');
  expect(wrapper.findAll('.flow')).toHaveLength(0);
});
