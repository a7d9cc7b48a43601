import type { Share } from '../../contracts/reception/signals.js';
import { safeURL } from '../artifacts/artifact-identity.js';

const longest = { link: 48_000, url: 2048, title: 500, text: 6000 };
const names = ['url', 'title', 'text', 'requestId'];

/** What the share menu of macOS hands over. Null for any other address. */
export function parseMacShare(address: unknown, newId: () => string = () => crypto.randomUUID()): Share | null {
  if (typeof address !== 'string' || address.length >= longest.link || !URL.canParse(address)) return null;
  const link = new URL(address);
  const { protocol, hostname, username, password, port, pathname, searchParams } = link;
  if (protocol !== 'tavirn-share:' || hostname !== 'capture' || !/^\/?$/.test(pathname)) return null;
  if (username || password || port || link.hash) return null;
  const given = [...searchParams.keys()];
  // A repeated name makes the set smaller than the list; get would read its first value and ignore
  // the rest.
  if (new Set(given).size < given.length || !given.every((name) => names.includes(name))) return null;

  const page = searchParams.get('url') ?? '';
  const title = (searchParams.get('title') ?? '').trim();
  const text = (searchParams.get('text') ?? '').trim();
  // An empty requestId isn't replaced, since ?? passes over null alone; the pattern below refuses
  // it.
  const requestId = searchParams.get('requestId') ?? newId();
  const url = safeURL(page);
  const fits =
    Math.max(page.length, url.length) <= longest.url && title.length <= longest.title && text.length <= longest.text;
  // A page that was given has to survive safeURL even beside a text. Without a page there must be
  // a text, so a title alone is no share.
  const sound = fits && /^[\w-]{1,128}$/.test(requestId) && (page ? url !== '' : text !== '');
  return sound ? { url, title, text, requestId } : null;
}
