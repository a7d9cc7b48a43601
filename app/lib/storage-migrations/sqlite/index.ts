import { addEventHistory, eventHistoryMigration } from './events-v3.js';
import { addEventPageIndex, eventPageMigration } from './events-v4.js';
import { nativeRuntimeMigrations } from './native-runtimes-v1.js';
import type { Apply, Domain, Migration } from './step.js';
import { domainMigrations, domains } from './v2.js';
import { workspaceDomainMigrations } from './workspace-v1.js';

export type { Domain, Migration } from './step.js';
export { createDomainSchema, domainMigrations, domains, domainTables } from './v2.js';
export {
  addEventHistory,
  addEventPageIndex,
  eventHistoryMigration,
  eventPageMigration,
  nativeRuntimeMigrations,
  workspaceDomainMigrations,
};

export interface DomainStep extends Migration {
  domain: Domain;
  /** What a committed step is reported as. */
  phase: string;
  apply?: Apply;
}

/** Everything after the baseline, in the order in which a store takes it. A new step goes at the end. */
export const laterSteps: readonly DomainStep[] = [
  { ...eventHistoryMigration, domain: 'events', phase: 'event_history_committed', apply: addEventHistory },
  { ...eventPageMigration, domain: 'events', phase: 'event_page_index_committed', apply: addEventPageIndex },
  { ...workspaceDomainMigrations.events, domain: 'events', phase: 'workspace_contract_committed' },
  { ...workspaceDomainMigrations.relations, domain: 'relations', phase: 'workspace_contract_committed' },
  { ...nativeRuntimeMigrations.agents, domain: 'agents', phase: 'native_runtime_contract_committed' },
  { ...nativeRuntimeMigrations.events, domain: 'events', phase: 'native_runtime_contract_committed' },
];

/** The steps that a file of this version has taken. */
export function stepsUpTo(domain: Domain, version: number): (Migration & { apply?: Apply })[] {
  const later = laterSteps.filter((step) => step.domain === domain);
  return [domainMigrations[domain], ...later].filter((step) => step.to_version <= version);
}

/** The versions of each domain file that this build reads and the one it writes: what the last step leads to. */
export const domainCompatibility = Object.fromEntries(
  domains.map((domain) => {
    const newest = stepsUpTo(domain, Infinity).at(-1)!.to_version;
    return [domain, { read_min: 2, read_max: newest, write_version: newest }];
  }),
) as Readonly<Record<Domain, { read_min: number; read_max: number; write_version: number }>>;
