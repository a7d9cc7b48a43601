/*
 * Defines the baseline tables of the three domain files as SQL text and describes the step that
 * leads to them. The texts are joined per domain into one schema, which createDomainSchema
 * executes and baselineChecksum hashes. All three baselines carry that one checksum, so a changed
 * character in any domain's text alters the checksum of every domain. Records live as JSON in
 * payload, and generated columns lift out the fields that keys, checks and indexes need.
 */
import type { Database } from 'better-sqlite3';
import { contractText } from '../../data-contracts/v2.js';
import { checksum, type Domain, type Migration } from './step.js';

/* Released: never edit the texts below. The pass compares every stored schema with them, character by character. */

const sharedTables = `
CREATE TABLE metadata (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  PRIMARY KEY (device, id)
);

CREATE TABLE source_progress (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  status TEXT NOT NULL,
  PRIMARY KEY (device, id)
);

CREATE TABLE migration_ledger (
  migration_id TEXT PRIMARY KEY,
  from_version INTEGER NOT NULL,
  to_version INTEGER NOT NULL,
  checksum TEXT NOT NULL,
  completed_at_ms INTEGER NOT NULL,
  application_version TEXT NOT NULL
);

CREATE TABLE domain_identity (
  namespace_id TEXT PRIMARY KEY
);
`;

/**
 * The payload is the source of truth: a missing namespace_id gives NULL and fails NOT NULL, and a
 * model_version other than 2 fails its CHECK. IS instead of = also refuses a payload without an
 * id. While foreign keys are enforced, an agent can't be deleted as long as a conversation refers
 * to it, since there is no cascade.
 */
const agentsTables = `
CREATE TABLE agents (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device)
);

CREATE TABLE conversations (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  agent_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.agent_id')) STORED,
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device),
  FOREIGN KEY (device, agent_id) REFERENCES agents (device, id)
);
`;

/**
 * A source commit has at most one observation per device, whatever event it belongs to. Deleting
 * an event takes its observations along, provided foreign keys are enforced.
 */
const eventsTables = `
CREATE TABLE events (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device)
);

CREATE TABLE event_observations (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  event_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.event_id')) STORED,
  source_commit_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.source_commit_id')) STORED,
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device),
  UNIQUE (device, source_commit_id),
  FOREIGN KEY (device, event_id) REFERENCES events (device, id) ON DELETE CASCADE
);
`;

/**
 * The UNIQUE over four columns in relationships looks redundant beside the primary key, but the
 * foreign key of timeline_entries needs a unique target with exactly these columns. It ties an
 * entry to its relationship's own conversation and artifact: if relationship r joins c1 and a1, an
 * entry with r, c2 and a1 is refused. event_id and occurred_at_ms may be NULL, and event_id has no
 * foreign key because events live in another domain's schema.
 */
const relationsTables = `
CREATE TABLE artifacts (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device)
);

CREATE TABLE relationships (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  conversation_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.conversation_id')) STORED,
  artifact_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.artifact_id')) STORED,
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device),
  UNIQUE (device, id, conversation_id, artifact_id),
  FOREIGN KEY (device, artifact_id) REFERENCES artifacts (device, id)
);

CREATE TABLE timeline_entries (
  device TEXT NOT NULL,
  id TEXT NOT NULL,
  payload TEXT NOT NULL CHECK (json_valid(payload)),
  namespace_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.namespace_id')) STORED,
  model_version INTEGER NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.model_version')) STORED CHECK (model_version = 2),
  relationship_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.relationship_id')) STORED,
  conversation_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.conversation_id')) STORED,
  artifact_id TEXT NOT NULL GENERATED ALWAYS AS (json_extract(payload, '$.artifact_id')) STORED,
  event_id TEXT GENERATED ALWAYS AS (json_extract(payload, '$.event_id')) STORED,
  occurred_at_ms INTEGER GENERATED ALWAYS AS (json_extract(payload, '$.occurred_at')) STORED,
  PRIMARY KEY (device, id),
  CHECK (json_extract(payload, '$.id') IS id),
  CHECK (json_extract(payload, '$.origin_device_id') IS device),
  FOREIGN KEY (device, relationship_id, conversation_id, artifact_id)
    REFERENCES relationships (device, id, conversation_id, artifact_id) ON DELETE CASCADE
);
`;

/**
 * The primary key starts with device and id, so it can't find observations by event. The cascade
 * from events needs this lookup too.
 */
const eventsIndexes = `
CREATE INDEX observation_event ON event_observations (device, event_id);
`;

/**
 * With occurred_at_ms last, the entries of one conversation can be read in time order without a
 * sort. timeline_relation also serves the cascade when a relationship is deleted.
 */
const relationsIndexes = `
CREATE INDEX relation_conversation ON relationships (device, conversation_id);
CREATE INDEX timeline_conversation ON timeline_entries (device, conversation_id, occurred_at_ms);
CREATE INDEX timeline_relation ON timeline_entries (device, relationship_id);
`;

/**
 * Indexes come last because their tables must exist by then. Each domain gets its own copy of the
 * shared tables. The order of the parts is hashed as well, so swapping two of them changes the
 * checksum even if the resulting tables are the same.
 */
const schema: Record<Domain, string> = {
  agents: agentsTables + sharedTables,
  events: eventsTables + sharedTables + eventsIndexes,
  relations: relationsTables + sharedTables + relationsIndexes,
};

/** Parents stand before the tables that refer to them. */
export const domainTables = {
  agents: ['agents', 'conversations'],
  events: ['events', 'event_observations'],
  relations: ['artifacts', 'relationships', 'timeline_entries'],
} as const satisfies Record<Domain, readonly string[]>;

/**
 * Follows the key order of domainTables: agents, events, relations. baselineChecksum hashes the
 * schemas in this order, so reordering those keys changes it.
 */
export const domains = Object.keys(domainTables) as Domain[];

/**
 * For an empty database only: the statements have no IF NOT EXISTS, so a second run fails at the
 * first table. It creates the tables but writes no row to migration_ledger or domain_identity.
 */
export function createDomainSchema(db: Database, domain: Domain): void {
  db.exec(schema[domain]);
}

/**
 * Covers the contract text as well as the schemas, so a change to either shows up in every
 * baseline.
 */
const baselineChecksum = checksum(contractText, ...domains.map((domain) => schema[domain]));

/**
 * Only migration_id and domain differ between the three: 'events' gives events-v1-v2. The
 * descriptive fields are not part of the checksum, so a change to them would not show there.
 */
const baseline = (domain: Domain) => ({
  migration_id: `${domain}-v1-v2`,
  domain,
  adapter: 'sqlite',
  from_version: 1,
  to_version: 2,
  checksum: baselineChecksum,
  model_changes: 'v2-scoped-records-unix-ms-source-occurrences',
  requires: { agents: [1, 2], events: [1, 2], relations: [1, 2] },
  operation: 'rebuild-verify',
  write_policy: 'exclusive-business-domains',
  backup_scope: ['agents', 'events', 'relations'],
  verification: 'contracts-counts-digests-foreign-keys-cross-domain-references',
  recovery: 'resume-forward',
  reversibility: 'restore-complete-backup-set-before-new-writes',
  data_loss: 'none; missing legacy provenance remains unknown',
});

/**
 * With satisfies, a domain without a baseline is a type error, while the fields beyond Migration
 * stay visible in the type.
 */
export const domainMigrations = {
  agents: baseline('agents'),
  events: baseline('events'),
  relations: baseline('relations'),
} satisfies Record<Domain, Migration>;
