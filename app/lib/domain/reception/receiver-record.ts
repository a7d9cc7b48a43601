/*
 * Reduces a raw status line to a record with a known set of fields. Lines with a fixed short form
 * are answered first, and the order of those checks decides which form wins. All others go through
 * one table that pairs each field with its condition; a field that fails is dropped while the rest
 * of the line survives. Only a value that isn't a record, or a malformed signal-push line, throws.
 */
import type { ReceiverRecord } from '../../contracts/bridge.js';
import { Failure, isCode } from '../../contracts/failure.js';
import { isSignalSource } from '../../contracts/reception/signals.js';
import { isRecord } from '../json.js';

const stages = ['receive', 'start', 'renew', 'receipt', 'origin', 'request'];
const phases = ['ticket', 'dns', 'tcp', 'tls', 'handshake', 'heartbeat', 'stream'];
const day = 86_400_000;

/**
 * Both ends are included; strings, fractions and NaN fail the integer test before they are
 * compared.
 */
const whole = (value: unknown, least: number, most: number) =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

/** Keeps of one status line of the Bridge what the desktop knows, and only where it is well formed. */
export function normalizeReceiverRecord(raw: unknown, now: number): ReceiverRecord {
  if (!isRecord(raw)) throw new Failure('invalid_receiver_record');
  const line: Record<string, any> = raw;
  const { module, status, error } = line;

  // This lane has just two valid forms and throws on anything else, instead of passing on a
  // partial record.
  if (module === 'signal-push') {
    if (status === 'connected') return { module, status };
    if (status === 'changed' && isSignalSource(line.source)) return { module, status, source: line.source };
    throw new Failure('invalid_receiver_record');
  }
  // Returned before the table, so module and status are dropped even when the line has them.
  if (error === 'service_maintenance') return { error };
  if (module === 'history' && status === 'changed') return { module, status, history_key: line.history_key };
  if (module === 'native-approval') return { module, runtime: line.runtime, status, batch_id: line.batch_id };

  const ofPush = module === 'push';
  // Takes milliseconds up to a day before or after now; the lower end never falls below 0.
  const nearNow = (value: unknown) => whole(value, Math.max(0, now - day), now + day);
  const kept: [string, boolean][] = [
    ['time', true],
    ['module', true],
    ['status', true],
    ['task_id', true],
    ['exit_code', true],
    ['duration_ms', true],
    ['stage', stages.includes(line.stage)],
    ['target', line.target === 'service'],
    ['phase', ofPush && phases.includes(line.phase)],
    ['connection_ms', ofPush && whole(line.connection_ms, 0, 3_600_000)],
    ['retry_attempt', ofPush && whole(line.retry_attempt, 0, 1_000_000)],
    ['retry_started_at', ofPush && nearNow(line.retry_started_at)],
    ['next_retry_at', ofPush && nearNow(line.next_retry_at)],
  ];
  // Fields that the line lacks are left out rather than set to undefined.
  const record = Object.fromEntries(
    kept.filter(([name, keep]) => keep && line[name] !== undefined).map(([name]) => [name, line[name]]),
  );
  // Text that isn't a code is replaced, not dropped, so the record still shows that something
  // failed; an empty error adds no field.
  return error ? { ...record, error: isCode(error) ? error : 'receiver_error' } : record;
}
