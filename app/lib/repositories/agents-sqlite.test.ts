import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { conversationRecord, device } from '../../../test/support/store/records.js';
import { temporaryFolder } from '../../../test/support/temporary.js';
import { agentsRepository as agents, type ObservedRuntime } from './agents-sqlite.js';
import { domainDB, domainFile, meta } from './storage/index.js';

const newStore = () => join(temporaryFolder(), 'bridge.json.state');
const revision = (statePath: string) => domainDB(statePath, 'agents', (db) => meta(db, device).revision);
const { agent_id: _agent, ...conversation } = conversationRecord();

test('an agent is written again only when something that was observed changed', () => {
  const statePath = newStore();
  const openClaw = { installed: true, enabled: true, ready: false };
  const row = { runtime: 'codex', instanceId: 'i', sessions: 2, path: '/x' } as ObservedRuntime;
  const first = agents.record(statePath, device, [row], openClaw);
  expect(first).toHaveLength(2);
  expect(first.find(({ runtime }) => runtime === 'openclaw')).toMatchObject({
    instanceId: 'default',
    agent_ref: 'main',
  });
  const { sessions: _sessions, ...without } = row;
  expect(agents.record(statePath, device, [without], openClaw)).toEqual(first);
  expect(revision(statePath)).toBe(1);

  const changed = agents.record(statePath, device, [{ ...without, issue: 'login' }]);
  expect(changed.find(({ runtime }) => runtime === 'codex')).not.toHaveProperty('sessions');
  expect(() =>
    agents.record(statePath, device, [
      { ...row, issue: 'x' },
      { ...row, sessions: -1 },
    ]),
  ).toThrow('domain_invalid_record:agents.sessions');
  expect(agents.all(statePath, device)).toEqual(changed);
});

test('a conversation of the main agent belongs to the observed one', () => {
  const statePath = newStore();
  const [observed] = agents.record(statePath, device, [], { installed: true, enabled: true, ready: true });
  const other = { ...conversation, id: 'd'.repeat(64), agent: 'helper', instance: 'work' };
  agents.saveConversations(statePath, device, [conversation, other]);
  expect(agents.conversation(statePath, device, conversation.id)!.agent_id).toBe(observed!.id);
  const all = agents.all(statePath, device);
  expect(all).toContainEqual(observed);
  expect(all.find(({ agent_ref }) => agent_ref === 'helper')).toMatchObject({
    identity_kind: 'agent_identity',
    instanceId: 'work',
  });
});

test('only conversations that are missing are added', () => {
  const statePath = newStore();
  agents.ensureConversations(statePath, device, []);
  expect(existsSync(domainFile(statePath, 'agents'))).toBe(false);
  agents.ensureConversations(statePath, device, [conversation]);
  const later = { ...conversation, id: 'd'.repeat(64) };
  agents.ensureConversations(statePath, device, [{ ...conversation, reference: 'moved' }, later]);
  expect(agents.conversation(statePath, device, conversation.id)!.reference).toBe('session');
  expect(agents.conversation(statePath, device, later.id)).not.toBeNull();
  expect(revision(statePath)).toBe(2);
});
