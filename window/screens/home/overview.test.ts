import { expect, test } from 'vitest';
import { receiving } from '../../../test/support/window/scripted/states.js';
import { openClawCardState } from '../../foundation/views/openclaw-card.js';
import { localAgents, overallStatus, type MapEntry } from './overview.js';

const entry = (id: string, tone: MapEntry['tone'] = 'success'): MapEntry => ({
  id,
  tone,
  ready: tone === 'success',
  status: '需要处理',
  healthLabel: '需要处理',
});
const facts = {
  badge: { text: '正在接收', tone: 'success' as const },
  problem: null,
  openClawWaits: false,
  agents: [entry('codex')],
  sources: [entry('github')],
};

test.each<[what: string, changed: Partial<typeof facts>, text: string]>([
  ['everything flows', {}, '正在接收'],
  ['a source needs attention', { sources: [entry('notion', 'warning')] }, '接入待处理'],
  ['one GitLab instance is away', { sources: [entry('github'), entry('gitlab', 'warning')] }, '正在接收'],
  ['GitLab is the only source', { sources: [entry('gitlab', 'warning')] }, '接入待处理'],
  [
    'one of two agents has a problem',
    { agents: [entry('codex'), entry('hermes', 'danger')] },
    'Hermes Agent · Needs attention',
  ],
  ['the only agent waits for its plugin', { openClawWaits: true }, '接入待处理'],
  ['receiving itself failed', { badge: { text: '需要处理', tone: 'danger' as any } }, '需要处理'],
])('%s', (_, changed, text) => {
  expect(overallStatus({ ...facts, ...changed }).text).toBe(text);
});

test('the detail names everything that needs attention', () => {
  const sources = [entry('notion', 'warning'), entry('feishu', 'danger')];
  expect(overallStatus({ ...facts, sources })).toMatchObject({
    tone: 'danger',
    detail: 'Notion · Needs attention; Feishu · Needs attention',
  });
});

test('an agent whose last connection was deleted is none, also beside an OpenClaw that waits to be connected', () => {
  const agents = (connectionCount: number) => {
    const runtimes = receiving.runtimes.map((row) => ({ ...row, connectionCount }));
    const status = { ...receiving, agent: '/usr/bin/openclaw', runtimes };
    return localAgents({ status }, openClawCardState(status, {}, {})).map(({ id }) => id);
  };
  expect([agents(1), agents(0)]).toEqual([['codex'], ['openclaw']]);
});
