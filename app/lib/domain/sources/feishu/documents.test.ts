import { expect, test } from 'vitest';
import { atPlace, feishuObject, feishuURL, pathOf } from './documents.js';
import { documentProvider, type DocumentProvider } from './provider.js';

test.each([
  ['https://acme.feishu.cn/docx/a', 'feishu'],
  ['https://larksuite.com/docx/a', 'lark'],
  ['https://notfeishu.cn/docx/a', undefined],
  ['https://feishu.cn.evil.test/docx/a', undefined],
  ['http://acme.feishu.cn/docx/a', undefined],
  ['https://acme.feishu.cn:8443/docx/a', undefined],
  ['https://me@acme.feishu.cn/docx/a', undefined],
])('%s belongs to %s', (address, provider) => {
  expect(documentProvider(address)).toBe(provider);
  for (const brand of ['feishu', 'lark'] as const) {
    if (brand === provider) expect(feishuURL(address, brand).href).toBe(address);
    else expect(() => feishuURL(address, brand)).toThrow('unsupported_document_url');
  }
});

test.each([
  ['/sheets/tok_-1/', { kind: 'sheet', token: 'tok_-1' }],
  ['/board/a', { kind: 'whiteboard', token: 'a' }],
  ['/docx/a/b', undefined],
  [`/docx/${'a'.repeat(129)}`, undefined],
  ['/drive/a', undefined],
])('the path %s means %j', (path, expected) => {
  const read = () => pathOf(new URL(path, 'https://acme.feishu.cn'));
  if (expected) expect(read()).toEqual(expected);
  else expect(read).toThrow('unsupported_document_type');
});

test.each<[DocumentProvider, string, boolean]>([
  ['feishu', 'slides', true],
  ['lark', 'slides', false],
  ['feishu', 'doc', false],
])('%s has %s: %s', (provider, kind, known) => {
  const make = () => feishuObject(provider, kind, 'a').externalId;
  if (known) expect(make()).toBe(`${provider}:${kind}:a`);
  else expect(make).toThrow('unsupported_document_type');
});

test('an address leads to one place in a bitable', () => {
  const base = 'https://acme.larksuite.com/base/a';
  const at = (query: string) => atPlace(feishuObject('lark', 'bitable', 'a', base), new URL(base + query));
  expect(at('?record=r&x=1&view=v&table=t')).toMatchObject({
    url: `${base}?table=t&view=v&record=r`,
    location: { table_id: 't', view_id: 'v', record_id: 'r' },
  });
  expect(at('?x=1').url).toBe(base);
  for (const query of ['?view=v', '?table=t&table=u', '?table=a.b']) {
    expect(() => at(query), query).toThrow('unsupported_document_url');
  }
});
