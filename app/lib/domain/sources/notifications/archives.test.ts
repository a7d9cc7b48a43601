/*
 * Checks the two readers separately: parsePropertyList on XML text and decodeArchive on objects
 * that are already parsed. The helpers list and decode add the wrapping that both expect, so that
 * a case shows only its content. Besides plain values, the cases cover deep nesting, references in
 * a circle, and input that must be refused.
 */
import { expect, test } from 'vitest';
import { decodeArchive } from './keyed-archive.js';
import { parsePropertyList } from './property-list.js';

const list = (content: string) =>
  `<?xml version="1.0"?>\n<!DOCTYPE plist>\n<plist version="1.0">\n${content}\n</plist>\n`;

test('a property list is read as the system writes it', () => {
  const text = `<dict>
    <key>a &amp; b</key><string>1 &lt; 2 &#x1F339;</string>
    <key>__proto__</key><array><integer>-3</integer><real>1.5</real><true/><false/><array/><dict/><string/></array>
    <key>when</key><date>2026-01-05T09:00:00Z</date>
    <key>bytes</key><data>\n\tAQID\n\t</data>
  </dict>`;
  const read = parsePropertyList(list(text)) as Record<string, unknown>;
  // The computed name makes an ordinary property here, not a prototype. It blanks that entry for
  // this comparison; the line after checks it by its position.
  expect({ ...read, ['__proto__']: undefined }).toMatchObject({
    'a & b': '1 < 2 🌹',
    when: new Date('2026-01-05T09:00:00Z'),
    bytes: Buffer.from([1, 2, 3]),
  });
  expect(Object.entries(read)[1]).toEqual(['__proto__', [-3, 1.5, true, false, [], {}, '']]);
  // Deep enough to overflow the stack of a parser that calls itself for nested elements.
  const deep = 200_000;
  expect(parsePropertyList(list('<array>'.repeat(deep) + '</array>'.repeat(deep)))).toHaveLength(1);
});

test.each([
  '',
  '<string>a</string><string>b</string>',
  '<dict><string>a</string></dict>',
  '<dict><key>a</key></dict>',
  '<array><key>a</key></array>',
  '<array><integer>1</integer></dict>',
  '<array>',
  '</array>',
  '<string>a</integer>',
])('%j is no property list', (content) => {
  expect(() => parsePropertyList(list(content))).toThrow('notification_store_format');
});

const uid = (index: number) => ({ CF$UID: index });
/**
 * '$null' takes index 0, so the first object passed is uid(1), the second uid(2).
 */
const decode = (root: unknown, ...objects: unknown[]) =>
  decodeArchive({ $top: { root }, $objects: ['$null', ...objects] });

test('an archive gives the values that its objects stand for', () => {
  // The class points past the end of the objects, which does no harm because it is dropped
  // undecoded. The date is (1.5 + 978,307,200) * 1000 milliseconds.
  const dictionary = { 'NS.keys': [uid(2), uid(3)], 'NS.objects': [uid(4), uid(0)], $class: uid(9) };
  expect(decode(uid(1), dictionary, 'when', 'none', { 'NS.time': 1.5 })).toEqual({
    when: new Date(978_307_201_500),
    none: null,
  });
  expect(decode([uid(1), uid(7)], { 'NS.string': uid(2), $class: uid(9) }, 'text')).toEqual(['text', undefined]);
  expect(decode(uid(1), { self: uid(1), name: 'a', $class: uid(2) })).toEqual({ self: undefined, name: 'a' });
});

test('an archive that grows while it is decoded has an end', () => {
  // Twenty small objects, each naming the next one twice, would unfold to 2 ** 20 values, over a
  // million.
  const twice = Array.from({ length: 20 }, (_, index) => [uid(index + 2), uid(index + 2)]);
  expect(() => decode(uid(1), ...twice)).toThrow('notification_store_limit');
  // Forty references in a row, each one level deeper, pass the depth limit of 32.
  const chain = Array.from({ length: 40 }, (_, index) => uid(index + 2));
  expect(() => decode(uid(1), ...chain)).toThrow('notification_store_limit');
  expect(() => decode(uid(1), { 'NS.keys': ['a'], 'NS.objects': [] })).toThrow('notification_store_format');
  expect(() => decodeArchive([])).toThrow('notification_store_format');
});
