import { computed, nextTick, ref, shallowRef } from 'vue';
import type { RelationshipAnswers } from '../../../app/lib/contracts/artifacts/relationship-requests.js';
import type {
  RelationshipDetail,
  ShownEntry,
  TimelineNode,
  TimelineView,
} from '../../../app/lib/contracts/artifacts/relationship-views.js';
import { relationshipTimeline } from '../../../app/lib/domain/artifacts/relationship-timeline.js';
import { errorCode, errorText } from '../../foundation/errors.js';
import { firstVisiblePlace, keepPlace, showAbove } from '../../foundation/keep-place.js';
import { readOn } from '../../foundation/row-keys.js';
import type { Store } from '../../foundation/store.js';
import { pageSize } from './conversation-list.js';
import { nodeArtifacts, type NodeArtifact } from './node-texts.js';
import { isExpired, readPages } from './pages.js';

export type Node = TimelineNode<ShownEntry> & { artifacts: NodeArtifact[] };

type Page = RelationshipAnswers['detail'] & { nodes: Node[] };

/** More would make each change of the page slow. */
const mostPages = 10;

/** One conversation's timeline: the pages around the place where the reader is. */
export function useTimeline({ api }: Store) {
  const conversation = ref('');
  const view = ref<TimelineView>('activity');
  const pages = shallowRef<readonly Page[]>([]);
  /** The entry that somebody came for. */
  const focused = ref('');
  /** The node in the drawer. */
  const openNode = ref('');
  const loading = ref(false);
  const error = ref('');
  let scrollsToFocus = false;
  let reads = 0;

  const nodes = computed(() => pages.value.flatMap((page) => page.nodes));

  async function read(at: { offset?: number; snapshot_at?: number; entry_id?: string }): Promise<Page> {
    const answer = await api.relationships({
      action: 'detail',
      conversation_id: conversation.value,
      compact: true,
      limit: pageSize,
      timeline_view: view.value,
      offset: 0,
      ...at,
    });
    return {
      ...answer,
      nodes: unchanged(
        relationshipTimeline(answer.entries).map((node) => ({ ...node, artifacts: nodeArtifacts(node, answer) })),
      ),
    };
  }

  /** What reads the same stays the same object, so that it isn't rendered again. */
  function unchanged(read: Node[]): Node[] {
    const shown = new Map(nodes.value.map((node) => [node.id, node]));
    return read.map((node) => {
      const known = shown.get(node.id);
      return known && JSON.stringify(known) === JSON.stringify(node) ? known : node;
    });
  }

  const at = (offset: number, revision: number) => read({ offset, snapshot_at: revision });
  const firstPage = () => read(focused.value ? { entry_id: focused.value } : {});

  /** A page that is shown, as it is now: the one that holds the entry, or what stands there if the entry is gone. */
  async function renew({ previous }: Page, entry: string): Promise<Page> {
    if (entry) {
      try {
        const page = await read({ entry_id: entry });
        // It may only have become a processing record, and then the answer would show all of them.
        if (page.timeline_view === view.value) return page;
      } catch (failure) {
        if (errorCode(failure) !== 'relationship_entry_not_found') throw failure;
      }
    }
    return read({ offset: previous === null ? 0 : previous + pageSize });
  }

  /** The pages that are shown, and `more` of them at one end, as they are now. */
  async function readAgain(more: { before?: number; after?: number } = {}): Promise<Page[]> {
    const place = firstVisiblePlace();
    const index = Math.max(
      0,
      pages.value.findIndex((page) => page.nodes.some(({ id }) => id === place)),
    );
    const page = pages.value[index];
    const lead = page?.nodes.find(({ id }) => id === place)?.entries[0]?.id ?? '';
    const entry = pages.value.length > 1 ? lead : focused.value;
    const after = pages.value.length - 1 - index + (more.after ?? 0);
    // Whoever has read to the end still sees the end.
    const isAtEnd = pages.value.at(-1)?.next === null;
    return readPages(
      { at, first: () => (page ? renew(page, entry) : firstPage()) },
      { before: index + (more.before ?? 0), after: isAtEnd ? Math.max(after, mostPages - 1 - index) : after },
    );
  }

  function show(answer: readonly Page[]) {
    pages.value = answer;
    view.value = answer[0]!.timeline_view;
  }

  async function attempt(task: () => Promise<readonly Page[]>): Promise<void> {
    const own = (reads += 1);
    loading.value = true;
    try {
      const answer = await task();
      if (own !== reads) return;
      await keepPlace(() => {
        error.value = '';
        show(answer);
      });
      await scrollToFocus();
    } catch (failure) {
      if (own === reads) showAbove(error, errorText(failure));
    }
    if (own === reads) loading.value = false;
  }

  async function scrollToFocus() {
    if (!scrollsToFocus) return;
    await nextTick();
    const node = document.querySelector<HTMLElement>('[data-row][aria-current=true]');
    if (!node) return;
    node.focus({ preventScroll: true });
    node.scrollIntoView({ block: 'center' });
    scrollsToFocus = false;
  }

  const load = () =>
    attempt(async () => {
      try {
        return [await firstPage()];
      } catch (failure) {
        if (focused.value) pages.value = [];
        else view.value = pages.value[0]?.timeline_view ?? view.value;
        throw failure;
      }
    });

  const readMore = (end: 'previous' | 'next') =>
    attempt(async () => {
      const shown = pages.value;
      const edge = end === 'next' ? shown.at(-1)! : shown[0]!;
      try {
        const page = await at(edge[end]!, edge.observed_at);
        return end === 'next' ? [...shown, page].slice(-mostPages) : [page, ...shown].slice(0, mostPages);
      } catch (failure) {
        if (!isExpired(failure)) throw failure;
        return readAgain(end === 'next' ? { after: 1 } : { before: 1 });
      }
    });

  function forgetFocus() {
    focused.value = '';
    scrollsToFocus = false;
  }

  function close() {
    reads += 1;
    conversation.value = '';
    pages.value = [];
    view.value = 'activity';
    openNode.value = '';
    forgetFocus();
    loading.value = false;
    error.value = '';
  }

  return {
    conversation,
    view,
    focused,
    openNode,
    nodes,
    loading,
    error,
    detail: computed<RelationshipDetail | undefined>(() => pages.value[0]),
    hasWarnings: computed(() => pages.value.some(({ warnings }) => warnings.length > 0)),
    captureError: computed(() => pages.value.at(-1)?.capture_error ?? ''),
    previous: computed(() => (pages.value[0]?.previous ?? null) !== null),
    next: computed(() => (pages.value.at(-1)?.next ?? null) !== null),
    load,
    /** What is shown is read once more, after a failure. */
    retry: () => (pages.value.length > 1 ? attempt(readAgain) : load()),
    loadMore: (end: 'previous' | 'next') =>
      readOn(
        end,
        () => nodes.value,
        () => readMore(end),
      ),
    close,
    open(id: string, entry = '') {
      close();
      conversation.value = id;
      focused.value = entry;
      scrollsToFocus = entry !== '';
      return load();
    },
    showAll(all: boolean) {
      view.value = all ? 'all' : 'activity';
      openNode.value = '';
      forgetFocus();
      return load();
    },
    forgetFocus,
    async refresh() {
      const own = reads;
      const answer = await readAgain();
      if (own !== reads) return;
      error.value = '';
      await keepPlace(() => show(answer));
    },
  };
}
