/*
 * Sends values through `encode` and `decode` and compares the copies with what went in, including
 * kinds that JSON has no notation for, and names what must throw.
 */
import { expect, test } from 'vitest';
import { decode, encode } from './codec.js';

test('values arrive as they left', () => {
  const value = {
    missing: undefined,
    list: [undefined, null, -0, NaN, -Infinity, 2n ** 70n, '中文 "\u2028'],
    when: [new Date(5), new Date(NaN)],
    bytes: new Uint8Array(40_000).fill(200),
    map: new Map([[new Set([1]), undefined]]),
    $: 'undefined',
    nested: { $: { $: 'date', of: 1 } },
  };
  // `toStrictEqual` also tells a member that is undefined from one that is missing.
  expect(decode(encode(value))).toStrictEqual(value);
  expect(decode(encode(undefined))).toBeUndefined();
  // eslint-disable-next-line no-sparse-arrays
  for (const single of [[1, , 2], [-0], { a: NaN }, { $: 1 }]) expect(decode(encode(single))).toEqual(single);
});

test('a member "__proto__" stays a member', () => {
  // `JSON.parse` makes "__proto__" an own member, where a literal would set the prototype; `admin`
  // would then show through.
  const copy = decode(encode(JSON.parse('{"__proto__":{"admin":true}}'))) as { admin?: boolean };
  expect(copy.admin).toBeUndefined();
  expect(Object.keys(copy)).toEqual(['__proto__']);
});

test('what has no copy is refused', () => {
  const ring: { self?: unknown } = {};
  ring.self = ring;
  const twice = {};
  let deep: unknown[] = [];
  // Far past the limit of 500, so `packOnce` throws before the stack runs out.
  for (let level = 0; level < 5000; level++) deep = [deep];
  for (const value of [ring, deep, { call() {} }, Symbol('x')])
    expect(() => encode(value)).toThrow('value_not_cloneable');
  // Sharing is no ring: `isPlain` accepts this list, so it goes straight to `JSON.stringify`.
  expect(decode(encode([twice, twice]))).toEqual([{}, {}]);
});
