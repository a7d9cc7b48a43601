import type { Answer } from '../http.js';
import { escaped, page } from '../page.js';
import { largestPicture, type Pictures } from './pictures.js';
import { firstPage, newId, personOf, type Remark, type ReviewRound, type WrittenRemark } from './rounds.js';

const style = `
    main { width: min(34rem, 100vw - 4rem); max-width: none; }
    form { display: grid; gap: 1.1rem; }
    label { display: grid; gap: .3rem; font-weight: 600; }
    small { color: var(--soft); font-size: .85rem; font-weight: 400; }
    input, textarea { box-sizing: border-box; width: 100%; padding: .65rem .75rem; border: 1px solid var(--soft);
      border-radius: .5rem; background: none; color: inherit; font: inherit; font-weight: 400; }
    textarea { resize: vertical; }
    :is(input, textarea, a):focus-visible { outline: 3px solid var(--line); outline-offset: 2px; }
    a { color: inherit; text-underline-offset: .2em; }
    .problem { border-left: 3px solid #c0471f; padding-left: .8rem; color: var(--ink); }
    article { padding: 1.3rem 0; border-top: 1px solid color-mix(in srgb, var(--soft) 40%, transparent); }
    svg + article { padding-top: .3rem; border: 0; }
    article p { margin: .2rem 0; color: var(--ink); white-space: pre-line; overflow-wrap: anywhere; }
    article small { overflow-wrap: anywhere; }
    article + p { margin-top: 1rem; }
    blockquote { margin: .4rem 0; padding-left: .8rem; border-left: 2px solid var(--soft); color: var(--soft); }
    img { display: block; max-width: 100%; max-height: 20rem; margin: .6rem 0; border-radius: .5rem; }
    .answer { margin: .6rem 0 0 .2rem; padding: 0 0 .1rem 1.1rem; border: solid var(--line); border-width: 0 0 0 2px;
      border-bottom-left-radius: .8rem; }`;

const problems: Record<string, string> = {
  name_required: 'Please say who you are, in at most 80 characters.',
  text_required: 'Please say what should change, in at most 8,000 characters.',
  quote_too_long: 'Please quote at most 2,000 characters of the page.',
  page_outside_review: 'That page doesn’t belong to this review.',
  picture_unsuitable: `The picture has to be a PNG, JPEG, WebP or GIF of at most ${largestPicture / 1024 / 1024} MB.`,
};

const websiteOf = ({ startUrl }: ReviewRound) => escaped(new URL(startUrl).host);
const results = ({ id }: ReviewRound) => `<a href="/collaborate/${id}">All feedback and answers</a>`;

export const unknownPage = () =>
  page(404, 'Nothing is here', '<p>Perhaps the link is incomplete. Ask for it again where you got it.</p>');

export const endedPage = (round: ReviewRound) =>
  page(
    410,
    'This invitation has ended',
    `<p>The review was closed. What was said before is still being handled.</p><p>${results(round)}</p>`,
    { style },
  );

export function joinPage(round: ReviewRound, invitation: string, written: WrittenRemark = {}, problem = ''): Answer {
  const value = (text = '') => escaped(text);
  const action = `/collaborate/join?invite=${escaped(invitation)}`;
  return page(
    problem ? 400 : 200,
    `What would you change on ${websiteOf(round)}?`,
    `<p>An AI agent looks after this website. It reads what you write, and answers here.</p>
    ${problem && `<p class="problem" role="alert">${escaped(problems[problem] ?? 'Please look at what you wrote.')}</p>`}
    <form method="post" action="${action}" enctype="multipart/form-data">
      <input type="hidden" name="form" value="${newId()}">
      <label>Your name
        <input name="author" required autocomplete="name" value="${value(written.author)}"></label>
      <label>Page
        <input name="url" type="url" required value="${value(written.url ?? firstPage(round))}"></label>
      <label>What it says there <small>If it is about certain words</small>
        <input name="quote" value="${value(written.quote)}"></label>
      <label>What should change
        <textarea name="text" rows="4" required>${value(written.text)}</textarea></label>
      <label>Picture <small>If you have one</small>
        <input name="picture" type="file" accept="image/png,image/jpeg,image/webp,image/gif"></label>
      <button>Send</button>
    </form>`,
    { style },
  );
}

/** Asks for itself again until it is done: after a "Not done" the agent may still come to an end. */
export function remarkPage(round: ReviewRound, remark: Remark, pictures: Pictures, invitation: string): Answer {
  const again = `<a href="/collaborate/join?invite=${escaped(invitation)}">Say something else</a> · `;
  return page(
    200,
    remark.result ? 'Here is the answer' : 'Thank you',
    `${shown(round, remark, pictures)}<p>${invitation && again}${results(round)}</p>`,
    { style, refresh: isDone(remark) ? undefined : remark.result ? 10 : 3 },
  );
}

export function resultsPage(round: ReviewRound, pictures: Pictures): Answer {
  const remarks = [...round.remarks].reverse().map((remark) => shown(round, remark, pictures));
  return page(
    200,
    `What people say about ${websiteOf(round)}`,
    remarks.join('') || '<p>Nobody has said anything yet.</p>',
    { style, refresh: round.remarks.every(isDone) ? undefined : 10 },
  );
}

/** The browser extension's part in the application's question whether it is there. A fetch would be refused. */
export const installPage = () =>
  page(
    200,
    'The browser extension',
    '<p>This local service has none: reviewers write on the page to which their invitation leads.</p>',
    {
      script: `
    const { port, state } = Object.fromEntries(new URLSearchParams(location.hash.slice(1)));
    const code = new URLSearchParams(location.search).get('version') ?? 'missing';
    if (/^\\d{1,5}$/.test(port) && state) {
      location.replace('http://127.0.0.1:' + port + '/tavirn/browser-check?' + new URLSearchParams({ state, code }));
    }`,
    },
  );

function shown(round: ReviewRound, remark: Remark, pictures: Pictures): string {
  const { actorId, text, quote, url, picture } = remark;
  return `<article>
      <b>${escaped(personOf(round, actorId))}</b> <small>${escaped(url)}</small>
      ${quote && `<blockquote>${escaped(quote)}</blockquote>`}
      <p>${escaped(text)}</p>
      ${picture ? `<img src="${pictures.link(picture).localUrl}" alt="What was attached">` : ''}
      ${progress(remark)}
    </article>`;
}

const isDone = ({ result }: Remark) => result?.status === 'completed';

function progress({ receivedAt, deliveredAt, result }: Remark): string {
  if (result) {
    const state = result.status === 'completed' ? 'Done' : 'Not done';
    const answer = result.summary || 'Its conversation no longer exists.';
    return `<div class="answer"><small>${state}</small><p>${escaped(answer)}</p></div>`;
  }
  if (deliveredAt) return '<small>The agent is working on it.</small>';
  return `<small>${receivedAt ? 'It has come to the agent’s computer.' : 'It waits for the agent’s computer.'}</small>`;
}
