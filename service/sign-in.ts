/*
 * Signs a computer in through the browser, in steps that share two maps held in memory. The
 * authorize route checks the request and files an attempt under a random name. The browser's
 * decision turns that attempt into a grant and leads back to the computer's callback with a code.
 * The token route trades the code, together with the verifier behind the challenge, for a key that
 * goes into the store's data. Attempts and grants are lost on a restart; a computer then has to
 * start over.
 */
import { createHash, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { connectPage, expiredPage } from './connect-page.js';
import { check, readBody, type Answer, type Routes } from './http.js';
import { checkTime, verifyProof } from './proofs.js';
import type { Account, Device, Key, Store } from './store.js';

interface Attempt {
  challenge: string;
  state: string;
  redirectUri: string;
  label: string;
  /** The routes that this computer proved to hold. */
  devices: Device[];
  /**
   * In milliseconds, like `Date.now()`. An entry is already void in the millisecond it names.
   */
  until: number;
}

/**
 * The account is fixed when the browser decides, so a later change of visitor doesn't change whose
 * key comes out.
 */
interface Grant extends Attempt {
  account: string;
}

const lifetime = 10 * 60 * 1000;
/**
 * The pattern lets ports up to 99999 through, so `URL.canParse` has to follow it: 70000 matches
 * here but doesn't parse.
 */
const callback = /^http:\/\/127\.0\.0\.1:[1-9]\d{0,4}\/tavirn\/callback$/;

export function createSignIn({ data }: Store) {
  const attempts = new Map<string, Attempt>();
  const grants = new Map<string, Grant>();

  /** Each is good once. */
  function take<Entry extends Attempt>(from: Map<string, Entry>, name: string | null | undefined): Entry | undefined {
    const entry = from.get(name ?? '');
    // Deleted before the time is looked at, so an expired entry goes too and a second call finds
    // nothing.
    from.delete(name ?? '');
    return entry && entry.until > Date.now() ? entry : undefined;
  }

  // An unknown device, or one without a public key, is passed over. A known one with a bad proof
  // fails the whole request. The challenge ties a proof to this one sign-in.
  function provenDevices(proofs: unknown, challenge: string): Device[] {
    check(Array.isArray(proofs) && proofs.length <= 10, 'invalid_device_proofs');
    return proofs.flatMap((given: any) => {
      const known = data.devices.filter(({ id, publicKey }) => publicKey && id === given?.device);
      return known.filter((device) => {
        const claims = verifyProof(given.proof, device.publicKey!, 'resume');
        checkTime(claims.time);
        const same = claims.device === device.id && claims.space === given.space && claims.challenge === challenge;
        check(same, 'device_proof_invalid', 403);
        // A valid proof for another space or a revoked route isn't an error: the sign-in goes on
        // without that device.
        return claims.space === data.spaceId && !device.revoked;
      });
    });
  }

  function issueKey(account: Account, device?: string): string {
    const token = `tvn_${randomBytes(32).toString('base64url')}`;
    const credential = randomBytes(8).toString('hex');
    data.keys.push({ hash: hashKey(token), credential, account: account.user.id, device });
    return token;
  }

  /** Where the browser goes next. A decision uses the attempt up. */
  function decide(name: string | null, allow: boolean): Answer {
    const attempt = take(attempts, name);
    if (!attempt) return expiredPage();
    const target = new URL(attempt.redirectUri);
    target.searchParams.set('state', attempt.state);
    if (allow) {
      const code = randomBytes(24).toString('hex');
      // `until` comes after the spread, so the code gets ten minutes of its own, however old the
      // attempt was.
      grants.set(code, { ...attempt, account: data.visitor, until: Date.now() + lifetime });
      target.searchParams.set('code', code);
    } else {
      target.searchParams.set('error', 'access_denied');
    }
    return { status: 303, headers: { location: target.href, 'cache-control': 'no-store' }, body: '' };
  }

  return {
    issueKey,

    routes: {
      'POST /api/client/authorize': ({ data: input, origin }) => {
        const { challenge, deviceProofs = [], state, redirectUri, label = '' } = input;
        // 43 characters are the 32 bytes of a SHA-256 in base64url without padding.
        check(/^[\w-]{43}$/.test(challenge), 'invalid_challenge');
        check(/^[0-9a-f]{48}$/.test(state), 'invalid_state');
        check(callback.test(redirectUri) && URL.canParse(redirectUri), 'invalid_redirect_uri');
        check(typeof label === 'string' && label.length <= 255, 'invalid_label');
        const devices = provenDevices(deviceProofs, challenge);
        const name = randomBytes(16).toString('hex');
        attempts.set(name, { challenge, state, redirectUri, label, devices, until: Date.now() + lifetime });
        return { authorizationUrl: `${origin}/connect?request=${name}` };
      },

      'POST /api/client/token': ({ data: { code, verifier } }) => {
        // Taken before the verifier is checked, so a wrong verifier uses the code up as well.
        const grant = take(grants, code);
        check(grant, 'invalid_grant');
        check(typeof verifier === 'string' && sha256(verifier, 'base64url') === grant.challenge, 'invalid_grant');
        const account = data.accounts.find(({ user, deleted }) => user.id === grant.account && !deleted);
        check(account, 'invalid_grant');
        const device = grant.devices.find(({ account: owner }) => owner === account.user.id)?.id;
        // The resumed computer doesn't count against itself. With a limit of 1 and a key for
        // device A, proving A leaves 0 others and passes; without the proof there is 1, and 1 < 1
        // fails.
        const others = computers(data.keys, account).filter((computer) => computer !== device);
        check(others.length < (account.deviceLimit ?? Infinity), 'device_limit_exceeded', 409);
        return { token: issueKey(account, device) };
      },
    } satisfies Routes<OpenCall>,

    /** The page in the browser. Whatever doesn't read pages, such as `curl -L`, is taken straight back. */
    async page(request: IncomingMessage, query: URLSearchParams): Promise<Answer> {
      if (request.method === 'POST') {
        const form = new URLSearchParams(await readBody(request));
        return decide(form.get('request'), form.get('decision') === 'allow');
      }
      const name = query.get('request') ?? '';
      if (!request.headers.accept?.includes('text/html')) return decide(name, true);
      // Only looked up, not taken, so that reloading the page leaves the attempt usable.
      const attempt = attempts.get(name);
      const account = data.accounts.find(({ user }) => user.id === data.visitor);
      return attempt && attempt.until > Date.now() && account
        ? connectPage(name, attempt.label, account.user)
        : expiredPage();
    },
  };
}

export interface OpenCall {
  data: any;
  /** As the caller addressed the service. */
  origin: string;
}

/** A key that hasn't bound a device yet takes no place. */
const computers = (keys: Key[], account: Account) => [
  ...new Set(keys.flatMap((key) => (key.account === account.user.id && key.device ? [key.device] : []))),
];

export const hashKey = (key: string) => sha256(key, 'hex');

const sha256 = (text: string, form: 'hex' | 'base64url') => createHash('sha256').update(text).digest(form);
