/*
 * Lets a program obtain an app by device authorization. It begins an attempt and receives two
 * codes, shows the address with the user code, and polls with the device code until somebody has
 * decided in the browser. Both sides meet in one map of attempts, which is held in memory and
 * shared by both brands. A decided attempt ends when the program has picked up the result.
 */
import { randomBytes } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import type { DocumentProvider } from '../../../app/lib/domain/sources/feishu/provider.js';
import { escaped, page } from '../../page.js';
import { check, json, readBody, type Answer } from '../../http.js';
import type { Visit } from '../index.js';
import type { Apps, OpenPlatformApp } from './apps.js';

type WantedApp = Pick<OpenPlatformApp, 'name' | 'scopes' | 'events'>;

/**
 * Stored under its user code. `device` is the other code, which only the program that began the
 * attempt is given.
 */
interface Attempt {
  device: string;
  /** Unix milliseconds. */
  until: number;
  /** Until somebody has decided. */
  decision?: OpenPlatformApp | 'denied';
  /** When it was last asked about, by host. */
  asked: Map<string, number>;
}

/**
 * Sent to the program as they stand, in seconds, so comparisons with Date.now() multiply by 1000.
 */
const seconds = { expires_in: 1800, interval: 5 };
const hex = (bytes: number) => randomBytes(bytes).toString('hex');

/** How a program on the user's computer gets an app of its own: it shows an address, and the user says yes there. */
export function createRegistrations(apps: Apps) {
  const attempts = new Map<string, Attempt>();
  const error = (name: string) => json(400, { error: name });

  function begin(host: string): Answer {
    const device_code = hex(24);
    const user_code = hex(4);
    attempts.set(user_code, { device: device_code, until: Date.now() + seconds.expires_in * 1000, asked: new Map() });
    const verification_uri = `https://${host}/oauth/v1/device`;
    const verification_uri_complete = `${verification_uri}?user_code=${user_code}`;
    return json(200, { device_code, user_code, verification_uri, verification_uri_complete, ...seconds });
  }

  function poll(device: string | null, brand: DocumentProvider): Answer {
    const [code, attempt] = [...attempts].find(([, one]) => one.device === device) ?? [];
    // Unknown, already collected and outdated codes all get the same answer.
    if (!code || !attempt || attempt.until < Date.now()) return error('expired_token');
    const { decision, asked } = attempt;
    // One second of slack: with an interval of 5, asking again after 4 seconds is fine and after 3
    // is too soon. A first question counts from 0 and so passes. The time is kept per brand, so a
    // program that turns to the other host isn't slowed down.
    const tooSoon = Date.now() - (asked.get(brand) ?? 0) < (seconds.interval - 1) * 1000;
    asked.set(brand, Date.now());
    if (tooSoon) return error('slow_down');
    if (!decision) return error('authorization_pending');
    // Asked at the wrong brand's host, it names only the right brand and keeps the attempt. An app
    // made on Lark but polled at Feishu gives `lark`, and the program can collect the secret
    // there.
    if (decision !== 'denied' && decision.brand !== brand) {
      return json(200, { user_info: { tenant_brand: decision.brand } });
    }
    // The secret is told once.
    attempts.delete(code);
    if (decision === 'denied') return error('access_denied');
    const user_info = { open_id: 'ou_mara', tenant_brand: brand };
    return json(200, { client_id: decision.id, client_secret: decision.secret, user_info });
  }

  // `addons` is gzipped JSON in base64url. The output limit makes gunzipSync throw instead of
  // unpacking a small parameter into a huge text.
  function wanted({ searchParams }: URL): WantedApp {
    const addons = gunzipSync(Buffer.from(searchParams.get('addons') ?? '', 'base64url'), { maxOutputLength: 65_536 });
    const { scopes, events } = JSON.parse(addons.toString()) as {
      scopes: { tenant: string[] };
      events: { items: { tenant: string[] } };
    };
    return { name: searchParams.get('name') ?? '', scopes: scopes.tenant, events: events.items.tenant };
  }

  /** What the code in the picture leads to. Whatever doesn't read pages, such as `curl`, says yes. */
  async function decide({ request, url }: Visit, brand: DocumentProvider): Promise<Answer> {
    const attempt = attempts.get(url.searchParams.get('user_code') ?? '');
    // A decision is final: opening the address again can't make a second app or change a refusal.
    if (!attempt || attempt.decision || attempt.until < Date.now()) {
      return page(410, 'This code has ended', '<p>Ask for a new one in Tavirn.</p>');
    }
    // Read before anything is decided, so unreadable addons throw and leave the attempt open.
    const app = wanted(url);
    const reads = request.headers.accept?.includes('text/html');
    // A browser that only opens the address gets the question. Its form has no action and so posts
    // back to the same address, with the code, name and addons still in the query.
    if (request.method === 'GET' && reads) return question(app, brand);
    const form = request.method === 'POST' ? new URLSearchParams(await readBody(request)) : undefined;
    // Only a posted form can refuse, and anything in it but `allow` does. Without a form, as with
    // `curl`, this is skipped and the app is made.
    if (form && form.get('decision') !== 'allow') {
      attempt.decision = 'denied';
      return page(200, 'Nothing was created', '<p>You can close this page.</p>');
    }
    attempt.decision = apps.make({ ...app, brand });
    return page(200, 'The app is ready', '<p>Return to Tavirn. It connects by itself in a few seconds.</p>');
  }

  // Called once per brand, while the attempts stay common to all the handlers it returns.
  return (brand: DocumentProvider) =>
    async (visit: Visit): Promise<Answer | undefined> => {
      const { request, url } = visit;
      if (url.pathname === '/oauth/v1/device') return decide(visit, brand);
      if (url.pathname !== '/oauth/v1/app/registration' || request.method !== 'POST') return undefined;
      const form = new URLSearchParams(await readBody(request));
      const action = form.get('action');
      check(action === 'begin' || action === 'poll', 'invalid_action');
      return action === 'begin' ? begin(url.host) : poll(form.get('device_code'), brand);
    };
}

/**
 * Name, scopes and events come from the address's query, so each is escaped before it goes into
 * the markup.
 */
function question({ name, scopes, events }: WantedApp, brand: DocumentProvider): Answer {
  const list = (entries: string[]) => entries.map((entry) => `<li>${escaped(entry)}</li>`).join('');
  return page(
    200,
    `Create the app ${escaped(name)}?`,
    `<p>On ${brand === 'lark' ? 'Lark' : 'Feishu'} it may use:</p>
    <ul>${list(scopes)}</ul>
    <p>It is told of:</p>
    <ul>${list(events)}</ul>
    <form method="post">
      <button name="decision" value="allow" autofocus>Create it</button>
      <button name="decision" value="deny" class="quiet">Not now</button>
    </form>`,
  );
}
