/*
 * Rebuilds a nested value from an archive that stores its objects in one flat list and links them
 * by index. decodeArchive checks the outer shape, then the inner decode follows references from
 * the root and calls itself for the parts. The visit count is shared by the whole run, while depth
 * and the enclosing objects belong to one branch.
 */
import { Failure } from '../../../contracts/failure.js';
import { isRecord } from '../../json.js';

const limits = { objects: 30_000, visits: 100_000, depth: 32 };

/** Between the system's epoch, the beginning of 2001, and that of Unix. */
export const epochOffset = 978_307_200;

/** The value that an archive of the system's objects holds, without their classes. */
export function decodeArchive(archive: unknown): unknown {
  const { $objects, $top: top } = isRecord(archive) ? archive : {};
  check(Array.isArray($objects) && isRecord(top) && 'root' in top, 'notification_store_format');
  const objects: unknown[] = $objects;
  check(objects.length <= limits.objects, 'notification_store_limit');
  let visits = 0;

  /** `above`: the objects that are being decoded around this value. One among them again would never end. */
  function decode(value: unknown, depth: number, above: readonly number[]): unknown {
    // Results aren't kept, so an object that is named often is decoded and counted again each
    // time. Limiting the number of objects alone wouldn't bound the work.
    check(++visits <= limits.visits && depth <= limits.depth, 'notification_store_limit');
    if (Array.isArray(value)) return value.map((item) => decode(item, depth + 1, above));
    if (!isRecord(value) || value instanceof Date || value instanceof Uint8Array) return value;
    const inside = (part: unknown) => decode(part, depth + 1, above);

    const reference = value['CF$UID'];
    if (typeof reference === 'number') {
      // Index 0 stands for null. A reference out of range, or back to an enclosing object, gives
      // undefined instead of failing.
      if (reference === 0) return null;
      const known = Number.isInteger(reference) && reference > 0 && reference < objects.length;
      return known && !above.includes(reference)
        ? decode(objects[reference], depth + 1, [...above, reference])
        : undefined;
    }
    // With keys it is a dictionary, without them a list. Keys and objects pair up by position, so
    // differing lengths are refused.
    if ('NS.objects' in value) {
      const items = inside(value['NS.objects']);
      if (!('NS.keys' in value)) return items;
      const keys = inside(value['NS.keys']);
      const pairs = Array.isArray(keys) && Array.isArray(items) && keys.length === items.length;
      check(pairs, 'notification_store_format');
      return Object.fromEntries(keys.map((key, index) => [String(key), items[index] as unknown]));
    }
    const time = value['NS.time'];
    if (typeof time === 'number' && Number.isFinite(time)) return new Date((time + epochOffset) * 1000);
    if ('NS.string' in value) return inside(value['NS.string']);
    // The class is dropped before the members are decoded, so it costs no visits.
    const members = Object.entries(value).filter(([name]) => name !== '$class');
    return Object.fromEntries(members.map(([name, member]) => [name, inside(member)]));
  }

  return decode(top.root, 0, []);
}

function check(condition: boolean, code: string): asserts condition {
  if (!condition) throw new Failure(code);
}
