import { afterEach, expect, test } from 'vitest';
import { formatShortTime, formatSize } from './formats.js';
import { displayLanguage } from './translation.js';

afterEach(() => (displayLanguage.value = 'en'));

test('a short time follows the display language; numbers are seconds', () => {
  const date = new Date(2026, 2, 5, 0, 7);
  expect(formatShortTime(date.getTime() / 1000)).toBe('03/05, 00:07');
  displayLanguage.value = 'zh-CN';
  expect(formatShortTime(date.toISOString())).toBe('03/05 00:07');
  for (const value of [0, '', undefined, 'soon']) expect(formatShortTime(value)).toBe('—');
});

test.each([
  [undefined, '0 KiB'],
  [1536, '2 KiB'],
  [1_048_575, '1024 KiB'],
  [1_048_576, '1.0 MiB'],
])('%s bytes are %s', (bytes, text) => {
  expect(formatSize(bytes)).toBe(text);
});
