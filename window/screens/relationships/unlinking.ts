import { computed, ref, shallowRef } from 'vue';
import { errorText } from '../../foundation/errors.js';
import type { Store } from '../../foundation/store.js';

export interface UnlinkTarget {
  scope: 'conversation' | 'artifact';
  id: string;
}

/** Ends a relationship for good, once the user has confirmed it. */
export function useUnlinking({ api, state }: Store, done: (target: UnlinkTarget) => Promise<unknown>) {
  const target = shallowRef<(UnlinkTarget & { revision: number }) | null>(null);
  const busy = ref(false);
  const error = ref('');
  const notice = ref('');

  async function confirm() {
    const own = target.value;
    if (!own || busy.value) return;
    const isCurrent = () => target.value === own && state.status.authorizationRevision === own.revision;
    busy.value = true;
    error.value = '';
    try {
      const { scope, id, revision } = own;
      const what = scope === 'conversation' ? { conversation_id: id } : { id };
      await api.relationships({ action: 'delete', ...what, confirm: true, authorization_revision: revision });
      if (isCurrent()) {
        target.value = null;
        notice.value = '关联已解除，后续消息不会再投送到原对话。';
        void done(own);
      }
    } catch (failure) {
      if (isCurrent()) error.value = errorText(failure);
    }
    busy.value = false;
  }

  return {
    target: computed<UnlinkTarget | null>(() => target.value),
    busy,
    error,
    notice,
    ask(scope: UnlinkTarget['scope'], id: string) {
      target.value = { scope, id, revision: state.status.authorizationRevision ?? 0 };
      error.value = '';
    },
    cancel() {
      if (!busy.value) target.value = null;
    },
    reset() {
      target.value = null;
      notice.value = '';
    },
    confirm,
  };
}
