import { randomBytes } from 'node:crypto';
import { matchesSite, parseSite } from '../../app/lib/domain/sources/reviews/sites.js';
import { check } from '../http.js';
import type { Account, ServiceData } from '../store.js';

/** One review of a website, with all that people said in it. Times are Unix milliseconds. */
export interface ReviewRound {
  id: string;
  /** The same request gives the same round. */
  requestId: string;
  /** The computer that asked for it, and the signed name of the conversation there. */
  device: string;
  route: string;
  runtime: string;
  state: 'draft' | 'active' | 'closed';
  title: string;
  startUrl: string;
  /** Counts only without sites. */
  pathPrefix: string;
  /** As they were typed. */
  sites: string[];
  createdAt: number;
  invitations: string[];
  /** They ended when the round was closed, and stay so if it opens again. */
  endedInvitations: string[];
  people: { userId: string; displayName: string }[];
  remarks: Remark[];
}

export interface Remark {
  id: string;
  /** Rises with every change of the text. What follows belongs to the latest. */
  revision: number;
  actorId: string;
  text: string;
  quote: string;
  url: string;
  /** The name of its file. */
  picture?: string;
  /** Names the form in which it came. */
  form?: string;
  createdAt: number;
  updatedAt: number;
  receivedAt?: number;
  deliveredAt?: number;
  result?: { sequence: number; status: 'completed' | 'blocked'; summary: string; createdAt: number };
}

export interface WrittenRemark {
  author?: string;
  text?: string;
  /** Default: where the review begins. */
  url?: string;
  quote?: string;
  picture?: string;
  form?: string;
}

export const newId = () => randomBytes(24).toString('hex');

export const roundsOf = (account: Account): ReviewRound[] => (account.reviews ??= []);

export const personOf = ({ people }: ReviewRound, id: string) =>
  people.find(({ userId }) => userId === id)?.displayName ?? '';

/** The round to which an invitation leads, or led. */
export function invitedTo({ accounts }: ServiceData, token: string) {
  for (const account of accounts) {
    for (const round of roundsOf(account)) {
      const open = round.state === 'active' && round.invitations.includes(token);
      if (open || round.invitations.concat(round.endedInvitations).includes(token)) return { account, round, open };
    }
  }
  return undefined;
}

export function close(round: ReviewRound): void {
  round.state = 'closed';
  round.endedInvitations.push(...round.invitations.splice(0));
}

/** The site that covers a page; without sites, whether the page lies where the review takes place. */
export function siteOf(round: ReviewRound, url: string): string | boolean {
  if (round.sites.length) return round.sites.find((site) => matchesSite(url, parseSite(site))) ?? false;
  const { origin, pathname } = new URL(url);
  const place = placeOf(round);
  const prefix = place.pathname.replace(/\/$/, '');
  return origin === place.origin && (pathname === prefix || pathname.startsWith(`${prefix}/`));
}

const placeOf = ({ startUrl, pathPrefix }: ReviewRound) =>
  Object.assign(new URL(startUrl), { pathname: pathPrefix, search: '', hash: '' });

/** Where reviewers begin: the review's start page itself may lie outside of it. */
export const firstPage = (round: ReviewRound): string =>
  siteOf(round, round.startUrl) === false ? placeOf(round).href : round.startUrl;

/** Puts down what somebody says, or, with the id of an earlier remark, says in its place. */
export function leaveRemark(round: ReviewRound, written: WrittenRemark, earlier?: string): Remark {
  const author = written.author?.trim() ?? '';
  const text = written.text?.trim() ?? '';
  const quote = written.quote?.trim() ?? '';
  const url = written.url?.trim() || firstPage(round);
  check(author && author.length <= 80, 'name_required');
  check(text && text.length <= 8000, 'text_required');
  check(quote.length <= 2000, 'quote_too_long');
  check(URL.canParse(url) && url.length <= 2048 && siteOf(round, url) !== false, 'page_outside_review');

  let person = round.people.find(({ displayName }) => displayName === author);
  if (!person) round.people.push((person = { userId: newId(), displayName: author }));
  const now = Date.now();
  const known = round.remarks.find(({ id }) => id === earlier);
  check(known || !earlier, 'feedback_not_found', 404);
  const remark: Remark = {
    ...{ id: known?.id ?? newId(), revision: (known?.revision ?? 0) + 1, actorId: person.userId },
    ...{ text, quote, url, picture: written.picture, form: written.form },
    ...{ createdAt: known?.createdAt ?? now, updatedAt: now },
  };
  if (known) round.remarks.splice(round.remarks.indexOf(known), 1, remark);
  else round.remarks.push(remark);
  return remark;
}
