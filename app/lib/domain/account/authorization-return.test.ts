/*
 * Checks which connection paths get the presentation added to their request data and which keep
 * the data as it is.
 */
import { expect, test } from 'vitest';
import { authorizationRequestData } from './authorization-return.js';

test.each([
  ['notion/authorize', true],
  ['github/connect', true],
  ['desktop/google/picker', true],
  ['desktop/gmail/picker', false],
  ['github/sync', false],
  ['gitlab/authorize/', false],
  ['gitlab/authorize?x', false],
])('%s shows pages in the browser: %s', (path, shows) => {
  const presentation = { locale: 'en', openApp: true } as const;
  const endpoint = `/api/v1/connections/${path}`;
  expect(authorizationRequestData(endpoint, { id: 1 }, presentation)).toEqual({
    id: 1,
    ...(shows && { presentation }),
  });
  // Without data there is nothing to extend, so even a matching path gives undefined.
  expect(authorizationRequestData(endpoint, undefined, presentation)).toBeUndefined();
});
