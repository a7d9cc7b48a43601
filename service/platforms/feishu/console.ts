import { commentEvent, registrationScopes } from '../../../app/lib/domain/sources/feishu/app-access.js';
import { documentProviders, larkProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import { check, readBody, type Answer } from '../../http.js';
import { escaped, page } from '../../page.js';
import type { Store } from '../../store.js';
import type { Site } from '../index.js';
import type { Apps, OpenPlatformApp } from './apps.js';
import { findPeople, sendMessages } from './messages.js';
import { people } from './people.js';

const explanations: Record<string, string> = {
  [findPeople]: 'Find people by email address or phone number',
  [sendMessages]: 'Send messages as the app',
};

const style = `
    main { max-width: 30rem; }
    h2 { margin: 2rem 0 .4rem; font-size: 1rem; }
    a { color: inherit; text-underline-offset: .2em; }
    p, ul, dl { margin: 0 0 1rem; }
    ul { padding: 0; list-style: none; }
    dt { color: var(--soft); }
    dd { margin: 0 0 .6rem; font-family: ui-monospace, monospace; overflow-wrap: anywhere; }
    label { display: block; margin: .4rem 0; }
    input:not([type=checkbox]) { width: 100%; box-sizing: border-box; margin-bottom: .6rem; padding: .7rem;
      border: 1px solid var(--soft); border-radius: .6rem; background: none; color: inherit; font: inherit; }
    article { margin: .6rem 0; padding: .8rem 1rem; border: 1px solid var(--soft); border-radius: .6rem;
      white-space: pre-wrap; overflow-wrap: anywhere; }`;

/** Where people make apps for Feishu or Lark, permit them things, and see what they have written. */
export function createConsole({ data }: Store, { apps, make }: Apps): Site {
  const nameOf = (id: string) => people.find((person) => person.id === id)?.name ?? id;

  function listPage(brand: OpenPlatformApp['brand'], root: string): Answer {
    const own = Object.values(apps).filter((app) => app.brand === brand);
    const entries = own.map(({ id, name }) => `<li><a href="${root}/${id}">${escaped(name)}</a></li>`);
    const form = `<form method="post"><input name="name" value="Reminders" maxlength="60" required aria-label="Name">
      <button>Make an app</button></form>`;
    return page(200, 'Your apps', `<ul>${entries.join('')}</ul>${form}`, { style });
  }

  function appPage({ id, name, secret, scopes, brand }: OpenPlatformApp, root: string): Answer {
    const boxes = registrationScopes(brand).map((scope) => {
      const ticked = scopes.includes(scope) ? ' checked' : '';
      const text = explanations[scope] ? ` ${explanations[scope]}` : '';
      return `<label><input type="checkbox" name="scope" value="${scope}"${ticked}> <code>${scope}</code>${text}</label>`;
    });
    const sent = (data.messages ?? []).filter((message) => message.app === id).reverse();
    const messages = sent.map(
      ({ to, title, lines }) => `<article><b>${escaped(title)}</b>\n${escaped(lines.join('\n'))}
<small>To ${escaped(nameOf(to))}</small></article>`,
    );
    const reachable = people.map((person) => `<li>${person.name}: ${person.email}, ${person.mobile}</li>`);
    return page(
      200,
      escaped(name),
      `<p><a href="${root}">All apps</a></p>
      <dl><dt>App ID</dt><dd>${id}</dd><dt>App Secret</dt><dd>${secret}</dd></dl>
      <h2>Permissions</h2><form method="post">${boxes.join('')}<button>Save</button></form>
      <h2>People it can write to</h2><ul>${reachable.join('')}</ul>
      <h2>Messages</h2>${messages.join('') || '<p>None has arrived yet.</p>'}`,
      { style },
    );
  }

  return async ({ request, url, root }) => {
    const [path, id = ''] = /^\/app(?:\/(\w+)(?:\/event)?)?$/.exec(url.pathname) ?? [];
    const brand = documentProviders.find((one) => larkProvider(one).api === url.origin);
    const app = Object.values(apps).find((one) => one.id === id && one.brand === brand);
    if (!path || !brand || (id && !app)) return undefined;
    const home = `${root}/${url.host}/app`;
    if (request.method !== 'POST') return app ? appPage(app, home) : listPage(brand, home);

    // A form on somebody's web page may not change anything here.
    check(request.headers['sec-fetch-site'] !== 'cross-site', 'forbidden', 403);
    const form = new URLSearchParams(await readBody(request));
    if (app) app.scopes = form.getAll('scope');
    const wanted = { scopes: [], events: [commentEvent] };
    const next = app ?? make({ name: form.get('name')?.trim() || 'Reminders', brand, ...wanted });
    return { status: 303, headers: { location: `${home}/${next.id}`, 'cache-control': 'no-store' }, body: '' };
  };
}
