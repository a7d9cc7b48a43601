import { computed, ref, shallowRef } from 'vue';
import { errorText } from '../../../foundation/errors.js';

export interface Page<Row, Place> {
  rows: readonly Row[];
  next?: Place | null;
}

/** Each row once: where its id was first seen, as it was last given. */
export const mergeRows = <Row extends { id: string }>(...lists: (readonly Row[])[]): Row[] => [
  ...new Map(lists.flat().map((row) => [row.id, row])).values(),
];

/** A list that the service gives page by page. Only the latest read counts, and what was read stays when one fails. */
export function usePages<Row extends { id: string }, Place = string>(
  readPage: (from: Place | undefined) => Promise<Page<Row, Place>>,
  current: () => boolean,
) {
  const rows = shallowRef<readonly Row[]>([]);
  const next = shallowRef<Place>();
  const loading = ref(false);
  const error = ref('');
  const known = ref(false);
  let reads = 0;

  async function read({ more = false } = {}) {
    if (!current()) return;
    const own = (reads += 1);
    const isLatest = () => own === reads && current();
    loading.value = true;
    error.value = '';
    try {
      const page = await readPage(more ? next.value : undefined);
      if (!isLatest()) return;
      rows.value = mergeRows(more ? rows.value : [], page.rows);
      next.value = page.next ?? undefined;
      known.value = true;
    } catch (failure) {
      if (isLatest()) error.value = errorText(failure);
    } finally {
      if (isLatest()) loading.value = false;
    }
  }

  return {
    rows,
    loading,
    error,
    hasMore: computed(() => Boolean(next.value)),
    /** There is nothing, and nobody failed to find out. */
    isEmpty: computed(() => known.value && !rows.value.length && !next.value && !loading.value && !error.value),
    read,
    clear() {
      reads += 1;
      rows.value = [];
      next.value = undefined;
      loading.value = known.value = false;
      error.value = '';
    },
  };
}
