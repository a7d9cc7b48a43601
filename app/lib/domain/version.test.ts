/*
 * Tests the order that supportsVersion gives to versions, and its answer to malformed ones.
 */
import { expect, it } from 'vitest';
import { supportsVersion } from './version.js';

it('orders versions from the oldest to the newest', () => {
  const ascending = [
    '1.0.0-1',
    '1.0.0-2',
    '1.0.0-10',
    '1.0.0-RC',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-rc.9',
    '1.0.0-rc.10',
    '1.0.0',
    '1.9.9',
    '1.10.0',
    '2.0.0-0',
    '10.0.0',
  ];
  // Each version must meet exactly the minimums up to its own place: 1.0.0-2 meets the first two,
  // but not 1.0.0-10.
  for (const [index, current] of ascending.entries()) {
    const met = ascending.filter((minimum) => supportsVersion(current, minimum));
    expect(met).toEqual(ascending.slice(0, index + 1));
  }
});

it.each(['v1.0.0', '1.0', '1.0.0+build', ' 1.0.0', '1.0.0\n', ''])('meets no minimum with %j', (malformed) => {
  // An empty minimum is always met, so the empty string is tested against 1.0.0 instead of itself.
  expect(supportsVersion(malformed, malformed || '1.0.0')).toBe(false);
  expect(supportsVersion(malformed, '')).toBe(true);
});
