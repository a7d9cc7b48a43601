import { expect, test } from 'vitest';
import { withPlugin } from './patches.js';

const row = '- insert:\n    - id: tavirn-origin\n      name: ./plugins/tavirn-origin.mjs\n';
const other = '- insert:\n    - id: other # tavirn-origin?\n      config: |\n\n        # a text\n        - x\n';

test.each([
  ['no file', '', row],
  ['what the harness writes itself', '# Yours\n[]\n', `# Yours\n${row}`],
  ['an empty list without a last line end', '[ ] # none', row.trimEnd()],
  ['a list with comments', `---\n${other}# end`, `---\n${other}# end\n${row}`],
  [
    'a list from Windows',
    '- id: a\r\n  disabled: true',
    `- id: a\r\n  disabled: true\r\n${row.replaceAll('\n', '\r\n')}`,
  ],
  ['a list with a margin', '  - id: a\n', `  - id: a\n${row.replace(/^(?=.)/gm, '  ')}`],
  ['a row that was commented out', `# ${row.replaceAll('\n', '\n# ')}\n`, `# ${row.replaceAll('\n', '\n# ')}\n${row}`],
])('%s gets our row once, and keeps the rest', (_what, text, expected) => {
  expect(withPlugin(text)).toBe(expected);
  expect(withPlugin(expected)).toBe(expected);
});

test.each([
  ['flow style', '[{id: a, disabled: true}]\n'],
  ['a list over several lines', '[\n  {id: a}\n]\n'],
  ['no list', 'insert:\n  - id: a\n'],
  ['tabs', '- id: a\n\tdisabled: true\n'],
  ['several documents', '- id: a\n---\n- id: b\n'],
  ['our id with another file', '- insert:\n    - id: tavirn-origin\n      name: ./mine.mjs\n'],
])('%s is left to its user', (_what, text) => {
  expect(() => withPlugin(text)).toThrow('dsh_patches_unclear');
});
