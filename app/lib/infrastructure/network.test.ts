import { expect, test } from 'vitest';
import { exemptBy } from './network.js';

test.each([
  ['', '127.0.0.1', true],
  ['', 'git.corp.example', false],
  ['*', 'git.corp.example', true],
  ['other.example, corp.example', 'git.corp.example', true],
  ['.corp.example', 'git.corp.example', true],
  ['*.Corp.example', 'git.corp.example', true],
  ['corp.example', 'notcorp.example', false],
  ['corp.example:443', 'corp.example', true],
  ['corp.example:8443', 'corp.example', false],
])('with the exceptions "%s" a call to %s goes past the proxy: %s', (setting, host, exempt) => {
  expect(exemptBy(setting)(host, '443')).toBe(exempt);
});
