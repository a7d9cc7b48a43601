/*
 * Turns what the user entered into a recipient, and a recipient into a target with its credential.
 * `lookup` and `groups` ask the platform and hand out tokens in place of addresses, and `build`
 * later trades such a token for the address behind it. The choices live in memory, bound to
 * folder, provider and app. Secrets left blank are taken from the stored credential if the old
 * target fits. Nothing here writes to disk: the caller saves what `build` returns and then calls
 * `forget`.
 */
import { randomBytes } from 'node:crypto';
import { Failure } from '../../../contracts/failure.js';
import type {
  ReminderChoice,
  ReminderCredential,
  ReminderInput,
  ReminderPolicy,
  ReminderProfile,
  ReminderProvider,
  ReminderTarget,
} from '../../../contracts/reception/reminders.js';
import {
  checkedWebhook,
  destinationKey,
  groupForm,
  longestEmail,
  maskedEmail,
  maskedMobile,
  namedDestination,
  ownApp,
  personForm,
  providerName,
  providerOf,
  textField,
  type Destination,
} from '../../../domain/reception/reminder-rules.js';
import { appForm } from '../../../domain/sources/feishu/provider.js';
import type { RunReminder } from '../../../host/reception/notification-process.js';
import type { ReminderFiles } from '../../../host/reception/reminder-files.js';

interface Dependencies {
  files: Pick<ReminderFiles, 'readCredential'>;
  run: RunReminder;
  now(): number;
}

/** Where an action takes place. */
export interface ReminderPlace {
  folder: string;
  profile: ReminderProfile;
}

/**
 * What a token stands for. Folder, provider and app are kept with the address so that the token
 * can be refused in any other place.
 */
interface Choice extends Destination {
  folder: string;
  provider: ReminderProvider;
  appId: string;
  time: number;
}

interface SendingApp {
  provider: ReminderProvider;
  appId: string;
  secret: string;
}

/**
 * In milliseconds: 15 × 60,000 = 900,000.
 */
const choiceLife = 15 * 60_000;
const mostChoices = 500;
/**
 * 32 random bytes give 64 hex digits, the length that the actions demand of an id.
 */
export const newID = () => randomBytes(32).toString('hex');

/** Finds people and groups that reminders can go to, and makes a target of what the user entered. */
export function createReminderTargets({ files, run, now }: Dependencies) {
  const choices = new Map<string, Choice>();

  async function sendingApp(
    { folder, profile }: ReminderPlace,
    input: ReminderInput,
    old: ReminderTarget | undefined,
  ): Promise<SendingApp> {
    const provider = providerOf(input);
    const { kind, appId } = input;
    // The account's own app brings its secret from the profile, and a secret in the input is not
    // looked at.
    if (kind === 'existing') {
      const app = ownApp(profile, provider, appId);
      if (!app) throw new Failure('notification_credentials_missing');
      return { provider, appId: app.appId, secret: app.secret };
    }
    const valid = kind === 'app' && typeof appId === 'string' && appForm.test(appId);
    if (!valid) throw new Failure('invalid_notification_app');
    const given = textField(input.secret, 256, 'invalid_notification_secret');
    if (given) return { provider, appId, secret: given };
    // A blank secret means the stored one, but just for the same app at the same provider.
    // Otherwise the secret of one app would be sent with the id of another.
    const same = old?.kind === 'app' && providerOf(old) === provider && old.appId === appId;
    const stored = same ? await files.readCredential(folder, profile, old) : null;
    if (!stored || !('secret' in stored)) throw new Failure('notification_credentials_missing');
    return { provider, appId, secret: stored.secret };
  }

  /** What the Bridge gets to ask a platform with. */
  const asking = ({ provider, appId, secret }: SendingApp) => ({
    target: { id: 'query', appId, provider },
    credentials: { query: { secret } },
  });

  function offer(folder: string, { provider, appId }: SendingApp, found: Destination): ReminderChoice {
    const time = now();
    const token = newID();
    choices.set(token, { ...found, folder, provider, appId, time });
    // A Map keeps the order of insertion, so its first key is the oldest choice. The 501st offer
    // pushes out the first, even if its time is not up.
    if (choices.size > mostChoices) choices.delete(choices.keys().next().value!);
    return { token, name: found.location, expiresAt: time + choiceLife };
  }

  async function destination(
    { folder }: ReminderPlace,
    input: ReminderInput,
    { provider, appId }: SendingApp,
    old: ReminderTarget | undefined,
  ): Promise<Destination> {
    // An address given by hand goes first, then a choice, then the recipient of the old target.
    const named = namedDestination(input, provider);
    if (named) return named;
    const choice = choices.get(String(input.choice));
    const fits = choice?.folder === folder && choice.provider === provider && choice.appId === appId;
    // The life ends at the exact limit: after 899,999 ms a choice still counts, after 900,000 ms
    // it does not.
    if (fits && now() - choice.time < choiceLife) return choice;
    // The old recipient is kept only if no token was sent. An expired token must fail here, or the
    // user would save the former recipient while believing to have picked a new one.
    const kept = !input.choice && old?.receiver && providerOf(old) === provider && old.appId === appId;
    if (!kept) throw new Failure('notification_recipient_required');
    return { receiver: old.receiver!, address: old.address!, location: old.location };
  }

  async function botTarget(
    { folder, profile }: ReminderPlace,
    input: ReminderInput,
    old: ReminderTarget | undefined,
  ): Promise<{ place: Partial<ReminderTarget>; credential: ReminderCredential }> {
    const provider = providerOf(input);
    const given = textField(input.webhook, 256, 'invalid_notification_webhook');
    const same = old?.kind === 'webhook' && providerOf(old) === provider;
    // The stored credential is read only if the webhook is blank or `signing` was not sent. An
    // empty `signing` is an answer of its own and removes the stored one.
    const needed = !given || input.signing === undefined;
    const stored = same && needed ? await files.readCredential(folder, profile, old) : null;
    const known = stored && 'webhook' in stored ? stored : undefined;
    const webhook = given || known?.webhook || '';
    const signing = input.signing === undefined ? (known?.signing ?? '') : input.signing;
    return {
      place: {
        ...checkedWebhook(webhook, provider),
        location: '机器人所在群',
        prefix: textField(input.prefix, 60, 'invalid_notification_prefix'),
      },
      credential: { webhook, signing: textField(signing, 256, 'invalid_notification_secret') },
    };
  }

  async function personTarget(place: ReminderPlace, input: ReminderInput, old: ReminderTarget | undefined) {
    const app = await sendingApp(place, input, old);
    const { receiver, address, location } = await destination(place, input, app, old);
    const { provider, appId, secret } = app;
    const found = { appId, receiver, address, location, key: destinationKey({ provider, appId, receiver, address }) };
    const same = old && old.kind === input.kind && providerOf(old) === provider && old.appId === appId;
    // With the same app and no new secret there is nothing new to verify, so renaming a target
    // works without asking the platform. A different recipient of that app is not verified either.
    const known = same && !input.secret;
    if (!known) {
      // This id merely ties the target to its secret for the check. The saved target gets its id
      // in `build`.
      const id = newID();
      const target = { id, kind: input.kind, provider, enabled: true, ...found };
      await run('verify', { target, credentials: { [id]: { secret } } });
    }
    return { place: found, credential: { secret } };
  }

  return {
    async lookup(place: ReminderPlace, input: ReminderInput, old?: ReminderTarget): Promise<ReminderChoice> {
      const app = await sendingApp(place, input, old);
      const mobile = textField(input.mobile, 64, 'invalid_mobile');
      const email = textField(input.email, longestEmail, 'invalid_notification_email');
      // Exactly one of the two must be given. Both or neither is refused before the platform is
      // asked.
      if (Boolean(mobile) === Boolean(email)) throw new Failure('invalid_notification_contact');
      await run('verify', asking(app));
      const found = (await run('lookup', { ...asking(app), mobile, email, cursor: '' })) as { id?: unknown } | null;
      const address = found?.id;
      if (typeof address !== 'string' || !personForm.test(address)) throw new Failure('invalid_notification_recipient');
      // The choice carries a masked form for display, while the full address stays in the map
      // behind the token.
      const location = email ? maskedEmail(email, email.lastIndexOf('@')) : maskedMobile(mobile);
      return offer(place.folder, app, { receiver: 'open_id', address, location });
    },

    async groups(place: ReminderPlace, input: ReminderInput, old?: ReminderTarget) {
      const app = await sendingApp(place, input, old);
      const cursor = textField(input.cursor, 1024, 'invalid_notification_input');
      const answer = (await run('groups', { ...asking(app), mobile: '', email: '', cursor })) as {
        items?: { id?: unknown; name?: unknown }[];
        cursor?: string;
      };
      // Entries whose id does not look like a group are dropped rather than failing the whole
      // page.
      const groups = (answer.items ?? []).filter(({ id }) => typeof id === 'string' && groupForm.test(id));
      const items = groups.map(({ id, name }) => {
        const location = typeof name === 'string' && name ? name : `${providerName(app.provider)}群`;
        // Every group on the page gets its own token, so listing groups again adds new choices and
        // leaves the earlier ones valid until they expire or are pushed out.
        return offer(place.folder, app, { receiver: 'chat_id', address: id as string, location });
      });
      return { items, cursor: answer.cursor ?? '' };
    },

    /** The target as it is to be saved. Nothing has been written yet. */
    async build(
      place: ReminderPlace,
      input: ReminderInput,
      { targets }: ReminderPolicy,
      old?: ReminderTarget,
    ): Promise<{ target: ReminderTarget; credential: ReminderCredential }> {
      // A policy may hold one target. With one present, the input must name it as the one to
      // replace. With two, even that is refused until one is removed.
      if (targets.length > 1 || (targets.length === 1 && !old)) throw new Failure('notification_target_limit');
      const provider = providerOf(input);
      const { kind } = input;
      if (input.locale !== undefined && !['en', 'zh-CN', 'account'].includes(input.locale)) {
        throw new Failure('invalid_locale');
      }
      const bot = kind === 'webhook';
      const { place: found, credential } = await (bot ? botTarget : personTarget)(place, input, old);
      const { key, location, receiver } = found as ReminderTarget;
      // The order is the language entered, then that of the old target. An old target without one
      // counts as `zh-CN`, a new one as `account`.
      const chosen = input.locale ?? old?.locale ?? (old ? 'zh-CN' : 'account');
      const group = bot || receiver === 'chat_id';
      const name = textField(input.name, 64, 'invalid_notification_name');
      // A person always follows the account, and a group for which `account` was chosen gets `en`.
      // A blank name keeps the old name if the destination is the same, otherwise the location
      // serves as name. The credential reference is new on each save, which is how the caller
      // notices that the old file can go.
      const target: ReminderTarget = {
        id: newID(),
        kind: kind!,
        provider,
        enabled: true,
        ...found,
        key,
        location,
        locale: !group ? 'account' : chosen === 'account' ? 'en' : chosen,
        name: name || (old?.key === key ? old.name : location),
        ...(kind !== 'existing' && { credentialRef: newID() }),
      };
      if (targets.some((other) => other !== old && other.key === key))
        throw new Failure('notification_duplicate_target');
      // The same destination and kind keep the id, so earlier results still belong to the target.
      // The last test is kept too, unless the prefix changed or a secret or `signing` was sent,
      // since it would then speak of other settings.
      if (old?.key === key && old.kind === kind) {
        target.id = old.id;
        const untouched = old.prefix === target.prefix && !input.secret && input.signing === undefined;
        if (old.test && untouched) target.test = old.test;
      }
      return { target, credential };
    },

    /** A choice is good for one target. */
    forget: (input: ReminderInput) => void choices.delete(String(input.choice)),
  };
}
