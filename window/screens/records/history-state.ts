import type { EventPage, EventRow, PageStart } from './event-pages.js';

export const noFilter = { q: '', platform: '', target: '', status: '', from: '', to: '' };
export type Filter = typeof noFilter;

export interface History {
  /** As it was applied. */
  filter: Filter;
  pageIndex: number;
  /** Where each page begins that the reader has come to. */
  starts: readonly (PageStart | null)[];
  rows: readonly EventRow[];
  /** Rows that came while the page was looked at. */
  arrived: ReadonlySet<string>;
  total: number;
  next: PageStart | null;
  /** What is shown belongs to another page or filter. */
  outdated: boolean;
  error: string;
  feedbackUnavailable: boolean;
  /** The first page is no longer what it was when the reader left it. */
  hasNews: boolean;
  firstPage: string;
  /** The number of the latest load. What an earlier one brings comes too late. */
  load: number;
  loading: boolean;
  /** The latest load has brought all that it can. */
  complete: boolean;
  /** Something has changed since it began. */
  hinted: boolean;
}

export type HistoryEvent =
  | { type: 'applied'; filter: Filter }
  | { type: 'turned'; by: 1 | -1 }
  | { type: 'loading' | 'hinted' | 'left' | 'forgotten' }
  /** What this computer knows, before the service has answered. */
  | { type: 'glimpsed'; load: number; page: EventPage }
  | { type: 'read'; load: number; page: EventPage }
  /** `from` is the page that is still shown. */
  | { type: 'failed'; load: number; error: string; from?: number }
  | { type: 'settled'; load: number }
  /** Beside the loads; `first` is the first page, for a reader of a later one. */
  | { type: 'refreshed'; page: EventPage; first?: EventPage };

export const emptyHistory: History = {
  filter: noFilter,
  pageIndex: 0,
  starts: [null],
  rows: [],
  arrived: new Set(),
  total: 0,
  next: null,
  outdated: false,
  error: '',
  feedbackUnavailable: false,
  hasNews: false,
  firstPage: '',
  load: 0,
  loading: false,
  complete: false,
  hinted: false,
};

export function historyStep(state: History, event: HistoryEvent): History {
  if ('load' in event && event.load !== state.load) return state;
  switch (event.type) {
    case 'applied':
      return { ...state, filter: event.filter, pageIndex: 0, starts: [null], hasNews: false, outdated: true };
    case 'turned': {
      const { pageIndex, starts, next } = state;
      const known = event.by === 1 ? [...starts.slice(0, pageIndex + 1), next] : starts;
      return { ...state, pageIndex: pageIndex + event.by, starts: known, outdated: true };
    }
    case 'loading':
      return { ...state, load: state.load + 1, loading: true, complete: false };
    case 'hinted':
      return state.hinted === state.loading ? state : { ...state, hinted: state.loading };
    case 'left':
      return { ...state, load: state.load + 1 };
    case 'forgotten':
      return { ...state, rows: [], total: 0, next: null, feedbackUnavailable: false };
    case 'glimpsed':
      return state.complete ? state : show({ ...state, error: '' }, event.page);
    case 'read': {
      const { feedbackUnavailable } = event.page;
      return show({ ...state, complete: true, error: '', feedbackUnavailable }, event.page);
    }
    case 'failed': {
      const failed = { ...state, complete: true, error: event.error };
      return event.from === undefined ? failed : { ...failed, pageIndex: event.from, outdated: false };
    }
    case 'settled':
      return { ...state, loading: false };
    case 'refreshed': {
      // Only now there is what the failed read was to bring.
      const error = state.outdated || !state.rows.length ? '' : state.error;
      const hasNews = state.hasNews || (event.first !== undefined && signature(event.first) !== state.firstPage);
      return show({ ...state, error, hasNews }, event.page);
    }
  }
}

function show(state: History, page: EventPage): History {
  const known = new Set(state.rows.map(({ id }) => id));
  const fresh = state.outdated || !known.size ? [] : page.rows.filter(({ id }) => !known.has(id));
  return {
    ...state,
    rows: page.rows,
    total: page.total,
    next: page.next,
    arrived: new Set(fresh.map(({ id }) => id)),
    outdated: false,
    firstPage: state.pageIndex ? state.firstPage : signature(page),
  };
}

const signature = ({ rows }: EventPage) => rows.map(({ id, updated_at: updated }) => `${id}:${updated}`).join('|');

/** Whether the step would move the rows that somebody reads. */
export const movesRows = (before: History, after: History): boolean =>
  above(before) !== above(after) ||
  (!before.outdated && before.rows.some(({ id }, index) => id !== after.rows[index]?.id));

const above = ({ error, feedbackUnavailable, hasNews }: History) =>
  JSON.stringify([error, feedbackUnavailable, hasNews]);
