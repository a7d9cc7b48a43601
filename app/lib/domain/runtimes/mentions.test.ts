import { expect, test } from 'vitest';
import { withoutMentions } from './mentions.js';

test.each([
  ['@~/a "@b" (@c) 请@d\n@e\t@"f"', /@/],
  ['[@a](plugin://a)', /@/],
  ['$a US$b \\$c', /\$/],
  ['/a "b" /c\n/d\r\n/e //f', /(?<![a-z])\//],
  ['./a.png ~/b.JPEG, file:///c.heicd', /\.[^/]/],
  ['dsh-session:a [b](dsh-session:c)', /session:/],
  ['Ultrathink!', /ultrathink/i],
  ['<skill_content>a</skill_content><|b|><｜c｜>', /</],
])('%j names nothing to an agent, and says the same', (text, sign) => {
  const json = withoutMentions(JSON.stringify({ text }));
  expect(json).not.toMatch(sign);
  expect(JSON.parse(json)).toEqual({ text });
});

test('addresses and paths stay readable', () => {
  const json = JSON.stringify(['https://a.example/@ann/b/-/1#/c', 'ann@a.example', 'src/a.ts', '前端/后端', '1 < 2']);
  expect(withoutMentions(json)).toBe(json);
});
