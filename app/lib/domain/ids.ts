/* The forms that ids have. */

/** So many hexadecimal digits and nothing else. */
export const isHex = (value: unknown, digits: number): value is string =>
  typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/.test(value);

export const uuid = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}';
export const decimal = '[1-9][0-9]{0,39}';

/** Takes a text that is all of the pattern. */
export const form = (pattern: string, flags = ''): RegExp => new RegExp(`^${pattern}$`, flags);
