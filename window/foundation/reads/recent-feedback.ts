/*
 * Fills `state.recent` from two lists that are kept apart, `local` and `cloud`, so that a refresh
 * of one leaves the rows of the other alone. Events pushed by the application go into `local` at
 * once, and also into `previews` while a local read runs, so that its answer can't wipe them out.
 * Answers of an earlier generation are dropped. Failures of the local read end up in
 * `state.errors.recent`; those of the cloud read leave the former rows standing.
 */
import type { BridgeClient } from '../bridge-client.js';
import { isInMaintenance, type WindowState } from '../state.js';
import type { CollaborationCache } from './collaboration-cache.js';
import type { mergeRecentFeedback, RecentItem } from './feedback-order.js';
import { createJoinedRead } from './joined-read.js';

interface Deps {
  state: WindowState;
  api: BridgeClient;
  generation(): number;
  errorText(error: unknown): string;
  mergeRecentFeedback: typeof mergeRecentFeedback;
  collaboration?: CollaborationCache;
  homeVisible?(): boolean;
}

/** The newest feedback of the home page: events kept on this machine and website reviews of the service. */
export function createRecentFeedback({
  state,
  api,
  generation,
  errorText,
  mergeRecentFeedback: merge,
  collaboration,
  homeVisible = () => true,
}: Deps) {
  let local: RecentItem[] = [];
  let cloud: RecentItem[] = [];
  /** Pushed while a read runs, whose answer may not hold them yet. */
  let previews: RecentItem[] = [];

  const publish = () => {
    state.recent = merge([...local, ...cloud], []);
  };

  const localRead = createJoinedRead({
    generation,
    running: (runs) => {
      if (runs) state.loading.recent = true;
      else delete state.loading.recent;
    },
    async pass(current) {
      // Emptied before the request goes out: what is pushed from here on is merged into this
      // pass's answer below.
      previews = [];
      try {
        const answer = await api.api('/api/v1/events?limit=5&include_saved=1');
        if (!current()) return;
        local = merge(answer.items, previews);
        publish();
        state.recentKnown = true;
        delete state.errors.recent;
      } catch (error) {
        if (current()) state.errors.recent = errorText(error);
      }
    },
  });

  async function refreshLocalRecent(again = false) {
    if (!state.status.connected || isInMaintenance(state.status)) return;
    await localRead.request(again);
  }

  async function refreshCloudRecent(force = false) {
    if (!collaboration || typeof api.browserReviews !== 'function' || !homeVisible()) return;
    // Taken before the wait, so that an answer for the former account is recognised afterwards.
    const begun = generation();
    const request = { action: 'recent' as const, authorization_revision: state.status.authorizationRevision };
    const page = await collaboration
      .read(request, () => begun === generation() && homeVisible(), force)
      .catch(() => undefined);
    if (!page || begun !== generation()) return;
    // The prefix keeps a review from being merged with a local event of the same id; `feedbackId`
    // holds the plain one.
    cloud = page.items.map((item) => ({
      ...item,
      id: `collab:${item.id}`,
      feedbackId: item.id,
      provider: 'browser',
      created_at: item.createdAt,
    }));
    publish();
  }

  function applyRecentEvent(item: RecentItem) {
    const before = state.recent.find(({ id }) => id === item.id);
    const full = state.recent.length === 5;
    if (localRead.inFlight) previews.push(item);
    local = merge(local, [item]);
    publish();
    // An item that moved down may have made room for one that isn't known here.
    const after = state.recent.find(({ id }) => id === item.id);
    // Merging keeps the earlier time, so a known item can sink. `true` asks a running read for
    // another pass, since its answer may predate this event.
    if (before && full && after?.created_at !== before.created_at) void refreshLocalRecent(true);
  }

  return {
    applyRecentEvent,
    refreshLocalRecent,
    refreshCloudRecent,
    refreshRecent: async (force = false) => {
      await Promise.all([refreshLocalRecent(), refreshCloudRecent(force)]);
    },
    reset() {
      // Comes first, so that `inFlight` is false and new events are no longer collected for the
      // abandoned read.
      localRead.reset();
      local = [];
      cloud = [];
      state.recent = [];
    },
  };
}
