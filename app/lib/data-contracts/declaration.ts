/** The part of JSON Schema that the record contracts need. */
export interface Declaration {
  /**
   * May be null, which is why its absence is tested against undefined.
   */
  const?: string | number | null;
  enum?: readonly string[];
  type?: Kind | readonly Kind[];
  minimum?: number;
  minLength?: number;
  maxLength?: number;
  /**
   * Matched anywhere in the text unless it brings its own `^` and `$`.
   */
  pattern?: string;
  items?: Declaration;
  required?: readonly string[];
  properties?: Readonly<Record<string, Declaration>>;
  /** Absent: no other members. */
  additionalProperties?: Declaration;
}

type Kind = 'null' | 'array' | 'integer' | 'string' | 'boolean' | 'object';

/**
 * Where the value first breaks its declaration, as a path from the value itself ('' for the value),
 * or null when it keeps it.
 */
export function breach(value: unknown, declared: Declaration): string | null {
  if (declared.const !== undefined && value !== declared.const) return '';
  if (declared.enum && !declared.enum.includes(value as string)) return '';
  const kind = kindOf(value);
  const { type } = declared;
  // A fraction has the kind `number`, which no declaration can name, so it fails whatever type is
  // declared.
  if (type !== undefined && (typeof type === 'string' ? type !== kind : !type.includes(kind as Kind))) return '';
  switch (kind) {
    // Reached when no type is declared: fractions, NaN and integers beyond the safe range are
    // refused even then.
    case 'number':
      return '';
    case 'integer':
      return declared.minimum !== undefined && (value as number) < declared.minimum ? '' : null;
    case 'string':
      return textBreach(value as string, declared);
    case 'array':
      return arrayBreach(value as unknown[], declared);
    case 'object':
      return objectBreach(value as Record<string, unknown>, declared);
    default:
      return null;
  }
}

function kindOf(value: unknown): Kind | 'number' | 'other' {
  switch (typeof value) {
    case 'string':
      return 'string';
    case 'boolean':
      return 'boolean';
    case 'number':
      // 2 ** 53 already counts as `number`, because neighbouring integers can no longer be told
      // apart there.
      return Number.isSafeInteger(value) ? 'integer' : 'number';
    case 'object':
      if (value === null) return 'null';
      return Array.isArray(value) ? 'array' : 'object';
    default:
      return 'other';
  }
}

/**
 * Compiled once per pattern text. They have no `g` flag, so `test` carries no position over to the
 * next value.
 */
const patterns = new Map<string, RegExp>();

function textBreach(value: string, { minLength = 0, maxLength = Infinity, pattern }: Declaration): string | null {
  if (value.length < minLength || value.length > maxLength) return '';
  if (pattern === undefined) return null;
  let form = patterns.get(pattern);
  if (!form) patterns.set(pattern, (form = new RegExp(pattern)));
  return form.test(value) ? null : '';
}

function arrayBreach(value: unknown[], { items }: Declaration): string | null {
  if (!items) return null;
  for (let index = 0; index < value.length; index++) {
    const inner = breach(value[index], items);
    // Each level puts its own step before the inner path: `.status` becomes `[1].status` here and
    // `.targets[1].status` in the object around it. An empty inner path is a breach too, hence the
    // comparison with null.
    if (inner !== null) return `[${index}]${inner}`;
  }
  return null;
}

function objectBreach(value: Record<string, unknown>, declared: Declaration): string | null {
  const prototype: unknown = Object.getPrototypeOf(value);
  // Admits plain objects and those without a prototype; a Date or another class instance breaks
  // the declaration.
  if (prototype !== Object.prototype && prototype !== null) return '';
  const { required = [], properties = {}, additionalProperties } = declared;
  // The path ends at this object, since a missing member has no place of its own.
  for (const name of required) if (!Object.hasOwn(value, name) || value[name] === undefined) return '';
  for (const name of Object.keys(value)) {
    const member = value[name];
    // An undefined member counts as absent, so it needs no rule even if its name is unknown.
    if (member === undefined) continue;
    // Own properties only: `properties['toString']` would otherwise yield an inherited function as
    // the rule.
    const rule = Object.hasOwn(properties, name) ? properties[name] : additionalProperties;
    if (!rule) return '';
    const inner = breach(member, rule);
    if (inner !== null) return `.${name}${inner}`;
  }
  return null;
}
