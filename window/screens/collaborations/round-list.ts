/*
 * Keeps the paged list of rounds with its filter, and the actions on single rounds. Work goes
 * through perform, which runs it in turns and wraps it in attempt; on failure attempt shows the
 * error and remembers the same task for retry. Reading uses the filter last applied, not the form
 * being typed in, and search is what carries one over to the other. Answers are ignored once the
 * authorization revision has changed.
 */
import { computed, reactive, ref, shallowRef } from 'vue';
import type { RoundSummary, SummariesQuery } from '../../../app/lib/contracts/sources/reviews.js';
import { errorText } from '../../foundation/errors.js';
import { keepPlace, showAbove } from '../../foundation/keep-place.js';
import type { Store } from '../../foundation/store.js';
import { createTurns } from '../../foundation/turns.js';

type Filter = Pick<SummariesQuery, 'search' | 'status'>;
const noFilter: Filter = { search: '', status: '' };

/** The website reviews of this computer, a page at a time. */
export function useRoundList({ api, state, announce }: Store) {
  const authorization_revision = state.status.authorizationRevision;
  const current = () => state.status.authorizationRevision === authorization_revision;

  const rows = shallowRef<readonly RoundSummary[]>([]);
  /** An empty list means something only once it was read. */
  const known = ref(false);
  const turns = createTurns();
  const busy = computed(() => turns.working.value !== '');
  const error = ref('');
  const form = reactive({ search: '', status: 'all' });
  const applied = shallowRef(noFilter);
  const pageIndex = ref(0);
  const next = ref('');
  /** Where each page begins, up to the one after that which is shown. */
  let cursors: (string | undefined)[] = [undefined];
  // Replaced by attempt with each failure; until then a retry loads the current page.
  let failed = () => load();

  const attempt = (task: () => Promise<unknown>) => async () => {
    try {
      await task();
      if (current()) showAbove(error, '');
    } catch (failure) {
      if (!current()) return;
      // Keeps the task itself, so a retry sees what its closure remembers, as reopen relies on.
      failed = () => perform(task);
      showAbove(error, errorText(failure));
    }
  };
  const perform = (task: () => Promise<unknown>) => turns.run('work', attempt(task));

  async function read(index: number) {
    // Each search puts a new object into applied. Comparing it after the request drops rows that
    // belong to an older filter, even if the words are the same.
    const filter = applied.value;
    const { search, status } = filter;
    // Paused rounds are asked for only together with the closed ones.
    const includePaused = status === 'closed';
    const cursor = cursors[index];
    const query = { search, status, includePaused, cursor, authorization_revision };
    const { items, nextCursor } = await api.browserReviews({ action: 'summaries', ...query });
    if (!current() || filter !== applied.value) return;
    // Reading page 0 with the next cursor "20" gives [undefined, "20"]; on the last page nothing
    // is added.
    cursors = [...cursors.slice(0, index + 1), ...(nextCursor ? [nextCursor] : [])];
    await keepPlace(() => {
      rows.value = items;
      known.value = true;
      next.value = nextCursor ?? '';
      pageIndex.value = index;
    });
  }

  /** The page that is shown, or the one before where nothing is left on it. */
  async function readAgain() {
    await read(pageIndex.value);
    // If the only round on page 1 is gone, that page comes back empty and page 0 is read instead.
    // An empty page 0 stays, as there is none before it.
    if (current() && !rows.value.length && pageIndex.value) await read(pageIndex.value - 1);
  }

  const load = (index = pageIndex.value) => perform(() => read(index));

  async function search() {
    if (busy.value) return;
    applied.value = {
      search: form.search.trim(),
      status: form.status === 'all' ? '' : (form.status as Filter['status']),
    };
    // Cursors belong to one filter. They and the page index are reset before load, which reads the
    // current index by default.
    cursors = [undefined];
    pageIndex.value = 0;
    next.value = '';
    await load();
  }

  return {
    rows,
    known,
    busy,
    error,
    form,
    pageIndex,
    next,
    load,
    /** There may be news. */
    look: () => turns.look(attempt(() => read(pageIndex.value))),
    search,
    isFiltered: computed(() => Boolean(applied.value.search || applied.value.status)),
    // Looks up failed at the time of the call, since it is replaced with each failure.
    retry: () => failed(),
    changed: () => perform(readAgain),

    clear() {
      Object.assign(form, { search: '', status: 'all' });
      return search();
    },

    /** Each press makes a fresh invitation. */
    invite: (round: string) =>
      perform(async () => {
        const { inviteUrl } = await api.browserReviews({ action: 'invite', round, authorization_revision });
        // Checked before the copy and again after it, so neither the clipboard nor the message is
        // touched once the revision has changed.
        if (!current()) return;
        await api.copy(inviteUrl);
        if (current()) announce('邀请已复制');
      }),

    async reopen(round: string) {
      // Lives outside the task, so that it survives from the first try to the retry.
      let isOpen = false;
      await perform(async () => {
        // A second try only reads what the first one couldn't.
        if (!isOpen) await api.browserReviews({ action: 'reopen', round, authorization_revision });
        if (!current()) return;
        if (!isOpen) announce('协作已重新打开');
        // Set before the list is read: if that reading fails, the retry neither reopens nor
        // announces again.
        isOpen = true;
        await readAgain();
      });
    },
  };
}
