import { randomBytes } from 'node:crypto';
import type { Answer } from './http.js';

export const escaped = (value: string) => value.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

interface Extras {
  /** CSS and a script on top of what every page has. */
  style?: string;
  script?: string;
  /** Seconds until the browser asks for the page again. */
  refresh?: number;
}

/** In the look of all pages that the service shows. `heading` and `content` are HTML. */
export function page(
  status: number,
  heading: string,
  content: string,
  { style = '', script, refresh }: Extras = {},
): Answer {
  const nonce = randomBytes(16).toString('base64');
  const policy = [
    "default-src 'none'",
    `style-src 'nonce-${nonce}'`,
    ...(script ? [`script-src 'nonce-${nonce}'`] : []),
    "img-src 'self'",
    // The form's answer leads on to the desktop's own port.
    "form-action 'self' http://127.0.0.1:*",
    "base-uri 'none'",
    "frame-ancestors 'none'",
  ];
  return {
    status,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      // Forms then say that they come from here.
      'referrer-policy': 'same-origin',
      'content-security-policy': policy.join('; '),
      ...(refresh && { refresh: String(refresh) }),
    },
    body: `<!doctype html>
<html lang="en">
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width">
  <title>${heading} · Tavirn</title>
  <style nonce="${nonce}">
    :root { color-scheme: light dark; --paper: #f1f4f0; --ink: #17211c; --soft: #5b665f; --line: #239a70; }
    @media (prefers-color-scheme: dark) { :root { --paper: #141a17; --ink: #edf2ee; --soft: #9ba8a0; --line: #4cc498; } }
    body { margin: 0; min-height: 100vh; display: grid; place-content: center; padding: 2rem; box-sizing: border-box;
      background: var(--paper); color: var(--ink); font: 1rem/1.6 system-ui, sans-serif; }
    main { max-width: 22rem; }
    h1 { margin: 0; font-size: 1.9rem; line-height: 1.2; letter-spacing: -.02em; }
    h1 + svg { display: block; margin: .3rem 0 1rem; stroke: var(--line); }
    p { margin: 0 0 1.6rem; color: var(--soft); }
    ul { margin: -.8rem 0 1.6rem; padding-left: 1.2rem; color: var(--soft); font-size: .9rem; overflow-wrap: anywhere; }
    b { color: var(--ink); font-weight: 600; }
    button { width: 100%; padding: .8rem; border: 0; border-radius: .6rem; font: inherit; font-weight: 600;
      background: var(--ink); color: var(--paper); cursor: pointer; }
    button:focus-visible { outline: 3px solid var(--line); outline-offset: 3px; }
    .quiet { margin-top: .4rem; background: none; color: var(--soft); font-weight: 400; }
    ${style}
  </style>
  <main>
    <h1>${heading}</h1>
    <svg width="150" height="10" fill="none" stroke-width="3" stroke-linecap="round" aria-hidden="true">
      <path d="M2 7C40 1 62 3 84 5s42 3 64-2"/>
    </svg>
    ${content}
  </main>
  ${script ? `<script nonce="${nonce}">${script}</script>` : ''}
</html>
`,
  };
}
