import { expect, test } from 'vitest';
import { scrub } from './scrub.js';

test('hides secrets and agent output at any depth, and leaves the rest', () => {
  const record = {
    message: 'refused for svc-1234',
    password: { any: 'value' },
    monkey: 3,
    runs: [{ StdOut: 'hello', count: 2, note: null, at: new Date(0) }],
    response: undefined,
  };
  expect(scrub(record, ['svc-1234', undefined])).toEqual({
    message: 'refused for [REDACTED]',
    password: '[REDACTED]',
    monkey: '[REDACTED]',
    runs: [{ StdOut: '[CONTENT OMITTED]', count: 2, note: null, at: '1970-01-01T00:00:00.000Z' }],
    response: '[CONTENT OMITTED]',
  });
});
