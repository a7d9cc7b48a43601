/*
 * Turns loosely typed reminder input into checked values, and throws a Failure with a code when a
 * rule is broken. New settings and stored policies share one shape check, and a stored policy
 * stays enabled only with a single enabled target. A destination becomes an address with a masked
 * label, and hashes serve as keys for it. What depends on the platform, such as its display name
 * and API origin, is looked up through the provider.
 */
import { Failure } from '../../contracts/failure.js';
import type {
  ReminderInput,
  ReminderPolicy,
  ReminderProfile,
  ReminderProvider,
  ReminderSettings,
  ReminderTarget,
} from '../../contracts/reception/reminders.js';
import { sha256 } from '../facts.js';
import { isHex } from '../ids.js';
import { larkProvider } from '../sources/feishu/provider.js';

export const personForm = /^ou_[a-zA-Z0-9_-]{1,128}$/;
export const groupForm = /^oc_[a-zA-Z0-9_-]{1,128}$/;
const emailForm = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/;
export const longestEmail = 254;
const longestName = 64;

export const emptyPolicy = (): ReminderPolicy => ({ version: 1, enabled: false, scope: 'record', targets: [] });
export const providerName = (provider: ReminderProvider) => larkProvider(provider).name;

/**
 * A target without a provider counts as feishu. The default covers only undefined, so null is
 * refused.
 */
export function providerOf({ provider = 'feishu' }: { provider?: unknown }): ReminderProvider {
  if (provider !== 'feishu' && provider !== 'lark') throw new Failure('invalid_notification_provider');
  return provider;
}

const isSettings = ({ enabled, scope, template }: ReminderSettings) =>
  typeof enabled === 'boolean' &&
  (scope === 'record' || scope === 'all') &&
  (template === undefined || template === 'detail' || template === 'compact');

export function checkedSettings(
  settings: ReminderSettings | undefined,
): Pick<ReminderPolicy, 'enabled' | 'scope'> & Pick<ReminderPolicy, 'template'> {
  if (!settings || !isSettings(settings)) throw new Failure('invalid_notification_policy');
  const { enabled, scope, template } = settings;
  // The template key is left out when none was chosen, rather than set to undefined.
  return { enabled: enabled!, scope: scope!, ...(template && { template }) };
}

/** A stored policy. Nothing is sent while it isn't clear to whom. */
export function checkedPolicy(value: unknown): ReminderPolicy {
  const policy = (value ?? {}) as ReminderPolicy;
  const isNamed = (target: ReminderTarget | null) =>
    isHex(target?.id, 64) && (!target.credentialRef || isHex(target.credentialRef, 64));
  const valid =
    policy.version === 1 && isSettings(policy) && Array.isArray(policy.targets) && policy.targets.every(isNamed);
  if (!valid) throw new Failure('invalid_notification_policy');
  // This runs after the shape check, which proves that targets is an array. A bad provider fails
  // with its own code.
  policy.targets.forEach(providerOf);
  const [only, ...more] = policy.targets;
  // No target or several don't refuse the policy but switch it off: two enabled targets still give
  // enabled false.
  return { ...policy, enabled: policy.enabled && only?.enabled === true && more.length === 0 };
}

/** A given text without the blanks around it; the empty text when there is none. */
export function textField(value: unknown, longest: number, code: string): string {
  if (value === undefined || value === null || value === '') return '';
  // The length is measured before trimming, and control characters such as tabs are refused even
  // at the ends.
  const valid = typeof value === 'string' && value.length <= longest && value.trim() !== '' && !/\p{Cc}/u.test(value);
  if (!valid) throw new Failure(code);
  return value.trim();
}

/** The account's own app, when its secret is still there. */
export function ownApp(profile: ReminderProfile, provider: ReminderProvider, appId: unknown) {
  const app = profile[provider];
  return app?.secret && app.appId === appId ? app : undefined;
}

export const isAvailable = (profile: ReminderProfile, target: Pick<ReminderTarget, 'kind' | 'provider' | 'appId'>) =>
  target.kind !== 'existing' || ownApp(profile, providerOf(target), target.appId) !== undefined;

export function destinationKey(target: Pick<ReminderTarget, 'provider' | 'appId' | 'receiver' | 'address'>): string {
  const { provider, appId, receiver, address } = target;
  // The NUL between the parts keeps "ab", "c" apart from "a", "bc". Only lark adds a prefix, so a
  // target with no provider and one with feishu share a key.
  return sha256([...(provider === 'lark' ? ['lark'] : []), appId, receiver, address].join('\0'));
}

export interface Destination {
  receiver: NonNullable<ReminderTarget['receiver']>;
  address: string;
  location: string;
}

/** The person that the input names, or nothing where it names nobody. */
export function namedDestination(input: ReminderInput, provider: ReminderProvider): Destination | undefined {
  const { email, openId, choice } = input;
  if (email !== undefined) {
    const address = textField(email, longestEmail, 'invalid_notification_email');
    // An empty email fails here, since textField gives back the empty text, while an empty openId
    // below just names nobody.
    if (!emailForm.test(address) || choice || openId) throw new Failure('invalid_notification_email');
    return { receiver: 'email', address, location: maskedEmail(address, address.indexOf('@')) };
  }
  if (!openId) return undefined;
  if (typeof openId !== 'string' || !personForm.test(openId) || choice) {
    throw new Failure('invalid_notification_recipient');
  }
  const location = `${providerName(provider)}人员 · 尾号 ${openId.slice(-4)}`;
  return { receiver: 'open_id', address: openId, location };
}

export const maskedEmail = (email: string, at: number) =>
  `邮箱 ${email.slice(0, 1)}***${email.slice(at)}`.slice(0, longestName);
export const maskedMobile = (mobile: string) => `手机尾号 ${mobile.replace(/\D/g, '').slice(-4)}`;

/** A group's bot: whoever knows its address can write there, so it stays with the credential. */
export function checkedWebhook(address: string, provider: ReminderProvider): { key: string } {
  const origin = larkProvider(provider).api;
  const path = address.startsWith(origin) ? address.slice(origin.length) : '';
  // An address with another origin leaves an empty path and fails too. The pattern begins at the
  // slash after the origin, so a longer host that merely starts with the origin doesn't match.
  if (!/^\/open-apis\/bot\/v2\/hook\/[\w-]{16,160}$/.test(path)) throw new Failure('invalid_notification_webhook');
  return { key: sha256(address) };
}
