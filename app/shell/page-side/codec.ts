import { Failure } from '../../lib/contracts/failure.js';

/**
 * Values as one JSON text, and back as copies. What JSON can't say stands as `{"$": kind, of}`; an object that has a
 * member "$" of its own is wrapped the same way.
 */
export function encode(value: unknown): string {
  return JSON.stringify(isPlain(value, 0) ? value : pack(value, new Set()));
}

export function decode(text: string): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes('"$"') ? unpack(value) : value;
}

/** Deeper values would exhaust the stack of whoever reads them. */
const deepest = 500;

/** Most values are as JSON has them, and looking costs less than a copy. */
function isPlain(value: unknown, depth: number): boolean {
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  if (typeof value !== 'object') return typeof value === 'string' || typeof value === 'boolean';
  if (value === null) return true;
  if (depth === deepest) return false;
  if (Array.isArray(value)) {
    // Unlike `every`, this sees what is missing.
    for (const entry of value) if (!isPlain(entry, depth + 1)) return false;
    return true;
  }
  if (Object.getPrototypeOf(value) !== Object.prototype || '$' in value) return false;
  for (const name in value) if (!isPlain((value as Record<string, unknown>)[name], depth + 1)) return false;
  return true;
}

function pack(value: unknown, inside: Set<object>): unknown {
  switch (typeof value) {
    case 'undefined':
      return { $: 'undefined' };
    case 'number':
      if (Object.is(value, -0)) return { $: 'number', of: '-0' };
      return Number.isFinite(value) ? value : { $: 'number', of: String(value) };
    case 'bigint':
      return { $: 'bigint', of: String(value) };
    case 'function':
    case 'symbol':
      throw new Failure('value_not_cloneable');
    case 'object':
      return value && packOnce(value, inside);
    default:
      return value;
  }
}

function packOnce(value: object, inside: Set<object>): unknown {
  if (inside.has(value) || inside.size === deepest) throw new Failure('value_not_cloneable');
  inside.add(value);
  const packed = packObject(value, inside);
  inside.delete(value);
  return packed;
}

function packObject(value: object, inside: Set<object>): unknown {
  if (Array.isArray(value)) return Array.from(value, (entry) => pack(entry, inside));
  if (value instanceof Date) return { $: 'date', of: pack(value.getTime(), inside) };
  if (value instanceof Uint8Array) return { $: 'bytes', of: toBase64(value) };
  if (value instanceof Map) return { $: 'map', of: pack([...value], inside) };
  if (value instanceof Set) return { $: 'set', of: pack([...value], inside) };
  const members = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, pack(member, inside)]));
  return Object.hasOwn(members, '$') ? { $: 'object', of: members } : members;
}

function unpack(value: any): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (!Object.hasOwn(value, '$')) return unpackMembers(value);
  switch (value.$) {
    case 'undefined':
      return undefined;
    case 'number':
      return Number(value.of);
    case 'bigint':
      return BigInt(value.of);
    case 'date':
      return new Date(unpack(value.of) as number);
    case 'bytes':
      return Uint8Array.from(atob(value.of), (character) => character.charCodeAt(0));
    case 'map':
      return new Map(unpack(value.of) as [unknown, unknown][]);
    case 'set':
      return new Set(unpack(value.of) as unknown[]);
    case 'object':
      return unpackMembers(value.of);
    default:
      throw new Failure('value_not_cloneable');
  }
}

/** In place: a member named "__proto__" came from the text as an ordinary one and stays one. */
function unpackMembers(value: Record<string, unknown>): unknown {
  for (const name of Object.keys(value)) value[name] = unpack(value[name]);
  return value;
}

function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}
