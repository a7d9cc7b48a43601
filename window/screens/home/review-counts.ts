import { onUnmounted, ref, watch } from 'vue';
import { useStore } from '../../foundation/store.js';
import { useVisiblePageRefresh } from '../../foundation/visible-page-refresh.js';

export interface ReviewCounts {
  active: number;
  total: number;
}

/** How many website reviews are open; nothing while they are switched off. */
export function useReviewCounts() {
  const { api, state } = useStore();
  const counts = ref<ReviewCounts | null>(null);
  let generation = 0;

  async function load() {
    const begun = ++generation;
    const { capabilities, status } = state;
    if (capabilities.browserReviewVersion !== 1 || !status.connected) return;
    const authorization_revision = status.authorizationRevision;
    const { enabled } = await api.browserReviews({ action: 'settings', authorization_revision });
    if (begun !== generation) return;
    if (!enabled) {
      counts.value = null;
      return;
    }
    counts.value ??= { active: 0, total: 0 };
    const answer = await api.browserReviews({ action: 'summaries', countsOnly: true, authorization_revision });
    if (begun === generation && Number.isFinite(answer.total)) counts.value = answer as ReviewCounts;
  }

  /** The numbers are a courtesy: a failure leaves the last ones. */
  const refresh = useVisiblePageRefresh('home', () => load().catch(() => {}), {
    concerned: (type) => type === 'collaboration.changed',
  });

  const scope = () => {
    const { authorizationRevision, deviceId, accountScope, baseURL } = state.status;
    return JSON.stringify([authorizationRevision, deviceId, accountScope, baseURL]);
  };
  watch([scope, () => state.status.connected], ([current, connected], [before]) => {
    generation += 1;
    if (current !== before || !connected) counts.value = null;
    refresh();
  });
  watch(
    () => state.capabilities.browserReviewVersion,
    () => {
      generation += 1;
      refresh();
    },
  );
  onUnmounted(() => (generation += 1));
  refresh();

  return { counts, refresh };
}
