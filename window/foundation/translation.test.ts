import { afterEach, expect, test } from 'vitest';
import { computed } from 'vue';
import { displayLanguage, fillTranslated, localize } from './translation.js';

afterEach(() => void (displayLanguage.value = 'en'));

test('follows the display language, and leaves alone what is translated already', () => {
  const shown = computed(() => localize('首页'));
  expect([shown.value, localize(shown.value), localize(7)]).toEqual(['Home', 'Home', 7]);
  displayLanguage.value = 'zh-CN';
  expect([shown.value, localize('Home')]).toEqual(['首页', '首页']);
});

test('fills in values as they are', () => {
  expect(fillTranslated('{p0} 个接收仓库', [0])).toBe(localize('{p0} 个接收仓库').replace('{p0}', '0'));
  expect(fillTranslated('{p1}/{p0}/{p0}/{p2}', ['$&{p1}', null])).toBe('/$&{p1}/$&{p1}/');
});
