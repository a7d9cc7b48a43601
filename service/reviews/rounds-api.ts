/*
 * Builds the table of calls through which a signed-in application creates, opens, edits, closes
 * and reads its review rounds. Every call but the creating one finds its round through `roundOf`,
 * which looks only in the caller's own account, so another account's round answers like one that
 * doesn't exist. Handlers change the round objects in place and leave saving to the server. A
 * round starts as a draft, and it takes invitations only while it is active.
 */
import type { Round } from '../../app/lib/contracts/sources/reviews.js';
import { siteList } from '../../app/lib/domain/sources/reviews/sites.js';
import { originService } from '../capabilities.js';
import { deviceOf } from '../devices.js';
import { check, refuse, type Call, type Routes } from '../http.js';
import { checkTime, verifyProof } from '../proofs.js';
import type { Store } from '../store.js';
import { feedbackItem, feedbackPage } from './lists.js';
import type { Pictures } from './pictures.js';
import { close, newId, roundsOf, type ReviewRound } from './rounds.js';

const below = '/api/collaboration/v1/spaces';

/** What the application asks about its rounds. */
export function roundRoutes({ data }: Store, pictures: Pictures): Routes {
  function roundOf({ account, id }: Call): ReviewRound {
    const round = roundsOf(account).find((one) => one.id === id);
    check(round, 'collaboration_not_found', 404);
    return round;
  }

  // The second id of the path is looked up only within the round that the first one names, so a
  // remark's id under another round gives 404.
  function remarkOf(call: Call) {
    const round = roundOf(call);
    const remark = round.remarks.find(({ id }) => id === call.partId);
    check(remark, 'feedback_not_found', 404);
    return { round, remark };
  }

  /** Only the computer that asked for the round may open it, for the conversation that it named then. */
  function open(call: Call, from: ReviewRound['state']): { state: string } {
    const { account, key } = call;
    const round = roundOf(call);
    const { id, device, route, runtime } = round;
    const known = deviceOf(data, account, device);
    // Whatever is thrown in here ends in the same 409. Should `deviceOf` find nothing, reading
    // `publicKey` throws a TypeError, and the catch turns that into the refusal too.
    try {
      const claims = verifyProof(call.data.proof, known!.publicKey!, 'browser-review');
      checkTime(claims.time);
      const expected = {
        ...{ service: originService(data), space: data.spaceId, credential: key.credential },
        ...{ device, round: id, route, runtime },
      };
      // Device, route and runtime are those stored with the round, not those of the request, so a
      // proof signed for another round or conversation doesn't match. Further claims, such as the
      // time, are ignored here.
      const same = Object.entries(expected).every(([name, value]) => claims[name] === value);
      check(same && !known!.revoked, 'device_proof_invalid');
    } catch {
      throw refuse(409, 'receiver_not_verified');
    }
    // An active round passes as well, so a repeated call gets the same answer. A closed round
    // can't be activated, nor a draft reopened.
    check(round.state === from || round.state === 'active', 'collaboration_not_reopenable', 409);
    const others = roundsOf(account).filter((other) => other !== round && other.state === 'active');
    // Active rounds may share a device or a route, but not both: beside an active round for device
    // A and route r, A with s may open, while A with r gets 409.
    const alone = others.every((other) => other.device !== device || other.route !== route);
    check(alone, 'multiple_active_collaborations', 409);
    round.state = 'active';
    return { state: 'active' };
  }

  return {
    [`POST ${below}`]({ account, device, key, data: asked }) {
      const { title, startUrl, pathPrefix = '/', sites, requestId, receiver } = asked;
      // The receiver must be the calling device itself and already have a public key, because
      // opening the round later verifies a proof against that key.
      const own = receiver?.deviceId === device && deviceOf(data, account, device)?.publicKey;
      check(own && receiver.credentialId === key.credential, 'device_mismatch', 403);
      const texts = [title, requestId, receiver.runtime, receiver.sessionId];
      check(
        texts.every((text) => typeof text === 'string' && text.length <= 255) && requestId,
        'invalid_collaboration',
      );
      check(isPage(startUrl) && /^\/[^?#]*$/.test(pathPrefix), 'invalid_collaboration');
      // A repeated request from the same device finds its earlier round, so a retry creates no
      // second one. The answer then holds the stored values, not those of the repeat.
      let round = roundsOf(account).find((one) => one.requestId === requestId && one.device === device);
      if (!round) {
        round = {
          ...{ id: newId(), requestId, device, route: receiver.sessionId, runtime: receiver.runtime, state: 'draft' },
          ...{ title: title.trim(), startUrl: new URL(startUrl).href, pathPrefix, sites: typedSites(sites) },
          ...{ createdAt: Date.now(), invitations: [], endedInvitations: [], people: [], remarks: [] },
        };
        roundsOf(account).push(round);
      }
      return { id: round.id, title: round.title, pathPrefix: round.pathPrefix, startUrl: round.startUrl };
    },

    [`POST ${below}/:id/activate`]: (call) => open(call, 'draft'),
    [`POST ${below}/:id/reopen`]: (call) => open(call, 'closed'),

    [`POST ${below}/:id/invitations`](call) {
      const round = roundOf(call);
      check(round.state === 'active', 'collaboration_not_active', 409);
      const token = newId();
      round.invitations.push(token);
      return { token };
    },

    [`POST ${below}/:id/edit`](call) {
      const round = roundOf(call);
      const { title, startUrl, sites } = call.data;
      check(typeof title === 'string' && title.length <= 255 && isPage(startUrl), 'invalid_collaboration');
      // Sites that are left out stay as they are. A refused list throws before anything is
      // assigned, so the round keeps its old title and page too.
      if (sites !== undefined) round.sites = typedSites(sites);
      Object.assign(round, { title: title.trim(), startUrl: new URL(startUrl).href });
      return {};
    },

    [`POST ${below}/:id/close`](call) {
      close(roundOf(call));
      return {};
    },

    [`GET ${below}/:id`](call): Round {
      const { id, state, title, startUrl, sites, createdAt, runtime } = roundOf(call);
      const inviterName = call.account.user.name;
      // Spreading the length 0 adds nothing, so a round without sites has no `sites` in the
      // answer.
      return { id, state, title, startUrl, ...(sites.length && { sites }), inviterName, createdAt, runtime };
    },

    [`GET ${below}/:id/members`]: (call) => roundOf(call).people.map((person) => ({ ...person, revoked: false })),

    [`GET ${below}/:id/feedback`]: (call) => feedbackPage(roundOf(call), call.query),

    [`GET ${below}/:id/feedback/:id`](call) {
      const { round, remark } = remarkOf(call);
      return feedbackItem(round, remark);
    },

    [`GET ${below}/:id/feedback/:id/image`](call) {
      const { picture } = remarkOf(call).remark;
      return picture ? pictures.link(picture, call.origin) : {};
    },
  };
}

const isPage = (url: unknown): url is string =>
  typeof url === 'string' && url.length <= 2048 && URL.canParse(url) && /^https?:/i.test(url);

function typedSites(sites: unknown): string[] {
  if (sites === undefined) return [];
  try {
    return siteList(sites).map(({ input }) => input);
  } catch {
    throw refuse(400, 'invalid_collaboration_sites');
  }
}
