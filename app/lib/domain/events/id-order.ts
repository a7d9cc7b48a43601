// English has the root order; the system's language must not move ids.
const { compare } = new Intl.Collator('en');

/** The order in which ids are shown: "a" beside "A". Ids that only look the same still have one. */
export function compareIds(a: string, b: string): number {
  return compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}
