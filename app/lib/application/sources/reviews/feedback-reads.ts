import type { ReviewFeedbackPage } from '../../../contracts/sources/reviews.js';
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
      .finally(() => reading.delete(key)) as Promise<ReviewFeedbackPage>;
    reading.set(key, answer);
    return answer;
  };
}
