/** From the Chinese source texts, exactly as the program writes them, to their English. */
export type Dictionary = Readonly<Record<string, string>>;

interface Template {
  /** What stands before, between and after the placeholders. */
  literals: string[];
  placeholders: string[];
}

interface Catalog {
  chinese: Map<string, string>;
  patterns: { source: string; english: string; fromChinese: Template; fromEnglish: Template }[];
}

const catalogs = new WeakMap<Dictionary, Catalog>();

/**
 * Translates a text into the display language, whichever of the two languages it is in.
 * A text the dictionary doesn't know comes back as it is, and so does anything that isn't a text.
 */
export function translate(value: string, english: Dictionary, locale: string): string;
export function translate(value: unknown, english: Dictionary, locale: string): unknown;
export function translate(value: unknown, english: Dictionary, locale: string): unknown {
  if (typeof value !== 'string') return value;
  return locale === 'zh' || locale === 'zh-CN' ? intoChinese(value, english) : intoEnglish(value, english);
}

function intoEnglish(text: string, english: Dictionary): string {
  if (Object.hasOwn(english, text)) return english[text]!;
  if (!/\p{Script=Han}/u.test(text)) return text;
  for (const pattern of catalog(english).patterns) {
    const values = match(pattern.fromChinese, text);
    if (values) return fill(pattern.english, values);
  }
  return text;
}

function intoChinese(text: string, english: Dictionary): string {
  const { chinese, patterns } = catalog(english);
  const source = chinese.get(text);
  if (source !== undefined) return source;
  for (const pattern of patterns) {
    const values = match(pattern.fromEnglish, text);
    if (values) return fill(pattern.source, values);
  }
  return text;
}

function catalog(english: Dictionary): Catalog {
  const known = catalogs.get(english);
  if (known) return known;
  const built: Catalog = { chinese: new Map(), patterns: [] };
  for (const [source, text] of Object.entries(english)) {
    if (!built.chinese.has(text)) built.chinese.set(text, source);
    if (source.includes('{p')) {
      built.patterns.push({ source, english: text, fromChinese: template(source), fromEnglish: template(text) });
    }
  }
  catalogs.set(english, built);
  return built;
}

function template(text: string): Template {
  const parts = text.split(/\{p(\d)\}/);
  return {
    literals: parts.filter((_, index) => index % 2 === 0),
    placeholders: parts.filter((_, index) => index % 2 === 1),
  };
}

/** Each placeholder takes as little as it can; searching for the literals in turn does that in one pass. */
function match({ literals, placeholders }: Template, text: string): Map<string, string> | undefined {
  const first = literals[0]!;
  const last = literals.at(-1)!;
  const end = text.length - last.length;
  let at = first.length;
  if (!placeholders.length || at > end || !text.startsWith(first) || !text.endsWith(last)) return undefined;
  const values = new Map<string, string>();
  for (const [index, placeholder] of placeholders.entries()) {
    const literal = literals[index + 1]!;
    const next = index === placeholders.length - 1 ? end : text.indexOf(literal, at);
    if (next < at) return undefined;
    values.set(placeholder, text.slice(at, next));
    at = next + literal.length;
  }
  return values;
}

/** What a name may begin or end with that has no space beside Chinese text. */
const wide = /[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303F\uFF00-\uFF60“”‘’…]/u;

export type Filling = string | number | null | undefined;

/** In Chinese text a space stands on either side of a Latin word or number, and of no Chinese one. */
export function fillPlaceholders(text: string, values: readonly Filling[]): string {
  return text.replace(/( ?)\{p(\d+)\}( ?)/g, (all, before: string, index: string, after: string, at: number) => {
    const value = String(values[Number(index)] ?? '');
    const space = (given: string, beside: string | undefined, edge: string | undefined) => {
      if (!edge || !/\p{Script=Han}/u.test(beside ?? '')) return given;
      return wide.test(edge) ? '' : ' ';
    };
    return space(before, text[at - 1], value[0]) + value + space(after, text[at + all.length], value.at(-1));
  });
}

function fill(text: string, values: Map<string, string>): string {
  return text.replace(/\{p(\d)\}/g, (marker, placeholder: string) => values.get(placeholder) ?? marker);
}
