/*
 * Decides whether an address stands for news instead of a comment, and builds the item to deliver.
 * A "mailto:" address gives a mail even when no such Gmail is connected; other addresses count
 * only if a subscribed website has exactly that one. The result carries the reason for silence
 * beside the item, and undefined means that the address is no news.
 */
import type { CloudConnections } from './cloud.js';
import { settled } from './cloud.js';

interface News {
  source: 'collaboration' | 'gmail';
  /** Why it doesn't arrive. */
  unheard: string;
  item: { provider: string; [field: string]: unknown };
}

/** What is new in itself and no comment: a mail, for a "mailto:" address, or an article of a subscribed website. */
export function newsAt(connections: CloudConnections, url: string, text: string, author = 'Ana'): News | undefined {
  const { gmail, websub } = settled(connections);
  // Whole seconds, used both as the mail's time and, in hexadecimal, as its id in the link: 255
  // would become "ff".
  const now = Math.floor(Date.now() / 1000);
  if (url.startsWith('mailto:')) {
    const address = url.slice('mailto:'.length);
    const isOwn = gmail?.connected && gmail.email === address;
    return {
      source: 'gmail',
      unheard: !isOwn
        ? 'no such Gmail address is connected'
        : gmail.enabled
          ? ''
          : 'new mail is switched off under Integrations',
      item: {
        ...{ provider: 'gmail', intake: 'inbox', topic: 'message', event: 'gmail.message_received' },
        ...{ title: text, sender: author, occurred_at: now },
        url: `https://mail.google.com/mail/?authuser=${address}#inbox/${now.toString(16)}`,
      },
    };
  }
  // `canParse` keeps `new URL` from throwing on malformed input. Parsing also normalizes, so a
  // bare host gains its trailing slash before the comparison.
  const site = websub?.scopes?.find((scope) => URL.canParse(url) && scope.url === new URL(url).href);
  return (
    site && {
      source: 'collaboration',
      unheard: site.state === 'live' ? '' : 'the website isn’t being received now',
      item: {
        ...{ provider: 'websub', intake: 'inbox', topic: 'update', event: 'website.article_published' },
        ...{ title: text, url: site.url },
      },
    }
  );
}
