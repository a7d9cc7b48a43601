/*
 * Registers a new app on the platform by a device code. A caller runs begin, shows the user the
 * verification address, and then calls poll again and again, each time with the pending
 * registration that the last call returned, until it gives credentials or throws. The client keeps
 * no registration itself: deadline, interval and the accounts to ask next travel in that object.
 * Both brands start at Feishu's accounts, and poll moves to Lark's when the answer names that
 * brand.
 */
import { gzipSync } from 'node:zlib';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, PlatformApp } from '../../../contracts/profile.js';
import type { PendingRegistration } from '../../../contracts/sources/receiver-apps.js';
import type { Now } from '../../../contracts/time.js';
import { str } from '../../../domain/facts.js';
import { parseJSON } from '../../../domain/json.js';
import { commentEvent, registrationScopes } from '../../../domain/sources/feishu/app-access.js';
import { receiverAppPreset } from '../../../domain/sources/feishu/app-preset.js';
import { larkProvider, type DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import { requestText, type Fetcher } from '../../../infrastructure/http.js';
import { isAppId } from './open-api.js';

type Pending = Frozen<PendingRegistration>;
export type PollResult = { pending: Pending } | { credentials: PlatformApp & { openId: string } };

/** One for each brand, raised whenever a new app asks for other rights. */
const versions = { feishu: 6, lark: 7 };
/**
 * In seconds; a longer lifetime offered by the platform is cut to it.
 */
const longestWait = 1800;
/** As the platform's page expects it of a program. */
const source = 'node-sdk/tavirn';

const unavailable = () => new Failure('feishu_registration_unavailable');
const invalid = () => new Failure('feishu_registration_invalid');
const expired = () => new Failure('feishu_registration_expired');
const otherBrand = () => new Failure('feishu_brand_not_supported');

/**
 * A registration without a provider counts as Feishu's. Raising a brand's version makes its stored
 * registrations fail here, and poll then reports them as expired.
 */
const isOurs = ({ version, provider = 'feishu' }: Pending, brand: DocumentProvider) =>
  version === versions[brand] && provider === brand;

/** Makes an app for the user: a program asks for a code, the user says yes to it on the platform. */
export function createRegistrationClient(fetcher: Fetcher, clock: Now) {
  async function send(brand: DocumentProvider, form: Record<string, string>, signal: AbortSignal): Promise<any> {
    const address = `${larkProvider(brand).accounts}/oauth/v1/app/registration`;
    const exchange = { method: 'POST', body: new URLSearchParams(form), signal };
    const limits = { fetcher, timeout: 20_000, maxBytes: 65_536, tooLarge: 'feishu_registration_invalid' };
    const { response, text } = await requestText(address, exchange, limits).catch((error: unknown) => {
      // If the caller aborted, its own reason is thrown, not a failure of the registration.
      signal.throwIfAborted();
      throw error instanceof Failure ? error : unavailable();
    });
    const answer = parseJSON(text) as Record<string, unknown> | null | undefined;
    if (!answer || typeof answer !== 'object') throw invalid();
    // An error status alone is no failure: the platform answers 400 with "authorization_pending"
    // while the user hasn't decided, and poll has to see that. Only one without an error field,
    // such as a bare 502, ends here.
    if (!response.ok && !answer.error) throw unavailable();
    return answer;
  }

  async function begin(signal: AbortSignal, provider: DocumentProvider): Promise<PendingRegistration> {
    larkProvider(provider);
    // Taken before the request, so that the time it takes counts against the code's lifetime.
    const started = clock();
    const answer = await send(
      'feishu',
      {
        action: 'begin',
        archetype: 'PersonalAgent',
        auth_method: 'client_secret',
        request_user_info: 'open_id tenant_brand',
      },
      signal,
    );
    const { error, device_code: deviceCode, user_code: userCode } = answer;
    if (error || !isFilled(deviceCode) || !isFilled(userCode)) throw unavailable();
    // Either spelling is taken. If both are missing, Number gives NaN, which isn't above 0, and
    // 600 seconds apply.
    const lifetime = Number(answer.expire_in || answer.expires_in);
    const interval = Number(answer.interval) || 5;
    return {
      version: versions[provider],
      pollProvider: 'feishu',
      provider,
      deviceCode,
      verificationURL: confirmationPage(answer, provider),
      expiresAt: started + Math.min(lifetime > 0 ? lifetime : 600, longestWait) * 1000,
      interval: Math.max(5, interval),
      nextPoll: 0,
    };
  }

  // Asks once whether the user has agreed. The result is either a pending registration, which must
  // replace the caller's, or the credentials; refusal, expiry and another brand are thrown.
  async function poll(
    pending: Pending,
    signal: AbortSignal,
    now: number,
    provider: DocumentProvider,
  ): Promise<PollResult> {
    larkProvider(provider);
    const { pollProvider = 'feishu', deviceCode, interval } = pending;
    // Written as a negation so that a missing or NaN deadline counts as expired too.
    if (!isOurs(pending, provider) || !deviceCode || !(pending.expiresAt > now)) throw expired();
    // Feishu's accounts may be asked for either brand, Lark's just for a Lark registration.
    if (pollProvider !== 'feishu' && (pollProvider !== 'lark' || provider === 'feishu')) throw invalid();
    // Too early: the same object goes back and nothing is sent.
    if (pending.nextPoll > now) return { pending };

    const answer = await send(pollProvider, { action: 'poll', device_code: deviceCode }, signal);
    const { error, client_id: appId, client_secret: secret, user_info } = answer;
    const brand: unknown = user_info?.tenant_brand;
    if (brand && brand !== provider) throw otherBrand();
    // The company's own accounts have the rest.
    if (pollProvider !== provider && brand === provider) {
      // Resetting nextPoll lets the second request go out at once. It can't repeat, as
      // pollProvider then equals provider.
      return poll({ ...pending, pollProvider: provider, nextPoll: 0 }, signal, now, provider);
    }
    const after = (seconds: number) => now + seconds * 1000;
    switch (error) {
      case 'slow_down':
        // An interval of 5 becomes 10, and the next poll is due in 10 seconds. From 60 the wait is
        // 65, but 60 is what is stored.
        return { pending: { ...pending, interval: Math.min(interval + 5, 60), nextPoll: after(interval + 5) } };
      case 'access_denied':
        throw new Failure('feishu_registration_denied');
      case 'expired_token':
      case 'invalid_grant':
        throw expired();
    }
    // An answer with neither an error nor a complete app also means waiting, not failure.
    if (error === 'authorization_pending' || (!error && (!appId || !secret))) {
      return { pending: { ...pending, nextPoll: after(interval) } };
    }
    // Reached when Feishu's accounts hand over an app for a Lark registration without naming the
    // brand, since a named one would have led to Lark's accounts above.
    if (pollProvider !== provider) throw otherBrand();
    if (error || !isAppId(appId) || typeof secret !== 'string') throw invalid();
    return { credentials: { appId, secret, openId: str(user_info?.open_id) } };
  }

  return {
    begin,
    poll,
    public: (pending: Pending | null | undefined, provider: DocumentProvider) =>
      publicRegistration(pending, provider, clock()),
  };
}

export type RegistrationClient = ReturnType<typeof createRegistrationClient>;

/** What the window may know of it. */
function publicRegistration(pending: Pending | null | undefined, provider: DocumentProvider, now: number) {
  // None, an older version or another brand's all look alike from outside: nothing pending and
  // nothing expired. The device code is left out of each answer.
  if (!pending || !isOurs(pending, provider)) return { pending: false, expired: false };
  const { verificationURL, expiresAt } = pending;
  return expiresAt > now ? { pending: true, verificationURL, expiresAt } : { pending: false, expired: true };
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The platform's page, told what the app is called and what it needs. */
function confirmationPage(answer: Record<string, unknown>, provider: DocumentProvider): string {
  const { verification_uri_complete: complete, verification_uri: plain, user_code } = answer;
  const given = complete || plain;
  if (!isFilled(given) || !URL.canParse(given)) throw invalid();
  const url = new URL(given);
  // Comparing host rather than hostname includes the port, so "accounts.feishu.cn:444" finds no
  // place. The name found is kept to pick the matching host of the wanted brand below.
  const place = (['api', 'accounts'] as const).find((name) => new URL(larkProvider()[name]).host === url.host);
  if (!place || url.protocol !== 'https:' || url.username || url.password) throw invalid();
  // The code was issued by Feishu's accounts, but a Lark user is sent to Lark's page:
  // accounts.feishu.cn becomes accounts.larksuite.com, with path and query kept.
  url.host = new URL(larkProvider(provider)[place]).host;

  const { searchParams } = url;
  // The complete address is used as given; the plain one needs the code added.
  if (!complete) searchParams.set('user_code', user_code as string);
  const told = { from: 'sdk', source, tp: 'sdk', createOnly: 'true', ...receiverAppPreset, addons: addOns(provider) };
  searchParams.delete('clientID');
  // set replaces a parameter of the same name that the platform's address already had, so ours win
  // and none appears twice.
  for (const [name, value] of Object.entries(told)) searchParams.set(name, value);
  return url.href;
}

function addOns(provider: DocumentProvider): string {
  const wanted = {
    preset: false,
    scopes: { tenant: registrationScopes(provider) },
    events: { items: { tenant: [commentEvent] } },
  };
  // base64url has no "+", "/" or "=", so the compressed JSON goes into the query without being
  // escaped.
  return gzipSync(JSON.stringify(wanted)).toString('base64url');
}
