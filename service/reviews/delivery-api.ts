import { check, type Routes } from '../http.js';
import { personOf, roundsOf, siteOf, type Remark, type ReviewRound } from './rounds.js';

const pageLength = 20;

/** How remarks come to the computer of their conversation, and how it tells what became of them. */
export function reviewDeliveryRoutes(): Routes {
  return {
    /** Offered again until the computer says that it has them. */
    'POST /api/collaboration/v1/device/inbox'({ account, device, data: { rounds } }) {
      check(Array.isArray(rounds), 'invalid_rounds');
      const asked = roundsOf(account).filter((round) => round.device === device && rounds.includes(round.id));
      const waiting = asked.flatMap((round) =>
        round.remarks.filter(({ receivedAt }) => !receivedAt).map((remark) => offered(round, remark)),
      );
      return { items: waiting.slice(0, pageLength), hasMore: waiting.length > pageLength };
    },

    'POST /api/collaboration/v1/device/received'({ account, device, data: { items } }) {
      check(Array.isArray(items), 'invalid_feedback_ids');
      for (const { round: id, feedback, revision } of items) {
        const round = roundsOf(account).find((one) => one.id === id && one.device === device);
        const remark = round?.remarks.find((one) => one.id === feedback && one.revision === revision);
        if (remark) remark.receivedAt ??= Date.now();
      }
      return {};
    },

    /** As often as answers get lost, and in any order: an older report never takes anything back. */
    'POST /api/collaboration/v1/spaces/:id/feedback/:id/report'({ account, device, id, partId, data }) {
      const round = roundsOf(account).find((one) => one.id === id && one.device === device);
      const remark = round?.remarks.find((one) => one.id === partId);
      check(remark, 'feedback_not_found', 404);
      const { sequence, payload } = data;
      const { revision, status, summary = '' } = payload ?? {};
      const sound = Number.isSafeInteger(sequence) && /^(delivered|completed|blocked)$/.test(status);
      check(sound && typeof summary === 'string', 'invalid_report');
      // Its author has written something else since.
      if (revision !== remark.revision) return {};
      const now = Date.now();
      if (status !== 'blocked' || summary) remark.deliveredAt ??= now;
      if (status !== 'delivered' && sequence > (remark.result?.sequence ?? 0)) {
        remark.result = { sequence, status, summary, createdAt: now };
      }
      remark.updatedAt = now;
      return {};
    },
  };
}

function offered(round: ReviewRound, remark: Remark) {
  const { id, revision, actorId, text, quote, url, picture } = remark;
  const site = siteOf(round, url);
  // Its page may have left the review since, and the agent will look at one that belongs to it.
  const scope = round.sites.length
    ? { verificationSite: site || round.sites[0] }
    : { verificationStart: round.startUrl, verificationPrefix: round.pathPrefix };
  return {
    ...{ round: round.id, feedback: id, revision, author: personOf(round, actorId), text, quote, url },
    ...{ kind: quote ? 'text' : 'page', image: picture !== undefined, ...scope },
  };
}
