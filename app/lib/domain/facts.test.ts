/*
 * Pins the results of the fact helpers: hashes as literal digests, the order of canonical members,
 * and the conversion of loose journal values. Ids are built from these hashes, so a literal that
 * no longer matches means changed ids for the same input.
 */
import { expect, test } from 'vitest';
import { canonical, canonicalText, digest, hash, pick, seconds, str } from './facts.js';

test('ids and digests stay what stored records were given', () => {
  expect(hash(['github', 'github.com', 'comment-1'])).toBe(
    '2132f8ef5cc998b97e279d223b7d16ca8a096b0a9a4713fca69e1c0d62849227',
  );
  expect(hash(['gitlab', '', ['dispatch', 'task-1']])).toBe(
    '16c553e82768ee97a4dbe07ee5c1e123a3127c7f90652ea702d58664da7e5e0c',
  );
  expect(hash('feed/x/1.json')).toBe('65a4e2102786c6f619d38c219d081d33b66b482d236b78a4bf6491cbd862ff36');
  // JSON.stringify writes the lone surrogate as an escape and U+2028 as itself, and `c` is
  // undefined and leaves no trace; a change in any of these moves the digest.
  expect(digest({ b: 1, a: ['é\u2028\ud800"', null, true], c: undefined })).toBe(
    '443292e8b8e8c73ccb8308f5ff7666b68018f0911abeb1678c50eef7910b2f24',
  );
});

test('canonical members stand in one order, whatever their names', () => {
  // Plain text order would put "10" before "9", but objects list integer names first and by
  // number, so both functions must yield 9, 10.
  const text = '{"b":1,"a":[3,{"y":1,"x":2}],"10":0,"9":0,"__proto__":{"z":1},"B":2}';
  const ordered = '{"9":0,"10":0,"B":2,"__proto__":{"z":1},"a":[3,{"x":2,"y":1}],"b":1}';
  expect(JSON.stringify(canonical(JSON.parse(text)))).toBe(ordered);
  expect(canonicalText(JSON.parse(text))).toBe(ordered);
  expect(canonicalText({ b: [undefined, NaN], a: undefined })).toBe('{"b":[null,null]}');
});

test('journal values become facts', () => {
  expect([1700000000.123, 0, null, undefined, 'soon', NaN].map(seconds)).toEqual([
    1700000000123,
    0,
    null,
    null,
    null,
    null,
  ]);
  expect(['x', 12, false, null, undefined, {}].map(str)).toEqual(['x', '12', 'false', '', '', '']);
  expect(pick({ a: null, b: undefined, c: 1 }, ['a', 'b', 'toString'])).toEqual({ a: null });
});
