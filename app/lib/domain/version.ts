const form = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z0-9.-]+))?$/;
const digits = /^\d+$/;

/** Whether `current` is at least `minimum`, in the order of Semantic Versioning. An empty minimum is always met. */
export function supportsVersion(current: string | null | undefined, minimum: string | null | undefined): boolean {
  if (!minimum) return true;
  const [have, need] = [form.exec(current ?? ''), form.exec(minimum)];
  if (!have || !need) return false;
  for (const part of [1, 2, 3]) {
    const order = compareNumbers(have[part]!, need[part]!);
    if (order !== 0) return order > 0;
  }
  if (!have[4] || !need[4]) return !have[4];
  return comparePrereleases(have[4].split('.'), need[4].split('.')) >= 0;
}

/** Of a length that versions have. */
export const isVersion = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= 80 && supportsVersion(value, value);

export const isNewer = (version: string, than: string | undefined): boolean =>
  version !== than && supportsVersion(version, than);

function comparePrereleases(have: string[], need: string[]): number {
  for (const [index, part] of have.entries()) {
    const other = need[index];
    if (other === undefined) return 1;
    if (part === other) continue;
    const [number, otherNumber] = [digits.test(part), digits.test(other)];
    if (number && otherNumber) return compareNumbers(part, other) || -1;
    if (number !== otherNumber) return number ? -1 : 1;
    return part > other ? 1 : -1;
  }
  return have.length - need.length;
}

/** Of any length: build counters may outgrow a double. */
function compareNumbers(a: string, b: string): number {
  const difference = BigInt(a) - BigInt(b);
  return difference > 0n ? 1 : difference < 0n ? -1 : 0;
}
