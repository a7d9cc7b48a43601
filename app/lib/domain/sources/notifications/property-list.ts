/*
 * Reads a property list with one pattern, applied again and again from where the last match ended.
 * Collections that haven't ended yet lie on the list open, innermost last; add puts a finished
 * value, or a collection just begun, into that innermost one. The loop stops at the first text
 * that is no element, and the check after it decides whether that was the proper end.
 */
import { Failure } from '../../../contracts/failure.js';

export type PropertyValue =
  string | number | boolean | Date | Uint8Array | PropertyValue[] | { [name: string]: PropertyValue };

interface Open {
  value: PropertyValue[] | Record<string, PropertyValue>;
  /** In a dictionary, for the value that comes next. */
  key?: string;
}

/** One element with its text, or where a collection begins or ends. */
const element =
  /\s*<(?:(array|dict)>|\/(array|dict)>|(array|dict|string|data|true|false)\/>|(key|string|integer|real|date|data)>([^<]*)<\/\4>)/y;
const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Reads the XML form of a property list, as the system writes it. Large ones need no deep stack. */
export function parsePropertyList(text: string): PropertyValue {
  const start = /<plist\b[^>]*>/.exec(text);
  const root: PropertyValue[] = [];
  // The bottom entry isn't from the text: it catches the outermost value, so add needs no special
  // case. It must still be there, alone, at the end.
  const open: Open[] = [{ value: root }];
  // Without an opening plist tag reading begins at the end of the text, finds nothing, and fails
  // the final check.
  const at = { index: start ? start.index + start[0].length : text.length };

  function add(value: PropertyValue) {
    const parent = open.at(-1)!;
    if (Array.isArray(parent.value)) parent.value.push(value);
    else {
      check(parent.key !== undefined);
      // If a key is repeated, the later value replaces the earlier one.
      parent.value[parent.key] = value;
      parent.key = undefined;
    }
  }

  for (;;) {
    // The pattern is sticky: it matches exactly here or not at all, so stray text can't be
    // skipped.
    element.lastIndex = at.index;
    const match = element.exec(text);
    if (!match) break;
    at.index = element.lastIndex;
    const [, begun, ended, empty, name, content = ''] = match;
    if (begun) {
      const value = begun === 'array' ? [] : newRecord();
      // Added to its parent while still empty; the elements that follow fill the same object
      // through open.
      add(value);
      open.push({ value });
    } else if (ended) {
      const { value, key } = open.pop()!;
      // Refuses an end without a beginning, a key still waiting for its value, and an array closed
      // as a dict or the reverse.
      check(open.length > 0 && key === undefined && Array.isArray(value) === (ended === 'array'));
    } else if (name === 'key') {
      const parent = open.at(-1)!;
      check(!Array.isArray(parent.value) && parent.key === undefined);
      parent.key = unescape(content);
    } else add(empty ? emptyValue(empty) : leaf(name!, content));
  }
  check(open.length === 1 && root.length === 1 && /^\s*<\/plist>\s*$/.test(text.slice(at.index)));
  return root[0]!;
}

/** Without a prototype, any key is only a key. */
const newRecord = () => Object.create(null) as Record<string, PropertyValue>;

function emptyValue(name: string): PropertyValue {
  if (name === 'array') return [];
  if (name === 'dict') return newRecord();
  if (name === 'string') return '';
  return name === 'data' ? new Uint8Array() : name === 'true';
}

function leaf(name: string, content: string): PropertyValue {
  switch (name) {
    case 'string':
      return unescape(content);
    case 'date':
      return new Date(content);
    case 'data':
      // Line breaks and tabs within the data are ignored by the base64 decoder.
      return Buffer.from(content, 'base64');
    default:
      return Number(content);
  }
}

/**
 * One pass, so replaced text isn't read again: "&amp;lt;" becomes "&lt;", not "<". A number above
 * 0x10ffff stays as written, since String.fromCodePoint would throw on it.
 */
const unescape = (text: string) =>
  text.replace(/&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|(\w+));/gi, (whole, hex?: string, decimal?: string, name = '') => {
    const code = hex ? parseInt(hex, 16) : Number(decimal);
    if (hex || decimal) return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    return entities[name as string] ?? whole;
  });

function check(condition: boolean): asserts condition {
  if (!condition) throw new Failure('notification_store_format');
}
