import type { ReviewFeedback, ReviewFeedbackPage } from '../../../contracts/sources/reviews.js';
import { doubtfulFeedback } from '../../../repositories/sources/reviews/index.js';
import type { ReviewOperationContext } from './review-context.js';

/** Reads of the feedback of all rounds, which several pages ask for at once: equal ones share an answer. */
export function createFeedbackReads() {
  const reading = new Map<string, Promise<ReviewFeedbackPage>>();

  return function readFeedback(
    context: ReviewOperationContext,
    action: 'recent' | 'events',
    body: Record<string, unknown>,
  ): Promise<ReviewFeedbackPage> {
    const { scope, epoch, revision, owner } = context;
    const { baseURL, spaceId, accountId, deviceId } = owner;
    const key = JSON.stringify([scope, epoch, revision, baseURL, spaceId, accountId, deviceId, action, body]);
    const known = reading.get(key);
    if (known) return known;
    const answer = context
      .send(`/api/collaboration/v1/device/${action}`, body)
      .then((page: ReviewFeedbackPage) => withDoubts(context, page))
      .finally(() => reading.delete(key));
    reading.set(key, answer);
    return answer;
  };
}

/** Only this computer knows that a run broke off: the service takes its feedback for delivered. */
function withDoubts(context: ReviewOperationContext, page: ReviewFeedbackPage): ReviewFeedbackPage {
  // Of what is still pending there, this computer had an older text.
  const hasArrived = ({ outcome = 'pending' }: ReviewFeedback) => outcome !== 'pending';
  try {
    const places = page.items.filter(hasArrived).map(({ roundId, id }) => ({ round: roundId, feedback: id }));
    const doubtful = new Set(doubtfulFeedback(context, places).map(({ feedback }) => feedback));
    const items = page.items.map((item) => (doubtful.has(item.id) ? { ...item, outcome: 'uncertain' } : item));
    return { ...page, items };
  } catch {
    // Without its own store, what the service says is still worth showing.
    return page;
  }
}
