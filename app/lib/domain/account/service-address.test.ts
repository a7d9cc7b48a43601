/*
 * Checks that both validators return accepted input unchanged and throw one fixed code for
 * anything refused.
 */
import { expect, test } from 'vitest';
import { apiPath, serviceOrigin } from './service-address.js';

test.each([
  ['https://tavirn.example', false],
  ['https://tavirn.example:8443', false],
  ['http://localhost:8080', true],
  ['http://127.0.0.1:8080', true],
])('%s is a service origin (in development only: %s)', (address, development) => {
  expect(serviceOrigin(address, true)).toBe(address);
  if (development) expect(() => serviceOrigin(address)).toThrow('service_url_must_be_https_origin');
});

// These run with development switched on, so they fail even the looser rule. A trailing slash,
// capitals or port 443 parse well, but url.origin normalises them away and the comparison fails.
test.each([
  'https://tavirn.example/',
  'https://tavirn.example/path',
  'https://user@tavirn.example',
  'https://TAVIRN.example',
  'https://tavirn.example:443',
  'http://tavirn.example',
  'http://127.0.0.1.example',
  'ftp://localhost',
  'not an address',
  undefined,
])('%s is none', (address) => {
  expect(() => serviceOrigin(address, true)).toThrow('service_url_must_be_https_origin');
});

test('paths stay below the API', () => {
  for (const path of ['/api/v1/state', '/api/v1/a/b?to=..%2Fc', '/api/v1/x:y+z&w=%20'])
    expect(apiPath(path)).toBe(path);
  // Encoded dots and slashes are refused in either letter case, though ..%2F passes above because
  // it stands in the query.
  for (const path of [
    '/api/v1/',
    '/api/v2/state',
    '/api/v1/a b',
    '/api/v1/a#b',
    '/api/v1/../admin',
    '/api/v1/%2E%2e/admin',
    '/api/v1/a%2Fb',
    '/api/v1/a%5cb',
    '/api/v1/state\n',
    null,
  ]) {
    expect(() => apiPath(path), String(path)).toThrow('invalid_api_path');
  }
});
