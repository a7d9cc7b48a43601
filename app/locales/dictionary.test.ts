import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import ts from 'typescript';
import { expect, test } from 'vitest';
import { compileTemplate, parse } from 'vue/compiler-sfc';
import start from './en.json' with { type: 'json' };
import screens from './en-screens.json' with { type: 'json' };
import { translate } from './translation.js';

const english: Record<string, string> = { ...start, ...screens };

test('no pattern stands in the way of a more specific one below it', () => {
  const values = ['甲乙', 'Codex', '3'];
  const filled = (text: string) => text.replace(/\{p(\d)\}/g, (_, index: string) => values[Number(index)]!);
  const shadowed = Object.entries(english).filter(
    ([source, text]) => translate(filled(source), english, 'en') !== filled(text),
  );
  expect(shadowed).toEqual([]);
});

test('both languages have the same placeholders, and no English text is a source text', () => {
  const placeholders = (text: string) => [...text.matchAll(/\{p\d\}/g)].map(String).sort().join();
  const wrong = Object.entries(english).filter(
    ([source, text]) =>
      placeholders(source) !== placeholders(text) || (text !== source && Object.hasOwn(english, text)),
  );
  expect(wrong).toEqual([]);
});

test('no text stands in both dictionaries', () => {
  expect(Object.keys(screens).filter((source) => Object.hasOwn(start, source))).toEqual([]);
});

/** Screens that load when they are opened bring `en-screens.json`; all other code has `en.json` only. */
const isLoadedLater = (file: string) => /^window\/screens\/(?!home\/|sign-in\/)[\w-]+\//.test(file);

const withoutEntries = new Set([
  // It puts its sentences together, so its own test looks them up.
  'app/lib/domain/events/event-presentation.ts',
  // For agents, who read them as they are.
  'app/lib/host/runtimes/protocol/executions.ts',
  'app/lib/domain/artifacts/origin-markers.ts',
  // They are only recognised.
  'app/lib/domain/openclaw/superseded-rules.ts',
  // Only Feishu and Lark show it.
  'app/lib/domain/sources/feishu/app-preset.ts',
]);

const code = ['app', 'window']
  .flatMap((folder) => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name)))
  .filter((file) => /\.(ts|vue)$/.test(file) && !/\.test\.ts$/.test(file))
  .map((file) => ({ file, said: texts(script(file)).filter((text) => /\p{Script=Han}/u.test(text)) }));

test('every Chinese text in the code has its English', () => {
  const missing = code
    .filter(({ file }) => !withoutEntries.has(file))
    .flatMap(({ file, said }) => {
      const known = isLoadedLater(file) ? english : start;
      const isMissing = (text: string) => !Object.hasOwn(known, text) && translate(text, known, 'en') === text;
      return said.filter(isMissing).map((text) => `${file}: ${text}`);
    });
  expect(missing).toEqual([]);
});

test('every English text is that of something the code says', () => {
  // Also finds a text by one with placeholders that fits it.
  const said = Object.fromEntries(code.flatMap((file) => file.said.map((text) => [text, ''])));
  const isSaid = (text: string) => translate(text, said, 'en') !== text || !/\p{Script=Han}/u.test(text);
  const unused = Object.keys(english).filter(
    (source) =>
      !isSaid(source) &&
      // Where something happened, and what.
      !source.split(' · ').every(isSaid) &&
      // What goes wrong with Lark is said of Feishu.
      !isSaid(source.replace(/ ?Lark ?/g, '飞书')),
  );
  expect(unused).toEqual([]);
});

/** A component's template counts as the code it compiles to. */
function script(file: string): string {
  const source = readFileSync(file, 'utf8');
  if (file.endsWith('.ts')) return source;
  const { script, scriptSetup, template } = parse(source).descriptor;
  const compiled = template && compileTemplate({ source: template.content, filename: file, id: file }).code;
  return [script?.content, scriptSetup?.content, compiled].join('\n');
}

function texts(source: string): string[] {
  const found: string[] = [];
  const visit = (node: ts.Node) => {
    // A table of both languages needs no dictionary.
    if (ts.isPropertyAssignment(node) && ts.isStringLiteral(node.name) && node.name.text === 'zh-CN') return;
    if (ts.isStringLiteralLike(node)) found.push(node.text);
    if (ts.isTemplateExpression(node)) {
      const parts = node.templateSpans.map((span, index) => `{p${index}}${span.literal.text}`);
      found.push([node.head.text, ...parts].join(''));
    }
    ts.forEachChild(node, visit);
  };
  visit(ts.createSourceFile('texts.ts', source, ts.ScriptTarget.Latest));
  return found;
}
