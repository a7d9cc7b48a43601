import { redact } from './redact.js';

const contentNames = new Set(['output', 'stdout', 'stderr', 'response', 'transcript']);
const secretName = /key|token|secret|password/i;

/** A copy without secrets and without what agents said or printed. */
export function scrub<Value>(value: Value, secrets: readonly (string | null | undefined)[]): Value;
export function scrub(value: unknown, secrets: readonly (string | null | undefined)[]): unknown {
  if (typeof value === 'string') return redact(value, secrets);
  if (Array.isArray(value)) return value.map((item) => scrub(item as unknown, secrets));
  if (!value || typeof value !== 'object') return value;
  // Dates and addresses are texts once they are written.
  if ('toJSON' in value && typeof value.toJSON === 'function') return scrub(value.toJSON() as unknown, secrets);
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, scrubMember(name, member, secrets)]));
}

function scrubMember(name: string, value: unknown, secrets: readonly (string | null | undefined)[]): unknown {
  if (contentNames.has(name.toLowerCase())) return '[CONTENT OMITTED]';
  if (secretName.test(name)) return '[REDACTED]';
  return scrub(value, secrets);
}
