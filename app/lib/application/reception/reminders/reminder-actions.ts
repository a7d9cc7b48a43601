/*
 * Carries out one user action on the reminder policy of a folder. `act` reads the policy, finds
 * the target the input names and then takes one of two ways: actions in `changes` compute the next
 * policy without waiting for anything, the others look things up, send a test or build a target
 * first. A new policy goes through `write`, which also clears away a credential that is no longer
 * referred to. Finding and building targets is left to one shared helper, which remembers offered
 * choices between a lookup and the save that uses them.
 */
import { codeOf, Failure } from '../../../contracts/failure.js';
import type {
  ReminderAnswer,
  ReminderInput,
  ReminderPolicy,
  ReminderProfile,
  ReminderProvider,
  ReminderTarget,
} from '../../../contracts/reception/reminders.js';
import type { Now } from '../../../contracts/time.js';
import { isHex } from '../../../domain/ids.js';
import { checkedSettings, emptyPolicy, isAvailable } from '../../../domain/reception/reminder-rules.js';
import type { RunReminder } from '../../../host/reception/notification-process.js';
import type { ReminderFiles } from '../../../host/reception/reminder-files.js';
import { reminderStatus } from './reminder-status.js';
import { createReminderTargets, type ReminderPlace } from './reminder-targets.js';

interface Dependencies {
  files: ReminderFiles;
  run: RunReminder;
  /** Whether messages of this folder are being sent. */
  sending(folder: string): boolean;
  applicationName(profile: ReminderProfile, provider: ReminderProvider): Promise<string | undefined>;
  now: Now;
}

/** What the user does with reminders. Each action reads the policy anew and writes it at most once. */
export function createReminderActions({ files, run, sending, applicationName, now }: Dependencies) {
  // Made once and not per action, because the tokens handed out by `lookup` and `groups` live in
  // its memory until a later `save`.
  const targets = createReminderTargets({ files, run, now });

  async function act(place: ReminderPlace, input: ReminderInput, guard: () => void): Promise<ReminderAnswer> {
    const { folder, profile } = place;
    guard();
    // Where no policy can be read, the action starts from an empty one, so a first `save` needs no
    // preparation here.
    const policy = files.readPolicy(folder) ?? emptyPolicy();
    // Shows the policy as read, unless a caller passes the one it has just written.
    const status = async (shown = policy) =>
      reminderStatus({
        policy: shown,
        profile,
        notices: await files.notices(folder),
        senderActive: sending(folder),
        applicationName,
      });
    const { action, id } = input;
    if (action === 'status') return status();
    const old = id === undefined ? undefined : policy.targets.find((target) => target.id === id);
    // No id is fine, as for a first `save`. A given id must have 64 hex digits and belong to a
    // target of the policy. For `delivery` the second part is waived, since a message may be
    // addressed to a target that has since been replaced.
    const named = id === undefined || (isHex(id, 64) && (old || action === 'delivery'));
    if (!named) throw new Failure('invalid_notification_target');

    async function write(next: ReminderPolicy) {
      guard();
      // The policy is written before the old credential is deleted. If writing fails, the policy
      // on disk still finds the credential it refers to.
      await files.writePolicy(folder, next);
      // The credential stays if the same target still has the same reference, as after `toggle`. A
      // `save` gives a new reference and `remove` drops the target, so in both cases the old one
      // is deleted. Targets of kind `existing` are left out because they have no credential of
      // their own.
      const kept = next.targets.some((target) => target.id === id && target.credentialRef === old?.credentialRef);
      if (old && old.kind !== 'existing' && !kept) await files.deleteCredential(folder, old);
    }

    const change = changes[action];
    if (change) {
      const next = change({ profile, policy, input, old });
      await write(next);
      return status(next);
    }
    switch (action) {
      case 'lookup':
        return targets.lookup(place, input, old);
      case 'groups':
        return targets.groups(place, input, old);
      case 'delivery':
        return resolveDelivery(folder, input);
      case 'test': {
        const target = needed(old);
        if (policy.targets.length > 1) throw new Failure('notification_target_limit');
        // The failure is held back until the result is in the policy. Thrown at once, it would
        // leave the target showing the result of an earlier test.
        const { failure, test } = await sendTest(place, policy, target);
        const next = { ...policy, targets: [{ ...target, test }] };
        await write(next);
        if (failure) throw failure;
        return status(next);
      }
      case 'save': {
        // Checked here as well as in `withSettings`, so that bad settings are refused before
        // `build` asks a platform anything.
        checkedSettings(input.settings);
        const { target, credential } = await targets.build(place, input, policy, old);
        // A named target is replaced in its place. Without one the list is just the new target,
        // which loses nothing because `build` refuses a second target.
        const list = old ? policy.targets.map((one) => (one === old ? target : one)) : [target];
        const next = withSettings(profile, { ...policy, targets: list }, input.settings);
        guard();
        // The credential comes before the policy, so that a written policy does not refer to one
        // that is not there yet. The choice is forgotten last, which lets the user repeat a save
        // that failed.
        if (target.credentialRef) await files.writeCredential(folder, target, credential);
        await write(next);
        targets.forget(input);
        return status(next);
      }
      default:
        throw new Failure('invalid_notification_action');
    }
  }

  async function resolveDelivery(folder: string, { event, id, outcome }: ReminderInput): Promise<{ ok: true }> {
    const valid = isHex(event, 64) && isHex(id, 64) && /^(retry|ack|fail)$/.test(String(outcome));
    if (!valid) throw new Failure('invalid_notification_delivery');
    await run('resolve', { dir: folder, event, target: { id }, outcome });
    return { ok: true };
  }

  async function sendTest({ folder, profile }: ReminderPlace, policy: ReminderPolicy, target: ReminderTarget) {
    const credential = await files.readCredential(folder, profile, target);
    if (!credential) throw new Failure('notification_credentials_missing');
    // A person is reminded in the account's language if the policy has one. Webhooks and group
    // chats use the language of the target.
    const person = target.kind !== 'webhook' && target.receiver !== 'chat_id';
    const locale = (person && policy.accountLocale) || target.locale;
    let failure: Error | undefined;
    try {
      await run('test', { dir: folder, target: { ...target, locale }, credentials: { [target.id]: credential } });
    } catch (error) {
      failure = error as Error;
    }
    const error = failure ? codeOf(failure) : '';
    // An unknown outcome is kept apart from a failure, because the message may have arrived. The
    // recorded time is in whole seconds, while `now()` gives milliseconds: 1999 becomes 1.
    const uncertain = /^(feishu|lark)_delivery_outcome_unknown$/.test(error);
    const status: NonNullable<ReminderTarget['test']>['status'] = uncertain ? 'uncertain' : error ? 'failed' : 'sent';
    return { failure, test: { status, error, updated: Math.floor(now() / 1000) } };
  }

  return act;
}

interface Change {
  profile: ReminderProfile;
  policy: ReminderPolicy;
  input: ReminderInput;
  /** The target that the input names. */
  old: ReminderTarget | undefined;
}

/** Actions that only make another policy of the one there is. */
const changes: Partial<Record<ReminderInput['action'], (change: Change) => ReminderPolicy>> = {
  // Here `enabled` and `scope` lie on the input itself, whereas `save` has them under `settings`.
  policy: ({ profile, policy, input }) => withSettings(profile, policy, input),
  toggle({ profile, policy, input: { enabled }, old }) {
    if (typeof enabled !== 'boolean') throw new Failure('invalid_notification_target');
    const changed = { ...needed(old), enabled };
    // Compares by identity, so `old` must be the object out of this very policy and not a copy.
    const targets = policy.targets.map((one) => (one === old ? changed : one));
    return withoutIdle(profile, { ...policy, targets });
  },
  remove({ profile, policy, old }) {
    const gone = needed(old);
    return withoutIdle(profile, { ...policy, targets: policy.targets.filter((target) => target !== gone) });
  },
};

function needed(target: ReminderTarget | undefined): ReminderTarget {
  if (!target) throw new Failure('invalid_notification_target');
  return target;
}

function withSettings(
  profile: ReminderProfile,
  policy: ReminderPolicy,
  given: ReminderInput['settings'],
): ReminderPolicy {
  // Switching off needs no target and returns early. Switching on needs exactly one, which must be
  // available and is itself switched on, even if `toggle` had turned it off before.
  const settings = checkedSettings(given);
  const next = { ...policy, ...settings };
  if (!settings.enabled) return next;
  const [only, ...more] = policy.targets;
  if (more.length > 0) throw new Failure('notification_target_limit');
  if (!only || !isAvailable(profile, only)) throw new Failure('notification_target_required');
  return { ...next, targets: [{ ...only, enabled: true }] };
}

/** Off once nobody is left to be reminded. */
function withoutIdle(profile: ReminderProfile, policy: ReminderPolicy): ReminderPolicy {
  const reachable = policy.targets.some((target) => target.enabled && isAvailable(profile, target));
  // This can turn the policy off but not on: enabling a target again under a policy that is off
  // leaves the policy off.
  return { ...policy, enabled: policy.enabled && reachable };
}
