import { computed, reactive, ref, shallowRef } from 'vue';
import type { RelationshipAnswers } from '../../../app/lib/contracts/artifacts/relationship-requests.js';
import type { ConversationItem } from '../../../app/lib/contracts/artifacts/relationship-views.js';
import { errorText } from '../../foundation/errors.js';
import { keepPlace, showAbove } from '../../foundation/keep-place.js';
import { localDays } from '../../foundation/local-days.js';
import { readOn } from '../../foundation/row-keys.js';
import type { Store } from '../../foundation/store.js';
import { isExpired, readPages } from './pages.js';

type Page = RelationshipAnswers['list'];

const noFilter = { q: '', runtime: '', from: '', to: '' };
export const pageSize = 30;

/** The conversations that have artifacts, as far as the user has read on. */
export function useConversationList({ api }: Store) {
  const form = reactive({ ...noFilter });
  const applied = shallowRef({ ...noFilter });
  const pages = shallowRef<readonly Page[]>([]);
  const loading = ref(false);
  const error = ref('');
  let reads = 0;

  const items = computed<ConversationItem[]>(() => pages.value.flatMap((page) => page.items));
  const last = computed(() => pages.value.at(-1));

  const read = (offset: number, revision?: number): Promise<Page> =>
    api.relationships({
      action: 'list',
      compact: true,
      limit: pageSize,
      ...applied.value,
      offset,
      ...(revision !== undefined && { snapshot_at: revision }),
    });

  const reader = { first: () => read(0), at: read };

  async function attempt(task: () => Promise<readonly Page[]>) {
    const own = (reads += 1);
    loading.value = true;
    try {
      const answer = await task();
      if (own === reads) {
        pages.value = answer;
        showAbove(error, '');
      }
    } catch (failure) {
      if (own === reads) showAbove(error, errorText(failure));
    }
    if (own === reads) loading.value = false;
  }

  const load = () => attempt(async () => [await read(0)]);
  const readAgain = () => readPages(reader, { before: 0, after: Math.max(0, pages.value.length - 1) });

  const readMore = () =>
    attempt(async () => {
      const { next, observed_at: revision } = last.value!;
      try {
        return [...pages.value, await read(next!, revision)];
      } catch (failure) {
        if (!isExpired(failure)) throw failure;
        return readPages(reader, { before: 0, after: pages.value.length });
      }
    });

  function apply() {
    applied.value = { ...form, ...localDays(form) };
    return load();
  }

  return {
    form,
    filtered: computed(() => Object.values(form).some(Boolean)),
    isFiltered: computed(() => Object.values(applied.value).some(Boolean)),
    items,
    loaded: computed(() => pages.value.length > 0),
    total: computed(() => last.value?.total ?? 0),
    captureError: computed(() => last.value?.capture_error ?? ''),
    more: computed(() => (last.value?.next ?? null) !== null),
    loading,
    error,
    load,
    /** What is shown is read once more, after a failure. */
    retry: () => attempt(readAgain),
    apply,
    clear() {
      Object.assign(form, noFilter);
      return apply();
    },
    loadMore: () => readOn('next', () => items.value, readMore),
    /** Reads again what is shown. The reader notices only what has changed. */
    async refresh() {
      const own = reads;
      const answer = await readAgain();
      if (own !== reads) return;
      error.value = '';
      await keepPlace(() => (pages.value = answer));
    },
    /** A conversation has one artifact less, or none; then it goes. */
    forget(id: string, all: boolean) {
      const row = items.value.find((item) => item.id === id);
      if (!row) return;
      const left = all ? 0 : row.relationship_count - 1;
      pages.value = pages.value.map((page) => {
        const rest = left > 0 ? page.items : page.items.filter((item) => item.id !== id);
        const changed = rest.map((item) => (item.id === id ? { ...item, relationship_count: left } : item));
        return left > 0
          ? { ...page, items: changed }
          : { ...page, items: rest, total: page.total - 1, next: page.next && page.next - 1 };
      });
    },
    reset() {
      reads += 1;
      pages.value = [];
      loading.value = false;
      error.value = '';
    },
  };
}
