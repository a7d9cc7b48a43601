import type { Round, RoundState } from '../../../app/lib/contracts/sources/reviews.js';
import { localize } from '../../foundation/translation.js';

/** Paused rounds and those that the service no longer knows are over, too. */
export const stateLabels: Record<RoundState, string> = {
  active: '进行中',
  paused: '已关闭',
  closed: '已关闭',
  missing: '已关闭',
  draft: '草稿',
};

const untitled = '未命名协作';

/** What a round is called. Titles that the service made up from the start page say nothing. */
export function collaborationTitle({ title = '', startUrl = '' }: Pick<Round, 'title' | 'startUrl'>): string {
  const name = title.trim();
  if (!name) return localize(untitled);
  if (!URL.canParse(startUrl)) return name;
  const { href, origin, hostname, host } = new URL(startUrl);
  return [href, origin, hostname, host, 'Untitled collaboration', untitled].includes(name) ? localize(untitled) : name;
}

/** The hosts of a round's sites. What can't be read is shown as it was typed. */
export function siteHosts({ sites = [], startUrl = '' }: Pick<Round, 'sites' | 'startUrl'>): string[] {
  const hosts = (sites.length ? sites : [startUrl]).filter(Boolean).map((site) => {
    const address = /^https?:\/\//i.test(site) ? site : `https://${site}`;
    return URL.canParse(address) ? new URL(address).host : site;
  });
  return [...new Set(hosts)];
}
