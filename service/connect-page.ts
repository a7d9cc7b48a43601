import type { Answer } from './http.js';
import { escaped, page } from './page.js';
import type { Account } from './store.js';

export function connectPage(request: string, computer: string, user: Account['user']): Answer {
  return page(
    200,
    'Log in to Tavirn',
    `<p>${computer ? `<b>${escaped(computer)}</b> would like` : 'A computer would like'} to receive your feedback.</p>
    <form method="post" action="/connect">
      <input type="hidden" name="request" value="${escaped(request)}">
      <button name="decision" value="allow" autofocus>Continue as ${escaped(user.name)}</button>
      <button name="decision" value="deny" class="quiet">Not now</button>
    </form>`,
  );
}

export const expiredPage = () =>
  page(410, 'This login has expired', '<p>Start it again in Tavirn. It opens a fresh page for you.</p>');

export const connectedPage = () => page(200, 'Connected', '<p>Return to Tavirn to continue.</p>');

export const refusedPage = () =>
  page(200, 'Not connected', '<p>Nothing has changed. Return to Tavirn to try again.</p>');

/** One question of a platform, with all that was answered before it. */
export function stepPage(platform: string, question: string, answered: URLSearchParams): Answer {
  const earlier = [...answered]
    .filter(([name]) => name !== 'decision')
    .map(([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`);
  return page(
    200,
    platform,
    `<p><b>Tavirn</b> would like to receive the feedback that you get there.</p>
    <form method="post">
      ${earlier.join('')}${question}
      <button name="decision" value="allow">Allow</button>
      <button name="decision" value="deny" class="quiet" formnovalidate>Not now</button>
    </form>`,
    { style: choices },
  );
}

const choices = `
    fieldset { margin: 0 0 1.6rem; padding: 0; border: 0; }
    legend { margin-bottom: .4rem; padding: 0; font-weight: 600; }
    label { display: flex; gap: .6rem; padding: .25rem 0; }
    input { accent-color: var(--line); }`;
