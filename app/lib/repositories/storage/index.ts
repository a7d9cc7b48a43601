export { clearStoredHistory } from './clear-history.js';
export { advance, domainDB, get, meta, put, readDomain, rows } from './domain-db.js';
export { domainFile } from './files.js';
export { eventIsHidden, withDomainStorage } from './gate.js';
export type { GateContext, GateOptions, Progress } from './gate.js';
export { migrateAccountDomains, migrateDomains } from './accounts.js';
export { openDomainFile, statement, transaction } from './sqlite.js';
export type { Domain } from '../../storage-migrations/sqlite/index.js';
export { createAccountMigration } from './account-migration.js';
