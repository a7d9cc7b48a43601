/*
 * Builds the closing web page of an authorization as response headers and an HTML body, which the
 * caller has to send together. Status and locale pick the texts from two tables, the options
 * decide which script lines go in, and one nonce joins the policy in the headers to the inline
 * style and script. Called without options, it gives an English page for a failed authorization.
 * authorizationSuccessPage is the shorthand for a good end and asks the page to close itself.
 */
import { randomBytes } from 'node:crypto';
import type { DisplayLocale } from '../../contracts/profile.js';
import { authorizationReturn } from '../../domain/account/authorization-return.js';

export type ResultStatus = 'logged-in' | 'browser-checked' | 'canceled' | 'expired' | 'failed';

/**
 * Both keys are closed types, so a new status or display locale doesn't compile until it has its
 * texts here.
 */
const texts: Record<ResultStatus, Record<DisplayLocale, [heading: string, detail: string]>> = {
  'logged-in': {
    'zh-CN': ['已登录 Tavirn', '回到 Tavirn 继续。'],
    en: ['You’re signed in to Tavirn', 'Return to Tavirn to continue.'],
  },
  'browser-checked': {
    'zh-CN': ['已完成浏览器助手检查', '回到 Tavirn 查看检查结果。'],
    en: ['Browser Assistant check complete', 'Return to Tavirn to review the result.'],
  },
  canceled: {
    'zh-CN': ['已取消授权', '如果要继续，请回到 Tavirn 重新发起授权。'],
    en: ['Authorization canceled', 'To continue, start authorization again in Tavirn.'],
  },
  expired: {
    'zh-CN': ['授权链接已过期', '回到 Tavirn 重新发起授权。'],
    en: ['Authorization link expired', 'Start authorization again in Tavirn.'],
  },
  failed: {
    'zh-CN': ['Tavirn 授权未完成', '回到 Tavirn 重新发起登录。'],
    en: ['Tavirn authorization wasn’t completed', 'Return to Tavirn and try signing in again.'],
  },
};

const returnTexts: Record<DisplayLocale, [button: string, manual: string]> = {
  'zh-CN': ['打开 Tavirn', '也可以手动打开 Tavirn。'],
  en: ['Open Tavirn', 'You can also open Tavirn manually.'],
};

/**
 * Base64 lets the drawing sit in a quoted src attribute, where its own quotes and "#" would
 * otherwise need escaping.
 */
const logo = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><path fill="#20906c" d="M12 2h24a10 10 0 0 1 10 10v20a10 10 0
 0 1-10 10H22l-9 6v-6h-1A10 10 0 0 1 2 32V12A10 10 0 0 1 12 2z"/><path fill="none" stroke="#fff" stroke-width="5"
 stroke-linecap="round" d="M14 15h20M23 16v10c0 5 4 7 9 5"/></svg>`,
).toString('base64');

/**
 * Takes any value, so that a raw request parameter can be passed in. "zh", "ZH-tw" and "zh-CN"
 * give "zh-CN"; "zho", undefined and a list give "en".
 */
export const authorizationLocale = (locale: unknown): DisplayLocale =>
  typeof locale === 'string' && /^zh(-|$)/i.test(locale) ? 'zh-CN' : 'en';

interface ResultPageOptions {
  status?: ResultStatus;
  locale?: string;
  /** Offers the link back to the application. */
  openApp?: boolean;
  /** Closes itself unless it offers the link. */
  autoClose?: boolean;
  /** Takes the code out of the browser's address and history. */
  cleanURL?: boolean;
  /**
   * Must be new for each response, as the default is. A fixed value is useful only where the
   * output has to be predictable.
   */
  nonce?: string;
}

/** Where the browser stays at the end of an authorization. */
export function authorizationResultPage({
  status = 'failed',
  locale = 'en',
  openApp = false,
  autoClose = false,
  cleanURL = true,
  nonce = randomBytes(16).toString('base64'),
}: ResultPageOptions = {}): { headers: Record<string, string>; body: string } {
  const language = authorizationLocale(locale);
  const [heading, detail] = texts[status][language];
  const [button, manual] = returnTexts[language];
  // The second paragraph starts hidden. The script shows it on the first click, for the case that
  // the browser doesn't open the application.
  const link = `
    <a href="${authorizationReturn}">${button} <span aria-hidden="true">↗</span></a>
    <p role="status" hidden>${manual}</p>`;
  // Parts that don't apply are false and get filtered out. With cleanURL and openApp,
  // "/done?code=1" becomes "/done" and the click handler follows; openApp also suppresses
  // window.close(), or the link would vanish before anyone could use it. With all three off the
  // script is empty and its tag is left out.
  const script = [
    cleanURL && `history.replaceState(null, '', location.pathname);`,
    autoClose && !openApp && `window.close();`,
    openApp &&
      `document.querySelector('a').onclick = () => { document.querySelector('[role=status]').hidden = false; };`,
  ]
    .filter(Boolean)
    .join('\n');

  // The policy forbids everything by default and allows only what the body uses: the style and
  // script that carry this nonce, and the logo as a data: image. Anything added to the body, such
  // as a font or a style attribute, needs its own permission here.
  return {
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
      'x-robots-tag': 'noindex, nofollow',
      'content-security-policy': `default-src 'none'; script-src 'nonce-${nonce}'; style-src 'nonce-${nonce}'; img-src data:; base-uri 'none'; frame-ancestors 'none'; form-action 'none'`,
    },
    body: `<!doctype html>
<html lang="${language}">
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width">
  <title>${heading} · Tavirn</title>
  <style nonce="${nonce}">${style}</style>
  <main>
    <div><img src="data:image/svg+xml;base64,${logo}" width="32" height="32" alt=""> Tavirn</div>
    <h1>${heading}</h1>
    <p>${detail}</p>${openApp ? link : ''}
  </main>${script && `\n  <script nonce="${nonce}">${script}</script>`}
</html>
`,
  };
}

export const authorizationSuccessPage = (locale?: string, openApp?: boolean, status: ResultStatus = 'logged-in') =>
  authorizationResultPage({ status, locale, openApp, autoClose: true });

/**
 * Declared below its user, which works because the page function reads it only when called. A call
 * while this module is still loading would throw.
 */
const style = `
    :root { color-scheme: light dark; --paper: #f1f4f0; --ink: #17211c; --soft: #5b665f; }
    @media (prefers-color-scheme: dark) { :root { --paper: #141a17; --ink: #edf2ee; --soft: #9ba8a0; } }
    body { margin: 0; min-height: 100vh; display: grid; place-content: center; padding: 2rem; box-sizing: border-box;
      background: var(--paper); color: var(--ink); font: 1rem/1.6 system-ui, sans-serif; }
    main { max-width: 26rem; }
    div { display: flex; align-items: center; gap: .6rem; font-weight: 600; }
    h1 { margin: 1.6rem 0 .4rem; font-size: 1.9rem; line-height: 1.2; letter-spacing: -.02em; }
    p { margin: 0; color: var(--soft); }
    a { display: inline-block; margin: 1.6rem 0 .8rem; padding: .7rem 1.4rem; border-radius: .6rem; font-weight: 600;
      background: var(--ink); color: var(--paper); text-decoration: none; }
  `;
