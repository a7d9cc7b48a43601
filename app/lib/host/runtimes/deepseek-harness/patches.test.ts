import { expect, test } from 'vitest';
import { withPlugin } from './patches.js';

const row = '- insert:\n    - id: tavirn-origin\n      name: ./plugins/tavirn-origin.mjs\n';
const inline = '{ insert: [{ id: tavirn-origin, name: ./plugins/tavirn-origin.mjs }] }';
const other = '- insert:\n    - id: other # tavirn-origin?\n      config: |\n\n        # a text\n        - x\n';
const odd = `-   "id": &a 'x'\n    size: 0x10\n-\n  {id: *a,on:   1.50}\n- &b {}\n- <<: *b\n  <<: *b\n-   long: a\n      b\n\n\n`;

test.each([
  ['no file', '', row],
  ['what the harness writes itself', '# Yours\n[]\n', `# Yours\n${row}`],
  ['an empty list without a last line end', '[ ] # none', `${row.trimEnd()} # none`],
  ['an empty list after a mark', '--- []\n', `--- [${inline}]\n`],
  ['a list with comments', `---\n${other}# end`, `---\n${other}# end\n${row.trimEnd()}`],
  ['a list in a hand of its own', odd, odd + row],
  ['a list before the end of its document', '- a\n...\n# end\n', `- a\n${row}...\n# end\n`],
  ['a list from Windows', '\uFEFF- a\r\n', `\uFEFF- a\r\n${row.replaceAll('\n', '\r\n')}`],
  ['a list with a margin', '  - id: a\n', `  - id: a\n${row.replace(/^(?=.)/gm, '  ')}`],
  ['a list in brackets', '[{id: a},\n  b, # last\n]\n', `[{id: a},\n  b, ${inline}, # last\n]\n`],
  ['a row that was commented out', `# ${row.replaceAll('\n', '\n# ')}\n`, `# ${row.replaceAll('\n', '\n# ')}\n${row}`],
])('%s gets our row once, and keeps the rest', async (_what, text, expected) => {
  expect(await withPlugin(text)).toBe(expected);
  expect(await withPlugin(expected)).toBe(expected);
});

test.each([
  ['no list', 'insert:\n  - id: a\n'],
  ['tabs', '- id: a\n\tdisabled: true\n'],
  ['several documents', '- id: a\n---\n- id: b\n'],
  ['a name for nothing', '- id: *a\n'],
  ['our id with another file', '- insert:\n    - id: tavirn-origin\n      name: ./mine.mjs\n'],
])('%s is left to its user', async (_what, text) => {
  await expect(withPlugin(text)).rejects.toThrow('dsh_patches_unclear');
});
