/*
 * Loads one round with its members and feedback, page by page, and unfolds single pieces on
 * demand. load and look run read through the shared turns; read fetches the round if needed and
 * the page, then adds the focused piece to the first page. Answers count only while the component
 * is mounted and the authorization revision is the one it began with. Failures pass through
 * report, which stays silent once the round is known to be missing, so the round has to be read
 * before other failures are judged.
 */
import { computed, onUnmounted, ref, shallowReactive, shallowRef } from 'vue';
import type { Round, RoundFeedback, RoundMember } from '../../../app/lib/contracts/sources/reviews.js';
import { errorText } from '../../foundation/errors.js';
import { keepPlaceBelowTop, showAbove } from '../../foundation/keep-place.js';
import type { Store } from '../../foundation/store.js';
import { createTurns } from '../../foundation/turns.js';

/** What somebody selected on the page. */
export interface Selection {
  /** Absent until it was read. */
  feedback?: RoundFeedback;
  /** A data URL; false where there is none to show. */
  screenshot?: string | false;
}

interface LoadOptions {
  /** Reads the round and its members again, too. */
  whole?: boolean;
}

const pageSize = 20;
/**
 * Accepts base64 data of four raster types. Anything else, SVG included, is treated as no picture.
 */
const picture = /^data:image\/(png|jpeg|webp|gif);base64,/;

/**
 * Equal times are settled by id, the greater first, so the order stays the same from one reading
 * to the next.
 */
const newestFirst = (one: RoundFeedback, other: RoundFeedback) =>
  other.createdAt - one.createdAt || (one.id < other.id ? 1 : -1);

/** One website review with its feedback, a page at a time. `focus` names the piece that it was opened for. */
export function useRoundDetail({ api, state }: Store, id: string, focus: string) {
  // Fixed at setup and sent with each request. After a change of revision, current is false and
  // late answers are ignored.
  const asked = { round: id, authorization_revision: state.status.authorizationRevision };
  let ended = false;
  onUnmounted(() => (ended = true));
  const current = () => !ended && state.status.authorizationRevision === asked.authorization_revision;

  const round = shallowRef<Round | null>(null);
  const members = shallowRef<readonly RoundMember[] | null>(null);
  const membersLoading = ref(false);
  const items = shallowRef<readonly RoundFeedback[] | null>(null);
  const turns = createTurns();
  const error = ref('');
  const pageIndex = ref(0);
  const next = ref('');
  /** By feedback, what is unfolded. */
  const selections = shallowReactive(new Map<string, Selection>());
  // Entry i is the cursor with which page i begins; the first page has none.
  let cursors: (string | undefined)[] = [undefined];
  let lastTry: [index: number, options: LoadOptions] = [0, {}];

  /** Of a round that the service no longer knows, nothing else can be read either. */
  function report(failure: unknown) {
    if (current() && round.value?.state !== 'missing') showAbove(error, errorText(failure));
  }

  async function readRound() {
    const overview = api.browserReviews({ action: 'overview', ...asked });
    // Not awaited, so slow members don't hold up the feedback. It gets the running overview to
    // wait for if it fails.
    void readMembers(overview);
    const answer = await overview;
    if (current()) round.value = answer;
  }

  async function readMembers(overview: Promise<Round>) {
    if (membersLoading.value) return;
    membersLoading.value = true;
    try {
      const answer = await api.browserReviews({ action: 'members', ...asked });
      if (current()) members.value = answer;
    } catch (failure) {
      // Only the round tells whether that means anything.
      await overview.catch(() => {});
      report(failure);
    } finally {
      membersLoading.value = false;
    }
  }

  /** It stays on the first page, also when newer feedback arrives. */
  async function readFocus(page: readonly RoundFeedback[]): Promise<readonly RoundFeedback[]> {
    if (!focus || page.some((item) => item.id === focus)) return [];
    try {
      return [await api.browserReviews({ action: 'feedback-item', feedback: focus, ...asked })];
    } catch (failure) {
      // If the piece was shown before, that copy stays and the failure isn't reported.
      const known = items.value?.filter((item) => item.id === focus) ?? [];
      if (!known.length) report(failure);
      return known;
    }
  }

  async function read(index: number, options: LoadOptions) {
    lastTry = [index, options];
    try {
      const needsRound = !round.value || options.whole;
      const query = { newest: true, limit: pageSize, cursor: cursors[index] } as const;
      // Sent before the round is awaited, so both requests run side by side.
      const reading = api.browserReviews({ action: 'feedback', ...query, ...asked });
      // The request may fail while the round is still being read. This keeps that from being an
      // unhandled rejection; the await below still throws the error.
      reading.catch(() => {});
      if (needsRound) await readRound();
      const page = await reading;
      if (!current()) return;
      // Cleared before readFocus, which may report a failure of its own that has to stay visible.
      showAbove(error, '');
      const older = index ? [] : await readFocus(page.items);
      if (!current()) return;
      // Drops what lay beyond this page and notes where the next begins. Reading page 1 with
      // [undefined, "20", "40"] and no further cursor leaves [undefined, "20", undefined].
      cursors = [...cursors.slice(0, index + 1), page.nextCursor ?? undefined];
      await keepPlaceBelowTop(() => {
        items.value = [...page.items, ...older].sort(newestFirst);
        pageIndex.value = index;
        next.value = page.nextCursor ?? '';
      });
    } catch (failure) {
      report(failure);
    }
  }
  const load = (index = 0, options: LoadOptions = {}) => turns.run('load', () => read(index, options));

  async function toggleSelection(item: RoundFeedback) {
    // delete returns true if the piece was unfolded, so a second call folds it.
    if (selections.delete(item.id)) return;
    let shown: Selection = {};
    selections.set(item.id, shown);
    // Compares the very object that this call stored last. Folding and unfolding again stores
    // another, which stops the older call. It needs the shallow map, since a deep one would return
    // proxies that are never equal.
    const isShown = () => current() && selections.get(item.id) === shown;
    const show = (selection: Selection) => {
      shown = selection;
      selections.set(item.id, selection);
    };
    let feedback: RoundFeedback | undefined;
    try {
      // An item that already carries its capture needs no request.
      feedback = item.capture
        ? item
        : await api.browserReviews({ action: 'feedback-item', feedback: item.id, ...asked });
      if (!isShown()) return;
      show({ feedback });
      takeReply(feedback);
      // The screenshot stays undefined here, which differs from false, where a picture was
      // expected but can't be shown.
      if (!feedback.attachmentId) return;
      const { data = '' } = await api.browserReviews({ action: 'feedback-image', feedback: item.id, ...asked });
      if (isShown()) show({ feedback, screenshot: picture.test(data) && data });
    } catch {
      // If the item itself failed, feedback is still undefined; if only the picture did, the words
      // stay.
      if (isShown()) show({ feedback, screenshot: false });
    }
  }

  /** It came after the page had been read. */
  function takeReply({ id: answered, reply }: RoundFeedback) {
    if (!reply) return;
    // Builds a new array, because a shallowRef reacts only to being replaced. A reply already in
    // the list is kept.
    items.value = items.value!.map((item) => (item.id === answered && !item.reply ? { ...item, reply } : item));
  }

  return {
    round,
    members,
    membersLoading,
    items,
    loading: computed(() => turns.working.value !== ''),
    error,
    pageIndex,
    next,
    selections,
    load,
    /** There may be news. */
    look: () => turns.look(() => read(0, {})),
    toggleSelection,
    // Repeats the last reading with the same page and options, whether or not that page was
    // reached.
    retry: () => load(...lastTry),
  };
}
