import { onScopeDispose, ref, shallowRef } from 'vue';
import type { ReminderChoice } from '../../../app/lib/contracts/reception/reminders.js';
import { errorCode } from '../../foundation/errors.js';

/** How long the main process remembers whom it found. */
const choiceLife = 15 * 60_000;

export type Contact = { email: string } | { mobile: string };

/** An e-mail address or a phone number, or nothing while the text is neither. */
export function contactOf(text: string): Contact | undefined {
  const entered = text.trim();
  if (/^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(entered)) return { email: entered };
  const mobile = entered.replace(/[\s()-]/g, '');
  return /^\+?[1-9]\d{6,14}$/.test(mobile) ? { mobile } : undefined;
}

/** Finds a person. Whatever is asked or cleared later wins over an answer that is still on its way. */
export function useRecipientLookup() {
  const found = shallowRef<ReminderChoice | null>(null);
  const chosen = ref('');
  const error = ref('');
  const looking = ref(false);
  let latest = 0;
  let expiry: ReturnType<typeof setTimeout> | undefined;

  function clear() {
    latest += 1;
    clearTimeout(expiry);
    found.value = null;
    chosen.value = '';
    error.value = '';
    looking.value = false;
  }

  function expire() {
    clear();
    error.value = 'notification_recipient_expired';
  }

  async function look(ask: () => Promise<ReminderChoice>) {
    clear();
    const own = latest;
    looking.value = true;
    try {
      const answer = await ask();
      if (own !== latest) return;
      if (!answer.token || typeof answer.name !== 'string') throw new Error('notification_operation_failed');
      found.value = answer;
      expiry = setTimeout(expire, Math.max(0, (answer.expiresAt || Date.now() + choiceLife) - Date.now()));
    } catch (failure) {
      if (own === latest) error.value = errorCode(failure);
    } finally {
      if (own === latest) looking.value = false;
    }
  }

  onScopeDispose(clear);
  return { found, chosen, error, looking, clear, look };
}
