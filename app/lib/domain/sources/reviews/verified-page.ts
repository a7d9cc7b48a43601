import { Failure } from '../../../contracts/failure.js';
import { matchesSite, parseSite } from './sites.js';

/** Where a result may be seen. It came with the feedback; what is missing is taken from the round. */
export interface VerificationScope {
  verificationSite?: string | null;
  verificationStart?: string | null;
  verificationPrefix?: string | null;
}

interface ReviewedWebsite {
  url: string;
  /** "/" for all of it. */
  prefix: string;
}

interface Place {
  site?: string | null;
  start: string;
  prefix: string;
}

const longest = 2048;

/** The page on which an agent saw its result. It fails for one that isn't part of the reviewed website. */
export function verifiedPage(address: unknown, scope: VerificationScope, website: ReviewedWebsite): string {
  const place: Place = {
    site: scope.verificationSite,
    start: scope.verificationStart ?? website.url,
    prefix: scope.verificationPrefix ?? website.prefix,
  };
  const page = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
  if (page && isPartOf(page, place)) return page.href;
  const { site, start, prefix } = place;
  const expected = site || (URL.canParse(prefix, start) ? new URL(prefix, start).href : start);
  throw new Failure(`verification_required: verified_url has to be a page of ${expected}`);
}

function isPartOf(page: URL, { site, start, prefix }: Place): boolean {
  if (page.href.length > longest || page.username || page.password) return false;
  const path = decoded(page.pathname);
  // The website's server may decode it once more, and then end up elsewhere.
  if (path === undefined || /[\\\p{Cc}]/u.test(path) || /(^|\/)\.\.?(\/|$)/.test(path)) return false;
  if (site) return matchesSite(page.href, parseSite(site));

  const root = decoded(prefix)?.replace(/\/$/, '');
  if (root === undefined || !URL.canParse(start)) return false;
  if (page.origin !== new URL(start).origin) return false;
  return path === root || path.startsWith(`${root}/`);
}

function decoded(path: string): string | undefined {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}
