import { computed, onUnmounted, ref, shallowRef, watch } from 'vue';
import type { EventLink } from '../../../app/lib/contracts/artifacts/relationship-views.js';
import type { ShownEvent, ShownResult } from '../../../app/lib/contracts/artifacts/event-views.js';
import { errorText } from '../../foundation/errors.js';
import type { Store } from '../../foundation/store.js';
import { targetStatusLabel } from '../../foundation/views/connections.js';
import { useVisiblePageRefresh } from '../../foundation/visible-page-refresh.js';

export type ResolutionOutcome = 'ack' | 'fail' | 'retry';

/** What the user has just settled still reads as uncertain for a moment. */
const mayChange = ({ status }: ShownResult) => /^(running|pending|uncertain)$/.test(status ?? '');

/** The event in the drawer, and what the user settles there. */
export function useEventDetail({ api, state, action, openDiagnostics }: Store, refreshRows: () => void) {
  const detail = shallowRef<ShownEvent | null>(null);
  /** Until the answer comes, the drawer shows what the row knows. */
  const complete = ref(false);
  const loading = ref(false);
  const error = ref('');
  const link = shallowRef<EventLink | null>(null);
  let reads = 0;
  let linkReads = 0;
  let linkedEvent = '';
  let preferredEntry = '';

  async function readLink() {
    const own = (linkReads += 1);
    if (!linkedEvent) return;
    const preferred = preferredEntry ? { entry_id: preferredEntry } : {};
    const answer = await api
      .relationships({ action: 'event-link', event_id: linkedEvent, ...preferred })
      .catch(() => undefined);
    if (own === linkReads) link.value = answer?.link ?? null;
  }

  function dropLink() {
    linkedEvent = '';
    linkReads += 1;
    link.value = null;
  }

  async function read() {
    const id = detail.value?.id;
    if (!id) return;
    const own = (reads += 1);
    loading.value = true;
    error.value = '';
    try {
      const { event, ...answer } = await api.api(`/api/v1/events/${encodeURIComponent(id)}`);
      if (own !== reads) return;
      // What is gone from the answer, such as an error that was mended, is gone from the drawer.
      detail.value = { ...event, ...answer, id };
      complete.value = true;
      linkedEvent = event.id;
      if (event.saved_signal) dropLink();
      else void readLink();
    } catch (failure) {
      if (own !== reads) return;
      dropLink();
      error.value = errorText(failure);
    }
    loading.value = false;
  }

  function close() {
    dropLink();
    preferredEntry = '';
    reads += 1;
    detail.value = null;
    loading.value = false;
    error.value = '';
  }

  function open(event: ShownEvent, entry = '') {
    if (!event.id) return;
    if (event.id !== detail.value?.id) {
      close();
      preferredEntry = entry;
      detail.value = event;
      complete.value = false;
    }
    void read();
  }

  async function resolve(target: ShownResult, outcome: ResolutionOutcome) {
    const { notification_event: event, notification_destination: destination } = target;
    await action(
      'resolve',
      async () => {
        if (event) await api.notifications({ action: 'delivery', event, id: destination, outcome });
        else await api.resolve(target.id!, outcome as 'ack' | 'fail');
        await read();
        refreshRows();
      },
      outcome === 'retry' ? '提醒已加入待发队列' : '已记录核查结果',
    );
  }

  function diagnose(target: ShownResult) {
    const task = target.id || detail.value?.id || '';
    const { wait_reason, last_error, updated_at: updated } = target;
    close();
    openDiagnostics({ task, result: { status: targetStatusLabel(target), error: wait_reason || last_error, updated } });
  }

  useVisiblePageRefresh('records', readLink, { concerned: (type) => type === 'relationships.changed' });
  onUnmounted(close);
  watch(() => state.version, close);

  return {
    detail,
    loading: computed(() => loading.value && !complete.value),
    retrying: loading,
    error,
    link,
    open,
    read,
    close,
    resolve,
    diagnose,
    /** What may still change is looked at with every refresh of the rows. */
    follow() {
      const targets = detail.value?.targets ?? [];
      if (!loading.value && !state.busy.resolve && targets.some(mayChange)) void read();
    },
  };
}
