import type {
  FeedbackQuery,
  ReviewFeedback,
  RoundFeedback,
  RoundSummary,
  SummariesQuery,
} from '../../app/lib/contracts/sources/reviews.js';
import type { Call, Routes } from '../http.js';
import { personOf, roundsOf, type Remark, type ReviewRound } from './rounds.js';

const pageLength = 20;

interface Row {
  createdAt: number;
  id: string;
}

/** Of a time with 13 digits, so that these texts have the rows' order. */
const placeOf = ({ createdAt, id }: Row) => `${createdAt}:${id}`;

/** One page, and the place after which the next one begins. */
function pageOf<Item extends Row>(all: readonly Item[], cursor: string | null | undefined, order = 'newest') {
  const sign = order === 'newest' ? -1 : 1;
  const rows = all
    .filter((row) => !cursor || (sign > 0 ? placeOf(row) > cursor : placeOf(row) < cursor))
    .sort((one, other) => (placeOf(one) > placeOf(other) ? sign : -sign));
  const items = rows.slice(0, pageLength);
  return { items, nextCursor: rows.length > pageLength ? placeOf(items.at(-1)!) : null };
}

const kindOf = ({ quote }: Remark) => (quote ? 'text' : 'page');

export function feedbackItem(round: ReviewRound, remark: Remark): RoundFeedback {
  const { id, createdAt, actorId, text, quote, url, picture, receivedAt, deliveredAt, result } = remark;
  return {
    ...{ id, createdAt, author: { name: personOf(round, actorId) }, actorId, description: text },
    capture: { ...(quote && { quote }), url, kind: kindOf(remark) },
    ...(picture && { attachmentId: picture }),
    ...{ receivedAt, deliveredAt, status: result?.status },
    // The window takes whatever has a reply for done.
    ...(result?.status === 'completed' && { reply: { text: result.summary, createdAt: result.createdAt } }),
  };
}

export function feedbackPage(round: ReviewRound, query: URLSearchParams) {
  const { items, nextCursor } = pageOf(round.remarks, query.get('cursor'), query.get('order') ?? 'oldest');
  return { items: items.map((remark) => feedbackItem(round, remark)), nextCursor };
}

function outcomeOf({ deliveredAt, result }: Remark): 'pending' | 'running' | 'sent' | 'failed' {
  // The agent had it, whatever it answered.
  if (result) return deliveredAt ? 'sent' : 'failed';
  return deliveredAt ? 'running' : 'pending';
}

const summaryOf = ({ id, title, startUrl, people, remarks, state, createdAt }: ReviewRound): RoundSummary => ({
  ...{ id, title, startUrl, participantCount: people.length, messageCount: remarks.length, state },
  recentAt: Math.max(createdAt, ...remarks.map(({ updatedAt }) => updatedAt)),
});

/** What the application shows of all rounds of its computer. */
export function listRoutes(): Routes {
  const roundsHere = ({ account, device }: Call) => roundsOf(account).filter((round) => round.device === device);

  function feedback(call: Call): (ReviewFeedback & { text: string })[] {
    return roundsHere(call).flatMap((round) =>
      round.remarks.map((remark) => ({
        ...{ id: remark.id, roundId: round.id, createdAt: remark.createdAt, updatedAt: remark.updatedAt },
        ...{ outcome: outcomeOf(remark), collaborationTitle: round.title, captureKind: kindOf(remark) },
        text: `${remark.text}\n${personOf(round, remark.actorId)}\n${round.title}\n${remark.url}`,
      })),
    );
  }

  const shown = ({ text: _, ...item }: ReturnType<typeof feedback>[number]): ReviewFeedback => item;

  return {
    'POST /api/collaboration/v1/device/summaries'(call) {
      const { search = '', status = '', activeOnly, countsOnly, cursor } = call.data as SummariesQuery;
      const rounds = roundsHere(call);
      if (countsOnly) {
        return { items: [], total: rounds.length, active: rounds.filter(({ state }) => state === 'active').length };
      }
      const wanted = activeOnly ? 'active' : status;
      const matching = rounds.filter(
        ({ title, startUrl, state }) => contains(`${title}\n${startUrl}`, search) && (!wanted || state === wanted),
      );
      const { items, nextCursor } = pageOf(matching, cursor);
      return { items: items.map(summaryOf), nextCursor };
    },

    'POST /api/collaboration/v1/device/recent'(call) {
      const all = feedback(call);
      return { items: pageOf(all, '').items.slice(0, 5).map(shown), total: all.length };
    },

    'POST /api/collaboration/v1/device/events'(call) {
      const { search = '', status = '', from, to, cursor } = call.data as FeedbackQuery & { search?: string };
      const earliest = from ? new Date(`${from}T00:00:00`).getTime() : 0;
      const latest = to ? new Date(`${to}T23:59:59.999`).getTime() : Infinity;
      const wanted = status === 'done' ? 'sent' : status;
      const matching = feedback(call).filter(
        ({ text, outcome, createdAt }) =>
          contains(text, search) && (!wanted || outcome === wanted) && createdAt >= earliest && createdAt <= latest,
      );
      const { items, nextCursor } = pageOf(matching, cursor);
      return { items: items.map(shown), total: matching.length, next: nextCursor };
    },
  };
}

const contains = (text: string, search: string) => text.toLowerCase().includes(search.trim().toLowerCase());
