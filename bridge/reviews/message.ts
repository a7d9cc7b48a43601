import { str } from '../../app/lib/domain/facts.js';
import type { ReviewJob } from '../../app/lib/repositories/sources/reviews/index.js';
import { compose } from '../delivery/message.js';

/** What the agent is told. Whoever has an invitation writes there. */
export function composeReviewMessage({ ref, round, remark }: ReviewJob): string {
  const { author, text, quote, url, image } = remark;
  const shown = { author: str(author), text: str(text), quote: str(quote), url: str(url) };
  return compose(round, [shown], {
    about: (name) => `the website ${name}, which this conversation has up for review`,
    task: `Handle it.${image ? ' There is a picture: tavirn_reply review_image gives a link to it.' : ''} At the end call tavirn_reply review_result with status (completed, or blocked if it can't be done), a summary for the person who wrote it, and verified_url, the page on which you saw the result; if nothing had to be changed, give outcome_kind conclusion instead of verified_url. The first result is final: if your user has to decide or tell you something first, ask them, and give it only after that.
batch_id: ${ref}`,
  });
}
