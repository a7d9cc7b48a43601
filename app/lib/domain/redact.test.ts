/*
 * Pins down what redact hides and what it leaves: token prefixes, also after percent escapes, and
 * named values go, while ordinary words like "task-list" stay.
 */
import { expect, test } from 'vitest';
import { redact } from './redact.js';

test.each([
  ['authorization: Bearer abc.def next', 'authorization: [REDACTED] next'],
  ['cloned with ghp_Ab1_2-3, done', 'cloned with [REDACTED], done'],
  ['/install?state%3Dghp_Ab1&next=%3Dsk-1', '/install?state%3D[REDACTED]&next=%3D[REDACTED]'],
  ['github_pat_11AA and sk-live_1 and tvn_abc', '[REDACTED] and [REDACTED] and [REDACTED]'],
  ['{"token":"abc","count":2}', '{"[REDACTED],"count":2}'],
  ["client_secret = 'abc' api-key:1 API_KEY=2", 'client_[REDACTED] [REDACTED] [REDACTED]'],
  ['a task-list and its tokens', 'a task-list and its tokens'],
])('%s', (text, expected) => {
  expect(redact(text)).toBe(expected);
});

test('given secrets vanish whole, also when one contains another', () => {
  // Replacing "abc" first would leave "[REDACTED]123", so the longer secret has to go first.
  expect(redact(new Error('abc abc123'), ['abc', 'abc123', '', undefined])).toBe('Error: [REDACTED] [REDACTED]');
});
