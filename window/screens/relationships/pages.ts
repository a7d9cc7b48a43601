import { errorCode } from '../../foundation/errors.js';

interface Page {
  /** The revision that all pages shown together must share. */
  observed_at: number;
  previous?: number | null;
  next: number | null;
}

interface Reader<Shown extends Page> {
  /** The page to begin with; it brings the revision. */
  first(): Promise<Shown>;
  at(offset: number, revision: number): Promise<Shown>;
}

const attempts = 3;
export const isExpired = (error: unknown) => errorCode(error) === 'relationship_snapshot_expired';

/** A page and its neighbours, all of one revision. While records change, it begins again. */
export async function readPages<Shown extends Page>(
  { first, at }: Reader<Shown>,
  wanted: { before: number; after: number },
): Promise<Shown[]> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      const middle = await first();
      const pages = [middle];
      for (let left = wanted.before; left > 0; left -= 1) {
        const offset = pages[0]!.previous ?? null;
        if (offset === null) break;
        pages.unshift(await at(offset, middle.observed_at));
      }
      for (let left = wanted.after; left > 0; left -= 1) {
        const offset = pages.at(-1)!.next;
        if (offset === null) break;
        pages.push(await at(offset, middle.observed_at));
      }
      return pages;
    } catch (error) {
      if (!isExpired(error) || attempt === attempts) throw error;
    }
  }
}
