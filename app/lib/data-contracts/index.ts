import { validateRecord as validate } from './native-runtimes-v1.js';
import type { Drafts, Envelope, EventBody, Scope, Stored, Table, TargetStatus } from './records.js';
import * as v2 from './v2.js';

export type * from './records.js';
export { canonical, digest } from '../domain/facts.js';
export { dataContracts, itemSchema, targetSchema, targetStatuses } from './v2.js';
export { upgradeV1 } from './upgrade-v1.js';

/** Gives the record back, or fails with the path of its first breach. */
export const validateRecord: <Value>(table: string, value: Value, scope: Scope) => Value = validate;

export const eventBody: (event: EventBody) => EventBody = v2.eventBody;
export const eventDigest: (event: EventBody) => string = v2.eventDigest;

/** Members that the value already has win over the envelope's. */
export const envelopeRecord: <Name extends Table>(
  table: Name,
  value: Drafts[Name] & Partial<Envelope>,
  scope: Scope,
  revision?: number,
) => Stored<Name> = v2.envelopeRecord;

/** Names the kind of a target and folds a status that the model doesn't know into "unknown". */
export const normalizeTarget: <Target extends { target_type?: string; status?: unknown }>(
  target: Target,
) => Target & { target_kind: 'agent' | 'notification'; status: TargetStatus; source_status?: string } =
  v2.normalizeTarget;
