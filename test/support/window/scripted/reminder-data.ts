/*
 * Keeps the reminder settings of the scripted account in one status object, which is replaced, not
 * changed in place, so answers given earlier stay as they were. Apart from a lookup, each action
 * returns the whole status after its change.
 */
import type { ReminderInput, ReminderStatus } from '../../../../app/lib/contracts/reception/reminders.js';

type Target = ReminderStatus['targets'][number];

export const reminderTarget: Target = {
  id: '1'.repeat(64),
  kind: 'existing',
  provider: 'feishu',
  enabled: true,
  appId: 'cli_a7f3c09be21d500c',
  receiver: 'open_id',
  name: '邮箱 m***@example.com',
  location: '邮箱 m***@example.com',
  locale: 'account',
  blocked: false,
  unavailable: false,
};

/** The reminders of the scripted account. Whom it looks for it finds. */
export function scriptedReminders() {
  let status: ReminderStatus = {
    enabled: false,
    scope: 'record',
    template: 'detail',
    targets: [],
    applications: [{ id: reminderTarget.appId!, provider: 'feishu', name: 'Tavirn', generated_name: false }],
    recent: [],
  };

  function answer({ action, settings, ...input }: ReminderInput) {
    // Settings may come nested or directly in the input. A field left out goes back to its default
    // here, not to the present value.
    const { enabled = false, scope = 'record', template = 'detail' } = settings ?? input;
    switch (action) {
      case 'lookup':
        return { token: 'found', name: reminderTarget.location, expiresAt: Date.now() + 900_000 };
      case 'save': {
        const { kind = 'existing', provider, appId } = input;
        // Replaces the whole list, so there is at most one target after a save.
        status = { ...status, enabled, scope, template, targets: [{ ...reminderTarget, kind, provider, appId }] };
        break;
      }
      case 'policy':
        status = { ...status, enabled, scope, template };
        break;
      case 'remove': {
        const targets = status.targets.filter(({ id }) => id !== input.id);
        // Removing the last target also turns reminders off; removing an unknown id changes
        // nothing.
        status = { ...status, targets, enabled: status.enabled && targets.length > 0 };
        break;
      }
      default:
    }
    return status;
  }

  return {
    answer,
    set: (patch: Partial<ReminderStatus>) => void (status = { ...status, ...patch }),
  };
}
