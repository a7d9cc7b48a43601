import type { Ref } from 'vue';
import type { ReviewFeedback, ReviewFeedbackPage } from '../../../app/lib/contracts/sources/reviews.js';
import { errorCode } from '../../foundation/errors.js';
import { withReadDeadline } from '../../foundation/reads/read-deadline.js';
import type { Store } from '../../foundation/store.js';
import {
  buildEventPage,
  pageSize,
  type EventPage,
  type EventRow,
  type PageStart,
  type Stream,
  type StreamPage,
} from './event-pages.js';
import type { History } from './history-state.js';

export interface Pass {
  start: PageStart | null;
  /** Reads of this computer that the passes of one action share, by path. */
  reads: Map<string, Promise<StreamPage>>;
  renew?: boolean;
  /** Reads the feedback too; without it, only what is kept of it counts. */
  feedback?: { force: boolean };
}

interface Shown {
  list: Readonly<Ref<History>>;
  isShown(): boolean;
  /** The service has answered after all. */
  answeredLate(): void;
}

const localTime = 10_000;
const feedbackTime = 5000;

/** Reads a page of events: what this computer knows, and the feedback that the service has. */
export function createEventReader({ api, state, collaboration }: Store, { list, isShown, answeredLate }: Shown) {
  let serviceHangs = false;

  const feedbackApplies = () =>
    ['', 'browser'].includes(list.value.filter.platform) &&
    ['', 'openclaw'].includes(list.value.filter.target) &&
    state.capabilities.browserReviewVersion === 1 &&
    typeof api.browserReviews === 'function';

  const feedbackRequest = (cursor: string) => ({
    ...list.value.filter,
    action: 'events' as const,
    cursor,
    authorization_revision: state.status.authorizationRevision,
  });

  function localPath(cursor: string) {
    const query = new URLSearchParams({ limit: String(pageSize), include_saved: '1' });
    for (const [name, value] of Object.entries({ ...list.value.filter, cursor })) if (value) query.append(name, value);
    return `/api/v1/events?${query.toString()}` as const;
  }

  function build({ start, reads, renew, feedback }: Pass): Promise<EventPage> {
    const begun = performance.now();
    const { version } = state;
    const { filter, pageIndex } = list.value;
    const isSameList = () => isShown() && list.value.filter === filter && state.version === version;
    const isCurrent = () => isSameList() && list.value.pageIndex === pageIndex;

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
              if (isSameList()) answeredLate();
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

  return {
    build,
    feedbackApplies,
    feedbackRequest,
    /** It keeps whoever asks it waiting. */
    get serviceHangs() {
      return serviceHangs;
    },
  };
}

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
