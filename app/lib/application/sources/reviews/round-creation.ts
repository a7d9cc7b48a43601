/*
 * Finds or creates the review round of one conversation and answers with its invitation. Stored
 * rounds are first brought in line with the service; a live one that is open here is handed out
 * again, while a matching draft or a half-finished live round is requested once more under its old
 * request id. Otherwise the wishes make a new request. From there the order matters: identify the
 * receiver, create at the service, save here, activate there, then mark it open here. Saving
 * before activation lets a later call find and finish a broken attempt.
 */
import { randomUUID } from 'node:crypto';
import type { ConversationIdentity } from '../../../contracts/artifacts/relationship-snapshot.js';
import { Failure } from '../../../contracts/failure.js';
import type { RoundInvitation } from '../../../contracts/sources/reviews.js';
import { sha256, str } from '../../../domain/facts.js';
import { isHex } from '../../../domain/ids.js';
import { siteList, type SiteRule } from '../../../domain/sources/reviews/sites.js';
import {
  activateRound,
  collaborationEnabled,
  isRequested,
  listRounds,
  reviewConversation,
  roundState,
  roundStates,
  saveRound,
  type ReviewTarget,
  type StoredRound,
} from '../../../repositories/sources/reviews/index.js';
import { inviteTo, pathOf, resultsURL, spaces, type ReviewOperationContext } from './review-context.js';
import { assertVerified, type ReviewReceiver } from './review-receiver.js';
import type { ReadRound, ServiceRound } from './round-reading.js';

/** What an agent or the window wishes for. Members may be missing or anything. */
export interface RoundWishes {
  url?: unknown;
  /** As they were typed. */
  sites?: unknown;
  title?: unknown;
  path_prefix?: unknown;
  request_id?: unknown;
}

interface Dependencies {
  readRound: ReadRound;
  receiver: ReviewReceiver;
  ensureConversations(context: ReviewOperationContext, conversations: ConversationIdentity[]): void;
  wake(): void;
  changed(): void;
}

/** A round of the conversation, as it stands here and at the service. */
interface KnownRound {
  stored: StoredRound;
  remote: ServiceRound;
}

/** What the service is asked to create. */
interface Subject extends Pick<StoredRound, 'url' | 'prefix' | 'title' | 'requestId'> {
  sites?: string[];
}

const { draft, open, reopening } = roundStates;
/**
 * Rounds stored in another state, such as closed, are passed over without asking the service.
 */
const isUsable = (round: { active: number }) => [draft, open, reopening].some((state) => state === round.active);

/** Gives a conversation its round. Wherever it fails, the same call goes on from there. */
export function createRoundCreation({ readRound, receiver, ensureConversations, wake, changed }: Dependencies) {
  // Reads the rounds one after another; a failed read ends the whole creation. The stored state is
  // fetched after the read because reading can change it: a draft that the service calls active
  // becomes open in that step.
  async function roundsOf(context: ReviewOperationContext, conversation: ConversationIdentity): Promise<KnownRound[]> {
    const known: KnownRound[] = [];
    for (const round of listRounds(context, true)) {
      if (!isUsable(round) || round.conversation.id !== conversation.id) continue;
      const remote = await readRound(context, round.id);
      known.push({ remote, stored: roundState(context, round.id)! });
    }
    return known.filter(({ remote }) => !remote.test);
  }

  async function activate(context: ReviewOperationContext, id: string, proof: string): Promise<void> {
    // After an error the round itself is read: if the service calls it active, the activation did
    // arrive. A failure of that second read is dropped, so that the caller sees the first error.
    const answer = context.send(`${pathOf(id)}/activate`, { proof }).catch(async (error: unknown) => {
      // Maybe only its answer was lost.
      const round = await readRound(context, id).catch(() => undefined);
      if (round?.state !== 'active') throw error;
      return round;
    });
    assertVerified((await answer) as ServiceRound);
  }

  /** `calling`: the conversation asks for it itself. */
  return async function createRound(
    context: ReviewOperationContext,
    wishes: RoundWishes,
    target: ReviewTarget,
    calling: boolean,
  ): Promise<RoundInvitation> {
    const conversation = reviewConversation(context, target);
    const known = await roundsOf(context, conversation);
    const live = known.filter(({ remote }) => remote.state === 'active' || remote.state === 'paused');
    if (live.length > 1) throw new Failure('multiple_active_collaborations');
    // A live round wins whatever the wishes say; they are compared with drafts only.
    const previous = live[0] ?? known.find((round) => round.remote.state === 'draft' && isWished(round, wishes));

    if (!previous && !wishes.url && !wishes.sites) throw new Failure('review_site_required');
    // The switch stops new rounds and drafts, but not a round that is already live.
    if (live.length === 0 && !collaborationEnabled(context)) throw new Failure('collaboration_creation_disabled');
    // A live round that isn't open here, such as one paused at the service but still stored as a
    // draft, goes on below and is requested again.
    if (live.length > 0 && previous?.stored.active === open) {
      const { stored, remote } = previous;
      return { ...(await invitation(context, stored.id, str(remote.startUrl) || stored.url)), reused: true };
    }

    receiver.assertReception(target);
    const subject = previous ? subjectOf(previous) : newSubject(context, conversation, wishes, target);
    // A known round keeps its stored route; if it has none, routeOf computes one. The receiver's
    // address and its proof both carry the route, so both come from this one target.
    const routed = { ...target, reviewRoute: previous ? previous.stored.target.reviewRoute : conversation.id };
    const identity = await receiver.identify(context, routed);
    await receiver.assertReady(context, target, calling);
    const { title, url, prefix, sites, requestId } = subject;
    const created = await context.send(spaces, {
      title,
      brief: title,
      startUrl: url,
      pathPrefix: prefix,
      ...(sites && { sites }),
      receiver: identity.address,
      requestId,
    });
    const { id } = created;
    if (!isHex(id, 48)) throw new Failure('invalid_service_response');
    context.assertCurrent();

    // Where the service returns its own address, prefix or title, those are stored, and isWished
    // later compares with them.
    const start = str(created.startUrl) || url;
    saveRound(context, {
      id,
      requestId,
      target: routed,
      url: start,
      prefix: str(created.pathPrefix) || prefix,
      title: str(created.title) || title,
    });
    // Reception may have been lost during the requests above. The round then stays a stored draft.
    receiver.assertReception(target);
    await activate(context, id, identity.prove(id));
    ensureConversations(context, [conversation]);
    activateRound(context, id);
    // From here on feedback can come, whatever becomes of the invitation.
    changed();
    wake();
    // If this fails, the round is already open, and the next call can return it as reused.
    const invited = await invitation(context, id, start);
    context.assertCurrent();
    return invited;
  };
}

const invitation = async (context: ReviewOperationContext, id: string, url: string): Promise<RoundInvitation> => ({
  roundId: id,
  inviteUrl: await inviteTo(context, id),
  resultsUrl: resultsURL(context, id),
  url,
});

/** A draft was never opened. It is taken up again only for the same review. */
function isWished({ stored, remote }: KnownRound, wishes: RoundWishes): boolean {
  // A missing wish fits any draft. With a url alone the first address decides; with sites the
  // whole list must match in order, so two wished sites don't fit a draft that has one.
  const sites = wishedSites(wishes);
  const [title, prefix] = [str(wishes.title).trim(), str(wishes.path_prefix)];
  return (
    (!sites || sites[0]!.url === stored.url) &&
    (!wishes.sites || addresses(sites) === addresses(siteList(remote.sites ?? [stored.url]))) &&
    (!title || title === stored.title) &&
    (!prefix || prefix === stored.prefix)
  );
}

const addresses = (sites: SiteRule[] = []) => sites.map(({ url }) => url).join(' ');

function wishedSites({ sites, url }: RoundWishes): SiteRule[] | undefined {
  if (!sites && !url) return undefined;
  try {
    // A comma in an agent's address belongs to it.
    return siteList(sites || [url]);
  } catch (error) {
    throw new Failure('invalid_review_site', { cause: error });
  }
}

/** The same request once more, so that the service gives the same round. */
const subjectOf = ({ stored, remote }: KnownRound): Subject => ({ ...stored, sites: remote.sites });

/**
 * Called only when no round is taken up again. By then a url or sites are known to be present, so
 * wishedSites returns a list.
 */
function newSubject(
  context: ReviewOperationContext,
  conversation: ConversationIdentity,
  wishes: RoundWishes,
  { session, agent, work_context }: ReviewTarget,
): Subject {
  const sites = wishedSites(wishes)!;
  const { url } = sites[0]!;
  const prefix = str(wishes.path_prefix) || '/';
  // Without a title, conversation 0123456789ab and host example.com give "01234567-example.com".
  const title = str(wishes.title).trim() || `${conversation.id.slice(0, 8)}-${new URL(url).hostname}`;
  // The same request text, conversation, address, prefix and title give the same id, which is how
  // a repeated request is recognised. A change to any of them gives another.
  const named = (request: string) => {
    const target = { session, agent, ...(work_context && { work_context }) };
    return sha256(JSON.stringify([request, target, url, prefix, title])).slice(0, 48);
  };
  const requestId = named(str(wishes.request_id) || randomUUID());
  return {
    url,
    prefix,
    title,
    // Agents like to use a name again after its round was closed.
    requestId: isRequested(context, requestId) ? named(randomUUID()) : requestId,
    ...(prefix === '/' && { sites: sites.map(({ input }) => input) }),
  };
}
