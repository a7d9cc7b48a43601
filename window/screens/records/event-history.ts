import { computed, onMounted, onUnmounted, reactive, ref, shallowRef, watch } from 'vue';
import { errorText } from '../../foundation/errors.js';
import { keepPlaceBelowTop, showAbove } from '../../foundation/keep-place.js';
import { localDays } from '../../foundation/local-days.js';
import { createJoinedRead } from '../../foundation/reads/joined-read.js';
import type { Store } from '../../foundation/store.js';
import { resumeCursor, type EventPage, type EventRow, type PageStart } from './event-pages.js';
import { createEventReader, noFilter, type Filter, type Pass } from './event-reader.js';

interface LoadOptions {
  reset?: boolean;
  force?: boolean;
  renew?: boolean;
  /** The page that is still shown. To turn from it, nobody waits for a service that has just kept them waiting. */
  from?: number;
}

const refreshEvery = 30_000;

/** The pages of the event history: what is asked for, what is shown, and what keeps it current. */
export function useEventHistory(store: Store, onRefresh: () => void) {
  const { state, collaboration, pageVisible } = store;
  const form = reactive({ ...noFilter });
  const filter = shallowRef<Filter>({ ...noFilter });
  const rows = shallowRef<readonly EventRow[]>([]);
  /** Rows that came while the page was looked at. */
  const arrived = shallowRef<ReadonlySet<string>>(new Set());
  const total = ref(0);
  const pageIndex = ref(0);
  const next = shallowRef<PageStart | null>(null);
  const loading = ref(false);
  /** What is shown belongs to another page or filter. */
  const outdated = ref(false);
  const error = ref('');
  const feedbackUnavailable = ref(false);
  const hasNews = ref(false);

  let mounted = false;
  let loads = 0;
  let starts: (PageStart | null)[] = [null];
  let firstPage = '';
  let refreshWanted = false;

  const isShown = () => mounted && pageVisible('records');

  const reader = createEventReader(store, { filter, pageIndex, isShown, answeredLate: () => refreshCloud() });

  function show(page: EventPage) {
    const known = new Set(rows.value.map(({ id }) => id));
    const change = () => {
      const fresh = outdated.value || !known.size ? [] : page.rows.filter(({ id }) => !known.has(id));
      arrived.value = new Set(fresh.map(({ id }) => id));
      rows.value = page.rows;
      total.value = page.total;
      next.value = page.next;
      outdated.value = false;
    };
    if (!pageIndex.value) firstPage = signature(page.rows);
    const moves = rows.value.some(({ id }, index) => id !== page.rows[index]?.id);
    if (outdated.value || !moves) change();
    else keepPlaceBelowTop(change);
  }

  async function load({ reset = false, force = false, renew = false, from }: LoadOptions = {}) {
    if (reset) {
      pageIndex.value = 0;
      starts = [null];
      hasNews.value = false;
      outdated.value = true;
      filter.value = { ...form, ...localDays(form) };
    }
    const own = (loads += 1);
    const isLatest = () => own === loads;
    const start = starts[pageIndex.value] ?? null;
    const reads: Pass['reads'] = new Map();
    loading.value = true;

    // What this computer knows comes first; the service may take its time.
    let complete = false;
    const quick = reader.build({ start, reads }).then(
      (page) => {
        if (!isLatest() || complete) return;
        showAbove(error, '');
        show(page);
      },
      () => {},
    );
    try {
      const feedback = from !== undefined && reader.serviceHangs ? undefined : { force };
      const page = await reader.build({ start, reads, renew, feedback });
      if (!isLatest()) return;
      complete = true;
      feedbackUnavailable.value = page.feedbackUnavailable || reader.serviceHangs;
      showAbove(error, '');
      show(page);
    } catch (failure) {
      complete = true;
      if (isLatest()) showAbove(error, errorText(failure));
      if (isLatest() && from !== undefined) {
        pageIndex.value = from;
        outdated.value = false;
      }
    }
    await quick;
    if (!isLatest()) return;
    loading.value = false;
    if (refreshWanted) refresh();
  }

  const background = createJoinedRead({
    // A load overtakes it.
    generation: () => loads,
    async pass(current) {
      const reads: Pass['reads'] = new Map();
      const start = starts[pageIndex.value] ?? null;
      const [page, first] = await Promise.all([
        reader.build({ start, reads, renew: true }),
        pageIndex.value ? reader.build({ start: null, reads }) : undefined,
      ]);
      if (!current()) return;
      // Only now there is what the failed read was to bring.
      if (outdated.value || !rows.value.length) showAbove(error, '');
      show(page);
      if (first && signature(first.rows) !== firstPage) keepPlaceBelowTop(() => (hasNews.value = true));
    },
  });

  /** Something has changed. Failures are silent: what is shown stays. */
  function refresh() {
    refreshWanted = loading.value;
    if (!isShown()) return;
    onRefresh();
    if (!loading.value) void background.request(true).catch(() => {});
  }

  function refreshCloud() {
    if (isShown() && reader.feedbackApplies()) void load({ renew: true });
  }

  const currentFeedback = () => {
    const start = starts[pageIndex.value];
    return reader.feedbackRequest(start ? resumeCursor(start.feedback) : '');
  };

  function turn(by: 1 | -1) {
    const from = pageIndex.value;
    if (by === 1) starts[from + 1] = next.value;
    pageIndex.value += by;
    outdated.value = true;
    return load({ from });
  }

  let timer: ReturnType<typeof setInterval> | undefined;
  onMounted(() => {
    mounted = true;
    void load();
    timer = setInterval(refresh, refreshEvery);
  });
  onUnmounted(() => {
    mounted = false;
    loads += 1;
    clearInterval(timer);
  });
  watch(
    () => state.version,
    () => {
      rows.value = [];
      total.value = 0;
      next.value = null;
      feedbackUnavailable.value = false;
      void load({ reset: true });
    },
  );
  watch(
    () => state.capabilities.browserReviewVersion,
    () => {
      if (isShown()) void load();
    },
  );

  return {
    form,
    filtered: computed(() => Object.values(form).some(Boolean)),
    rows,
    arrived,
    total,
    pageIndex,
    next,
    loading,
    outdated,
    error,
    feedbackUnavailable,
    hasNews,
    load,
    refresh,
    turn,
    clear() {
      Object.assign(form, noFilter);
      return load({ reset: true });
    },
    /** What the shell calls. */
    handle: {
      refresh: () => (isShown() ? load({ force: true, renew: true }) : undefined),
      refreshCloud,
      resume() {
        const due = reader.feedbackApplies() && (feedbackUnavailable.value || collaboration.due(currentFeedback()));
        if (due) refreshCloud();
        else refresh();
      },
      fallback() {
        if (reader.feedbackApplies() && collaboration.fallbackDue(currentFeedback())) refreshCloud();
      },
    },
  };
}

const signature = (rows: readonly EventRow[]) =>
  rows.map(({ id, updated_at: updated }) => `${id}:${updated}`).join('|');
