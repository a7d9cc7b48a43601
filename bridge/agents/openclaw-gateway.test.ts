import { expect, test } from 'vitest';
import type { Target } from '../store/records.js';
import { checkConversation } from './openclaw-gateway.js';

const row = (sessionId: string, agent = 'main') => ({ sessionId, key: `agent:${agent}:x` });
const many = Array.from({ length: 1000 }, (_, at) => row(`${at}`));

test.each([
  ['one of a few', [row('mine'), row('other')], undefined],
  ['none of a few', [row('other')], 'original_session_not_found'],
  ['two of the same name', [row('mine'), row('mine')], 'original_session_ambiguous'],
  ["another agent's", [row('mine', 'helper')], 'openclaw_session_owner_mismatch'],
  ['listed among more than one list holds', [...many.slice(1), row('mine')], undefined],
  ['maybe among those that are not listed', many, 'openclaw_session_list_incomplete'],
])('a conversation that is %s', async (_name, sessions, error) => {
  const ask = async ([, command]: string[]) =>
    command === 'status' ? { rpc: { ok: true } } : { sessions, count: sessions.length };
  const target = { session_id: 'mine', agent_id: 'main' } as Target;
  const checked = await checkConversation(ask, target).catch((failure: Error) => failure.message);
  expect(checked).toBe(error);
});
