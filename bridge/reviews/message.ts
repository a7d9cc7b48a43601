import { str } from '../../app/lib/domain/facts.js';
import type { ReviewJob } from '../../app/lib/repositories/sources/reviews/index.js';
import { compose } from '../delivery/message.js';

/** What the agent is told. Whoever has an invitation writes there. */
export function composeReviewMessage({ ref, round, remark }: ReviewJob): string {
  const { author, text, quote, url, image } = remark;
  const shown = { author: str(author), text: str(text), quote: str(quote), url: str(url) };
  return compose(round, [shown], {
    about: (name) => `the website ${name}, which this conversation has up for review`,
    task: `Handle it.${image ? ' There is a picture: tavirn_reply review_image gives it.' : ''} At the end call tavirn_reply review_result with status (completed or blocked), a summary for the person who wrote it, and verified_url, the page on which you saw the result; if nothing had to be changed, outcome_kind conclusion in its place. batch_id: ${ref}`,
  });
}
