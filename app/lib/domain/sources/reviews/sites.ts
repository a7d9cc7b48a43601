/*
 * Turns typed site names into rules and tests page addresses against them. parseSite completes the
 * text to a full address but keeps scheme and port as typed, since leaving them out means that
 * more pages match. siteList parses several and drops repeats, and matchesSite compares a page's
 * scheme, port and host with one rule.
 */
import { Failure } from '../../../contracts/failure.js';

/** One website that people review: what was typed, and which pages it covers. */
export interface SiteRule {
  input: string;
  /** Where a review begins if this is the first site. */
  url: string;
  host: string;
  /** Empty: both of http and https. */
  scheme: '' | 'http' | 'https';
  /** Empty: any. */
  port: string;
  /** Its subdomains don't count. */
  exactHost: boolean;
}

const longest = 2048;
const most = 32;
const authorityForm = /^(\[[\da-f:.]+\]|[^[\]:]+)(?::(\d+))?$/i;
/**
 * Local names and IPv4 or bracketed addresses are completed with http, other hosts with https.
 */
const localForm = /^(\[|(localhost|\d+\.\d+\.\d+\.\d+)(:|\/|$))/i;
const labelForm = /^[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/;

const isExact = (host: string) => host === 'localhost' || host.startsWith('[') || /^[\d.]+$/.test(host);
/**
 * Lower case and without the final dot, for rule and page alike, so "Shop.Test." equals
 * "shop.test".
 */
const bareHost = (url: URL) => url.hostname.toLowerCase().replace(/\.$/, '');

export function parseSite(text: unknown): SiteRule {
  const site = typeof text === 'string' && text.length <= longest ? read(text.trim()) : undefined;
  if (!site) throw new Failure('invalid_collaboration_site');
  return site;
}

function read(input: string): SiteRule | undefined {
  // A backslash is refused because URL would read it as a slash and could find another host than
  // the pattern below.
  if (!input || /[\s\\*@]/.test(input) || input.startsWith('/')) return undefined;
  const [, named = '', address = ''] = /^(?:(https?):\/\/)?(.*)$/is.exec(input)!;
  const authority = authorityForm.exec(address.split(/[/?#]/, 1)[0]!);
  if (!authority) return undefined;
  const scheme = named.toLowerCase() as SiteRule['scheme'];
  const completed = `${scheme || (localForm.test(address) ? 'http' : 'https')}://${address}`;
  if (!URL.canParse(completed)) return undefined;

  const url = new URL(completed);
  const host = bareHost(url);
  const exactHost = isExact(host);
  if (!host || url.username || url.password) return undefined;
  if (!exactHost && !host.split('.').every((label) => labelForm.test(label))) return undefined;
  url.hostname = host;
  return { input, url: url.href, host, scheme, port: (authority[2] ?? '').replace(/^0+(?=\d)/, ''), exactHost };
}

/** Typed text, or a list of sites. The first one is the start page. */
export function siteList(value: unknown): SiteRule[] {
  const entries: unknown =
    typeof value === 'string'
      ? value
          .split(/[,，\n]/)
          .map((entry) => entry.trim())
          .filter(Boolean)
      : value;
  // Counted before repeats are removed. A single bad entry then fails the whole list, with the
  // error of parseSite.
  if (!Array.isArray(entries) || entries.length < 1 || entries.length > most) {
    throw new Failure('invalid_collaboration_sites');
  }
  const sites = entries.map(parseSite);
  const isSame = (one: SiteRule, other: SiteRule) =>
    one.url === other.url && one.scheme === other.scheme && one.port === other.port;
  // The earliest of equal sites stays, which keeps the start page in front.
  return sites.filter((site, at) => sites.findIndex((other) => isSame(site, other)) === at);
}

/** Whether a page belongs to the site. Paths play no part. */
export function matchesSite(address: unknown, site: SiteRule): boolean {
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const url = new URL(address);
  const scheme = url.protocol.slice(0, -1);
  if (!/^https?$/.test(scheme) || url.username || url.password) return false;
  if (site.scheme && site.scheme !== scheme) return false;
  if (site.port && site.port !== (url.port || (scheme === 'http' ? '80' : '443'))) return false;
  const host = bareHost(url);
  return host === site.host || (!site.exactHost && host.endsWith(`.${site.host}`));
}
