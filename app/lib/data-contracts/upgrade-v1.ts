/*
 * Turns a model 1 record into a validated model 2 record. The event, if the table has one, is
 * converted first, then the members that model 1 lacked are set, and last the envelope is added
 * and the whole is checked.
 */
import { str } from '../domain/facts.js';
import type { Scope } from './records.js';
import { envelopeRecord, eventDigest, eventOf, normalizeTarget, validateRecord } from './v2.js';

/*
 * Model 1 kept event times in seconds and observation times in fractions of milliseconds.
 * Released with the baseline migration: never edit it.
 */

export function upgradeV1(table: string, input: unknown, scope: Scope): any {
  // The steps below edit in place, so they work on a copy and the caller's input stays as it was.
  const value = structuredClone(input) as any;
  const event = eventOf(table, value);
  if (event) upgradeEvent(event);
  if (table === 'event_observations') {
    value.source_commit_id = `legacy-snapshot:${value.id}`;
    value.sequence = null;
    value.recorded_at = whole(value.recorded_at);
    value.occurrence_kind = 'legacy_snapshot';
    // Taken after `upgradeEvent`, because the validation at the end recomputes it from the
    // converted event.
    value.content_digest = eventDigest(event);
  }
  if (table === 'agents') value.identity_kind = 'agent_identity';
  if (table === 'conversations') value.host = null;
  if (table === 'timeline_entries') {
    Object.assign(value, { observation_id: null, projection_version: 2, legacy_projection: true });
  }
  return validateRecord(table, envelopeRecord(table, value, scope), scope);
}

function upgradeEvent(event: any): void {
  event.observed_at = whole(event.observed_at);
  toMilliseconds(event, ['created_at', 'received_at', 'updated_at']);
  event.targets = event.targets.map((old: any) => {
    const target = normalizeTarget(old);
    // The test keeps an absent time from becoming a member that holds undefined.
    if (target.observed_at !== undefined) target.observed_at = whole(target.observed_at);
    toMilliseconds(target, ['created_at', 'received_at', 'updated_at', 'execution_started_at']);
    return target;
  });
  if (event.pr_number !== undefined) event.pr_number = str(event.pr_number);
  for (const item of event.event_items) {
    for (const name of Object.keys(item)) if (name !== 'line') item[name] = String(item[name]);
  }
  event.capture_origin ||= 'legacy_snapshot';
}

const whole = (value: unknown) => (typeof value === 'number' ? Math.trunc(value) : value);

function toMilliseconds(record: any, names: readonly string[]): void {
  for (const name of names) {
    if (typeof record[name] !== 'number') continue;
    const exact = record[name] * 1000;
    // A time with three decimals may miss its millisecond by the last bit; finer ones are refused by the contract.
    const near = Math.round(exact);
    // 1.005 * 1000 gives 1004.9999999999999 and becomes 1005; 1.0005 stays near 1000.5, which
    // isn't an integer.
    record[name] = Math.abs(exact - near) < 0.001 ? near : exact;
  }
}
