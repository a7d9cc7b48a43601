/*
 * Checks translation in both directions, against the real dictionary and small made-up ones, and
 * the spacing that fillPlaceholders puts around filled-in values.
 */
import { expect, test } from 'vitest';
import english from './en.json' with { type: 'json' };
import { fillPlaceholders, translate } from './translation.js';

test.each([
  ['待检查', 'Needs check'],
  ['接收 Codex 的反馈', 'Receive feedback for Codex'],
  ['接收 $& 的反馈', 'Receive feedback for $&'],
  ['接收 两行\n文字 的反馈', 'Receive feedback for 两行\n文字'],
  ['尚未确认添加 3 个仓库，包括 tavirn/docs', "Couldn't confirm adding 3 repositories, including tavirn/docs"],
  ['第 2 页，共 5 页 · 90 个仓库', 'Page 2 of 5 · 90 repositories'],
  ['接收 {p0} 的反馈', 'Receive feedback for {p0}'],
])('%j and %j are the same text', (chinese, text) => {
  // Values must go in literally: $& may not act as a replacement pattern, nor a value {p0} be
  // filled again.
  expect(translate(chinese, english, 'en')).toBe(text);
  expect(translate(text, english, 'zh-CN')).toBe(chinese);
  expect(translate(chinese, english, 'zh-CN')).toBe(chinese);
});

test('placeholders that change places keep their values', () => {
  // With nothing between {p0} and {p1}, the first takes as little as it can, which is nothing, and
  // Ana goes to the second.
  const dictionary = { '{p0} 发给 {p1}': '{p1} got {p0}', '发给 {p0}{p1}。': 'For {p1}: {p0}.' };
  expect(translate('信 发给 Ana', dictionary, 'en')).toBe('Ana got 信');
  expect(translate('Ana got 信', dictionary, 'zh')).toBe('信 发给 Ana');
  expect(translate('发给 Ana。', dictionary, 'en')).toBe('For Ana: .');
});

test('what the dictionary does not know stays as it is', () => {
  // constructor and toString exist on every plain object, so a lookup that included inherited keys
  // would find them.
  for (const value of ['constructor', 'toString', 'service_maintenance', '没有这句话', 7, undefined, { 待检查: 1 }]) {
    expect(translate(value, english, 'en')).toBe(value);
    expect(translate(value, english, 'zh-CN')).toBe(value);
  }
});

test('of several sources with one English text the first is the way back', () => {
  expect(translate('Open', { 打开: 'Open', 开启: 'Open' }, 'zh-CN')).toBe('打开');
});

// The space depends on the value's outer characters and the Chinese text beside it; next to Latin
// text the given spaces stay.
test.each([
  ['连接 {p0}', '飞书', '连接飞书'],
  ['来自 {p0} 的反馈', '网站更新', '来自网站更新的反馈'],
  ['请到{p0}或原聊天查看。', 'GitHub', '请到 GitHub 或原聊天查看。'],
  ['请到{p0}或原聊天查看。', 'Mac 通知', '请到 Mac 通知或原聊天查看。'],
  ['切换至 {p0}', '“小林”（备用）', '切换至“小林”（备用）'],
  ['共 {p0} 条', 3, '共 3 条'],
  ['「{p0}」配置：{p0}。', 'default', '「default」配置：default。'],
  ['{p0}已停用', null, '已停用'],
  ['Connect {p0} now', '飞书', 'Connect 飞书 now'],
])('%j takes in %j', (text, value, filled) => {
  expect(fillPlaceholders(text, [value])).toBe(filled);
});
