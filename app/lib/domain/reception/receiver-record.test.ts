/*
 * Compares whole records, so a field that slips through fails a row just as a missing one does.
 * The rows cover the fields of push, the short forms that return early, and the replacement of
 * errors that aren't codes.
 */
import { expect, test } from 'vitest';
import { normalizeReceiverRecord } from './receiver-record.js';

/**
 * A fixed time, because retry times are kept only within a day of it: a minute ahead passes,
 * 172,800,000 ms, two days, doesn't.
 */
const now = Date.UTC(2026, 0, 5);
const push = { module: 'push', status: 'reconnecting' };

test.each<[string, object, object]>([
  [
    'push keeps its own fields',
    { ...push, phase: 'dns', connection_ms: 5000, retry_attempt: 3, next_retry_at: now + 60_000, more: 1 },
    { ...push, phase: 'dns', connection_ms: 5000, retry_attempt: 3, next_retry_at: now + 60_000 },
  ],
  [
    'not where they are out of range',
    { ...push, phase: 'x', retry_attempt: 0.5, next_retry_at: now + 172_800_000 },
    push,
  ],
  [
    'other lanes have none of them',
    { module: 'service', error: 'service_timeout', stage: 'renew', target: 'service', phase: 'dns', retry_attempt: 3 },
    { module: 'service', error: 'service_timeout', stage: 'renew', target: 'service' },
  ],
  [
    'an error is a code',
    { module: 'codex', error: 'Bearer abc', stage: 'x', target: 'y' },
    { module: 'codex', error: 'receiver_error' },
  ],
  [
    'maintenance stands alone',
    { module: 'service', status: 'x', error: 'service_maintenance' },
    { error: 'service_maintenance' },
  ],
  [
    'a hint names its source',
    { module: 'signal-push', status: 'changed', source: 'gmail', time: 1 },
    { module: 'signal-push', status: 'changed', source: 'gmail' },
  ],
])('%s', (_name, line, record) => {
  expect(normalizeReceiverRecord(line, now)).toEqual(record);
});

test.each([[null], [[]], ['text'], [{ module: 'signal-push', status: 'changed', source: 'other' }]])(
  'refuses %j',
  (line) => {
    // The first three are no records at all; the last is one, but names a source that isn't known.
    expect(() => normalizeReceiverRecord(line, now)).toThrow('invalid_receiver_record');
  },
);
