import type { Database } from 'better-sqlite3';
import type { ConversationIdentity } from '../contracts/artifacts/relationship-snapshot.js';
import type { AgentFields, Runtime, Stored } from '../data-contracts/index.js';
import { hash, pick } from '../domain/facts.js';
import { advance, domainDB, get, put, readDomain, rows, statement, transaction } from './storage/index.js';

/** What is known of an installed agent runtime. Further members are ignored. */
export interface ObservedRuntime extends Partial<
  Pick<AgentFields, 'profile' | 'enabled' | 'installed' | 'ready' | 'sessions' | 'issue' | 'version'>
> {
  runtime: Runtime;
  instanceId: string;
}

export interface OpenClawStatus {
  installed: boolean;
  enabled: boolean;
  ready: boolean;
}

export type AgentsRepository = typeof agentsRepository;

/** The agents of one device, and the conversations that relationships and review rounds refer to. */
export const agentsRepository = {
  /** Keeps what was observed, and gives every known agent. */
  record: recordAgents,
  saveConversations,

  /** Saves the conversations that aren't stored yet. */
  ensureConversations(statePath: string, device: string, conversations: readonly ConversationIdentity[]): void {
    if (conversations.length === 0) return;
    const missing = new Map(conversations.map((conversation) => [conversation.id, conversation]));
    const ids = [...missing.keys()];
    for (const id of domainDB(statePath, 'agents', (db) => storedConversations(db, device, ids))) missing.delete(id);
    if (missing.size > 0) saveConversations(statePath, device, [...missing.values()]);
  },

  conversation: (statePath: string, device: string, id: string) =>
    domainDB(statePath, 'agents', (db) => get(db, 'conversations', device, id)),

  all: (statePath: string, device: string) => readDomain(statePath, 'agents', 'agents', device),
};

const rowMembers = [
  'runtime',
  'instanceId',
  'profile',
  'enabled',
  'installed',
  'ready',
  'sessions',
  'issue',
  'version',
] as const satisfies (keyof ObservedRuntime)[];

function recordAgents(
  statePath: string,
  device: string,
  runtimes: readonly ObservedRuntime[] = [],
  openClaw: OpenClawStatus | null = null,
): Stored<'agents'>[] {
  const observed: ObservedRuntime[] = [...runtimes];
  if (openClaw) observed.push({ ...openClaw, runtime: 'openclaw', instanceId: 'default' });
  return domainDB(statePath, 'agents', (db) => {
    saveAll(db, device, observed, (row) => {
      const agent_ref = row.runtime === 'openclaw' ? 'main' : row.instanceId;
      const agent = {
        ...(pick(row, rowMembers) as ObservedRuntime),
        id: agentId(device, row.runtime, row.instanceId, agent_ref),
        agent_ref,
        identity_kind: 'instance_observation' as const,
      };
      const stored = get(db, 'agents', device, agent.id);
      const names = Object.keys(agent) as (keyof typeof agent)[];
      const same = stored && names.every((name) => JSON.stringify(agent[name]) === JSON.stringify(stored[name]));
      return !same && put(db, 'agents', device, { ...agent, observed_at: Date.now() });
    });
    return rows(db, 'agents', device);
  });
}

function saveConversations(statePath: string, device: string, conversations: readonly ConversationIdentity[]): void {
  domainDB(statePath, 'agents', (db) =>
    saveAll(db, device, conversations, (conversation) => {
      const { runtime, agent, profile } = conversation;
      const instanceId = conversation.instance || 'default';
      const agent_id = agentId(device, runtime, instanceId, agent);
      // The conversation's row refers to its agent.
      const added =
        !get(db, 'agents', device, agent_id) &&
        put(db, 'agents', device, {
          id: agent_id,
          identity_kind: 'agent_identity',
          runtime,
          instanceId,
          agent_ref: agent,
          profile,
          observed_at: Date.now(),
        });
      return put(db, 'conversations', device, { ...conversation, agent_id }) || added;
    }),
  );
}

function saveAll<Item>(db: Database, device: string, items: readonly Item[], save: (item: Item) => boolean): void {
  transaction(db, () => {
    const changes = items.filter(save);
    if (changes.length > 0) advance(db, device);
  });
}

export const agentId = (device: string, runtime: Runtime, instance: string, reference: string) =>
  hash(['agent:v1', device, runtime, instance, reference]);

/** The stored ones among these conversations. */
export function storedConversations(db: Database, device: string, ids: readonly string[]): string[] {
  const stored = 'SELECT id FROM conversations WHERE device = ? AND id IN (SELECT value FROM json_each(?))';
  return statement<[string, string], { id: string }>(db, stored)
    .all(device, JSON.stringify(ids))
    .map(({ id }) => id);
}
