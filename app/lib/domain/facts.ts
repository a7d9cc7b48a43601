import { hash as hashOf } from 'node:crypto';

type Fact = string | number | boolean | null | undefined | readonly Fact[];

/**
 * The ids of agents, conversations, events and observations are built with this:
 * what it makes of a value may never change.
 */
export function hash(value: Fact): string {
  return sha256(JSON.stringify(value ?? null));
}

/** The same value with the members of every object in one fixed order. */
export function canonical<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(canonical) as Value;
  if (value === null || typeof value !== 'object') return value;
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  members.sort(([a], [b]) => (a < b ? -1 : 1));
  return Object.fromEntries(members.map(([name, member]) => [name, canonical(member)])) as Value;
}

/** The JSON text of the canonical value: records are stored as this, and digests are taken of it. */
export function canonicalText(value: unknown): string {
  if (isOrdered(value)) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${value.map(canonicalText).join()}]`;
  const members = value as Record<string, unknown>;
  const names = Object.keys(members).sort();
  // JavaScript lists names that are numbers first, in their own order.
  if (names.some((name) => name >= '0' && name < ':')) return JSON.stringify(canonical(value));
  let text = '';
  for (const name of names) {
    const member = members[name];
    if (member !== undefined) text += `${text && ','}${JSON.stringify(name)}:${canonicalText(member)}`;
  }
  return `{${text}}`;
}

/** What was read from a store mostly stands in order, and needs no look at each member to be written. */
function isOrdered(value: unknown): boolean {
  if (value === null || typeof value !== 'object') return true;
  if (Array.isArray(value)) return value.every(isOrdered);
  let last = '';
  for (const name of Object.keys(value)) {
    if (name < last || !isOrdered((value as Record<string, unknown>)[name])) return false;
    last = name;
  }
  return true;
}

/** Equal for equal JSON values, whatever the order of their members. */
export function digest(value: unknown): string {
  return sha256(canonicalText(value));
}

/** A value as text; what is missing or has no plain text form is the empty text. */
export function str(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

/** The beginning of a text, never with half a character at its end. */
export const beginning = (text: string, longest: number): string =>
  text.slice(0, longest).replace(/\p{Surrogate}$/u, '');

/** A journal time in Unix seconds as whole milliseconds. */
export function seconds(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value * 1000) : null;
}

/** A copy with only the named members, as far as they are there. */
export function pick<Name extends string>(value: unknown, names: readonly Name[]): { [Member in Name]?: any } {
  const source = (value ?? {}) as Record<string, unknown>;
  const present = names.filter((name) => Object.hasOwn(source, name) && source[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, source[name]])) as { [Member in Name]?: any };
}

export const sha256 = (content: string | Buffer): string => hashOf('sha256', content);
