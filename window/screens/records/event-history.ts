import { computed, onMounted, onUnmounted, reactive, ref, shallowRef, watch } from 'vue';
import type { ReviewFeedback, ReviewFeedbackPage } from '../../../app/lib/contracts/sources/reviews.js';
import { errorCode, errorText } from '../../foundation/errors.js';
import { keepPlaceBelowTop, showAbove } from '../../foundation/keep-place.js';
import { localDays } from '../../foundation/local-days.js';
import { createJoinedRead } from '../../foundation/reads/joined-read.js';
import { withReadDeadline } from '../../foundation/reads/read-deadline.js';
import type { Store } from '../../foundation/store.js';
import {
  buildEventPage,
  pageSize,
  resumeCursor,
  type EventPage,
  type EventRow,
  type PageStart,
  type Stream,
  type StreamPage,
} from './event-pages.js';

export const noFilter = { q: '', platform: '', target: '', status: '', from: '', to: '' };
type Filter = typeof noFilter;

interface Pass {
  start: PageStart | null;
  /** Reads of this computer that the passes of one action share, by path. */
  reads: Map<string, Promise<StreamPage>>;
  renew?: boolean;
  /** Reads the feedback too; without it, only what is kept of it counts. */
  feedback?: { force: boolean };
}

interface LoadOptions {
  reset?: boolean;
  force?: boolean;
  renew?: boolean;
  /** The page that is still shown. To turn from it, nobody waits for a service that has just kept them waiting. */
  from?: number;
}

const localTime = 10_000;
const feedbackTime = 5000;
const refreshEvery = 30_000;

/** The pages of the event history: what is asked for, what is shown, and what keeps it current. */
export function useEventHistory({ api, state, collaboration, pageVisible }: Store, onRefresh: () => void) {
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
  let serviceHangs = false;

  const isShown = () => mounted && pageVisible('records');

  const feedbackApplies = () =>
    ['', 'browser'].includes(filter.value.platform) &&
    ['', 'openclaw'].includes(filter.value.target) &&
    state.capabilities.browserReviewVersion === 1 &&
    typeof api.browserReviews === 'function';

  const feedbackRequest = (cursor: string) => ({
    ...filter.value,
    action: 'events',
    cursor,
    authorization_revision: state.status.authorizationRevision,
  });

  function localPath(cursor: string) {
    const query = new URLSearchParams({ limit: String(pageSize), include_saved: '1' });
    for (const [name, value] of Object.entries({ ...filter.value, cursor })) if (value) query.append(name, value);
    return `/api/v1/events?${query.toString()}` as const;
  }

  function build({ start, reads, renew, feedback }: Pass): Promise<EventPage> {
    const begun = performance.now();
    const [applied, version, index] = [filter.value, state.version, pageIndex.value];
    const isSameList = () => isShown() && filter.value === applied && state.version === version;
    const isCurrent = () => isSameList() && pageIndex.value === index;

    const local: Stream = {
      canRenew: () => true,
      read(cursor) {
        const path = localPath(cursor);
        const read = reads.get(path) ?? withReadDeadline(begun + localTime, () => api.api(path));
        reads.set(path, read);
        return read;
      },
    };

    async function readFeedback(cursor: string): Promise<StreamPage> {
      const request = feedbackRequest(cursor);
      const kept = collaboration.peek(request);
      if (!feedback || !isCurrent()) return feedbackPage(kept);
      let reading: Promise<ReviewFeedbackPage | undefined> | undefined;
      try {
        const read = () => (reading = collaboration.read(request, isCurrent, feedback.force));
        const page = await withReadDeadline(begun + feedbackTime, read);
        serviceHangs = false;
        return feedbackPage(page);
      } catch (failure) {
        if (errorCode(failure) === 'event_read_timeout') {
          serviceHangs = true;
          void reading?.then(
            () => {
              serviceHangs = false;
              if (isSameList()) refreshCloud();
            },
            () => {},
          );
        }
        return { ...feedbackPage(kept), unavailable: true };
      }
    }

    const canRenew = (cursor: string) => Boolean(feedback ?? collaboration.peek(feedbackRequest(cursor)));
    return buildEventPage(start, local, feedbackApplies() ? { read: readFeedback, canRenew } : undefined, renew);
  }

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
    if (outdated.value) change();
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
    showAbove(error, '');

    // What this computer knows comes first; the service may take its time.
    let complete = false;
    const quick = build({ start, reads }).then(
      (page) => {
        if (isLatest() && !complete) show(page);
      },
      () => {},
    );
    try {
      const feedback = from !== undefined && serviceHangs ? undefined : { force };
      const page = await build({ start, reads, renew, feedback });
      if (!isLatest()) return;
      complete = true;
      feedbackUnavailable.value = page.feedbackUnavailable || serviceHangs;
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
        build({ start, reads, renew: true }),
        pageIndex.value ? build({ start: null, reads }) : undefined,
      ]);
      if (!current()) return;
      show(page);
      if (first && signature(first.rows) !== firstPage) hasNews.value = true;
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
    if (isShown() && feedbackApplies()) void load({ renew: true });
  }

  const currentFeedback = () => {
    const start = starts[pageIndex.value];
    return feedbackRequest(start ? resumeCursor(start.feedback) : '');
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
        const due = feedbackApplies() && (feedbackUnavailable.value || collaboration.due(currentFeedback()));
        if (due) refreshCloud();
        else refresh();
      },
      fallback() {
        if (feedbackApplies() && collaboration.fallbackDue(currentFeedback())) refreshCloud();
      },
    },
  };
}

const signature = (rows: readonly EventRow[]) =>
  rows.map(({ id, updated_at: updated }) => `${id}:${updated}`).join('|');

const feedbackPage = (page: ReviewFeedbackPage | undefined): StreamPage => ({
  items: (page?.items ?? []).map(feedbackRow),
  total: page?.total ?? 0,
  next: page?.next,
});

const feedbackRow = (item: ReviewFeedback): EventRow => ({
  ...item,
  id: `collab:${item.id}`,
  feedbackId: item.id,
  provider: 'browser',
  created_at: item.createdAt / 1000,
  updated_at: item.updatedAt / 1000,
});
