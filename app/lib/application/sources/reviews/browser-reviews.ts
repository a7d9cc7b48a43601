/*
 * Takes requests about website reviews from three sides: the window's actions, a review started
 * for a stored conversation, and an agent's plugin. Each runs inside a named command, whose lease
 * yields the context with the account, its revision and the way to the service; the list needs no
 * lease and is put together from the local store. Window actions are split into reads and changes,
 * and that split also decides the name of their command. Edits and closings go to the service
 * first and into the store second, so a failed request leaves the stored round as it was.
 */
import type { ConversationIdentity } from '../../../contracts/artifacts/relationship-snapshot.js';
import type { ListedReview } from '../../../contracts/artifacts/relationship-views.js';
import { Failure } from '../../../contracts/failure.js';
import type { OperationLease } from '../../../contracts/operations.js';
import type { FeedbackImage, ReviewAnswers, ReviewInput, RoundInvitation } from '../../../contracts/sources/reviews.js';
import type { Stored, WorkContext } from '../../../data-contracts/index.js';
import { isHex } from '../../../domain/ids.js';
import { isShowable } from '../../../domain/reception/picture-size.js';
import type { ReviewOperation } from '../../../domain/sources/reviews/operations.js';
import {
  collaborationEnabled,
  listRounds,
  reportFromSession,
  reviseRound,
  roundState,
  roundStates,
  type ReviewAnswer,
  type ReviewContext,
  type ReviewTarget,
  type StoredRound,
} from '../../../repositories/sources/reviews/index.js';
import { createFeedbackReads } from './feedback-reads.js';
import { inviteTo, pathOf, resultsURL, type ReviewOperationContext } from './review-context.js';
import { createReviewReceiver, type ReceiverNeeds } from './review-receiver.js';
import { createRoundCreation, type RoundWishes } from './round-creation.js';
import { createRoundReading } from './round-reading.js';
import { createRoundReopening } from './round-reopening.js';

/**
 * Includes the receiver's needs because this same object is handed on whole to the receiver and to
 * the reading of rounds.
 */
interface Dependencies extends ReceiverNeeds {
  /** For what needs no service. */
  captureAccount(): ReviewContext;
  context(lease: OperationLease): ReviewOperationContext;
  command<Result>(name: ReviewOperation, task: (lease: OperationLease) => Promise<Result>): Promise<Result>;
  conversations: {
    find(context: ReviewContext, id: string): Stored<'conversations'> | null;
    /** Keeps those that aren't stored yet. */
    ensure(context: ReviewContext, conversations: ConversationIdentity[]): void;
  };
  screenshot(address: string): Promise<string>;
  wake(): void;
  changed(): void;
}

/** Everything that the window can ask for by its action; the rest has a road of its own. */
type Managed = Exclude<ReviewInput['action'], 'list' | 'create' | 'check-browser' | 'last-check'>;
/**
 * Leaves out the same four actions as `Managed`, but from the union of inputs, so that each
 * remaining action keeps its own fields.
 */
type ManagedInput = Exclude<ReviewInput, { action: 'list' | 'create' | 'check-browser' | 'last-check' }>;
/**
 * The defaults give the loose form by which `manage` calls a handler it picked by name. An answer
 * may be a plain value or a promise, since the caller is async.
 */
type Handler<Action extends Managed = Managed, Input = ManagedInput> = (
  context: ReviewOperationContext,
  input: Input,
) => Promise<ReviewAnswers[Action]> | ReviewAnswers[Action];
type Handlers<Actions extends Managed> = {
  [Action in Actions]: Handler<Action, Extract<ReviewInput, { action: Action }>>;
};
/**
 * Whatever isn't named here must have a handler in `reads`, so an action newly added to the
 * contract fails to compile until it is placed in one of the two.
 */
type Changes = 'configure' | 'reopen' | 'invite' | 'edit' | 'close';

/** From an agent's plugin, unchecked but for its conversation. */
interface AgentRequest extends RoundWishes, Omit<ReviewAnswer, 'action'> {
  action: 'review' | ReviewAnswer['action'];
  session: string;
  agent: string;
  work_context?: WorkContext;
}

const invalid = () => new Failure('invalid_review_request');

/** Websites that people review for a conversation: their rounds, invitations, feedback and results. */
export function createBrowserReviews(deps: Dependencies) {
  const { context: contextOf, command, conversations, screenshot, wake, changed } = deps;
  const receiver = createReviewReceiver(deps);
  const readRound = createRoundReading(deps);
  const reopenRound = createRoundReopening({ receiver, wake, changed });
  const createRound = createRoundCreation({
    readRound,
    receiver,
    ensureConversations: conversations.ensure,
    wake,
    changed,
  });
  // Has to be made once, not per request: equal reads share an answer only through the same
  // instance.
  const readFeedback = createFeedbackReads();

  // The gate for handlers that name a round. A malformed id is refused before the store is asked,
  // and one that isn't stored here gets the same error. Paths are then built from the stored id.
  function known(context: ReviewOperationContext, { round }: { round: string }): StoredRound {
    const stored = isHex(round, 48) ? roundState(context, round) : undefined;
    if (!stored) throw invalid();
    return stored;
  }
  const roundPath = (context: ReviewOperationContext, input: { round: string }) => pathOf(known(context, input).id);

  // The round must be stored here, while of the feedback id only the form is checked, before it
  // becomes part of the path.
  function feedbackPath(context: ReviewOperationContext, input: { round: string; feedback: string }): string {
    const path = roundPath(context, input);
    if (!isHex(input.feedback, 48)) throw invalid();
    return `${path}/feedback/${input.feedback}`;
  }

  const reads: Handlers<Exclude<Managed, Changes>> = {
    settings: (context) => ({ enabled: collaborationEnabled(context) }),
    // Only a real `true` switches a flag on: a missing value, or a 1, is sent as false.
    summaries: ({ send }, { activeOnly, includePaused, countsOnly, cursor, status, search }) =>
      send('/api/collaboration/v1/device/summaries', {
        activeOnly: activeOnly === true,
        includePaused: includePaused === true,
        countsOnly: countsOnly === true,
        cursor,
        status,
        search,
      }),
    recent: (context) => readFeedback(context, 'recent', {}),
    events: (context, { cursor, q, status, target, from, to }) =>
      readFeedback(context, 'events', { cursor, search: q, status, target, from, to }),
    overview: (context, input) => readRound(context, known(context, input).id),
    members: (context, input) => context.send(`${roundPath(context, input)}/members`),
    // The values come unchecked, hence the strict comparisons. `newest: true, limit: 20, cursor:
    // 'a/b'` gives `?order=newest&limit=20&cursor=a%2Fb`. A limit of 50 is dropped without an
    // error, and if nothing is left there is no question mark either.
    feedback(context, input) {
      const { newest, limit, cursor } = input as { newest: unknown; limit: unknown; cursor?: string };
      const query = [
        newest === true && 'order=newest',
        limit === 20 && 'limit=20',
        cursor && `cursor=${encodeURIComponent(cursor)}`,
      ].filter(Boolean);
      return context.send(`${roundPath(context, input)}/feedback${query.length ? `?${query.join('&')}` : ''}`);
    },
    'feedback-item': (context, input) => context.send(feedbackPath(context, input)),
    // An image without an address is passed on as it came. Otherwise the picture is fetched here
    // and its data takes the place of the address; data that can't be shown becomes an empty
    // string, with the expiry kept.
    async 'feedback-image'(context, input) {
      const image = (await context.send(`${feedbackPath(context, input)}/image`)) as FeedbackImage & { url?: string };
      if (!image.url) return image;
      const data = await screenshot(image.url);
      return { data: isShowable(data) ? data : '', expiresAt: image.expiresAt };
    },
  };

  const changes: Handlers<Changes> = {
    configure(context, { enabled }) {
      // The type promises a boolean, but the input is checked at run time before it is stored.
      if (typeof enabled !== 'boolean') throw invalid();
      collaborationEnabled(context, enabled);
      changed();
      return { enabled };
    },
    reopen: (context, input) => reopenRound(context, known(context, input)),
    async invite(context, input) {
      const { id, active } = known(context, input);
      // Nothing is fetched for a draft, and the service may know better.
      if (active === roundStates.draft) await readRound(context, id);
      return { inviteUrl: await inviteTo(context, id) };
    },
    async edit(context, input) {
      const { id, url } = known(context, input);
      // The service is always sent a start address, so an edit without one repeats the stored
      // address.
      const { title, brief, startUrl = url, sites } = input;
      // An empty `brief` is still sent, being a string, and so is an empty list of `sites`. What
      // wasn't given is absent from the request.
      const news = { title, ...(typeof brief === 'string' && { brief }), startUrl, ...(sites && { sites }) };
      await context.send(`${pathOf(id)}/edit`, news);
      // Reached only once the service has accepted the edit. The brief and the sites aren't passed
      // to the store.
      reviseRound(context, id, { title, startUrl });
      changed();
      return { ok: true };
    },
    async close(context, input) {
      const { id } = known(context, input);
      await context.send(`${pathOf(id)}/close`, {});
      reviseRound(context, id, { closed: true });
      changed();
      // Comes last, when the store already has the round as closed.
      wake();
      return { ok: true };
    },
  };

  /** What the window asks. */
  function manage(input: ManagedInput): Promise<ReviewAnswers[Managed]> {
    const { action, authorization_revision } = input;
    // Own properties only, so that an action such as `toString` finds nothing inherited. An
    // unknown action lands on `changes` here and is refused by the second check, inside the
    // command.
    const handlers: object = Object.hasOwn(reads, action) ? reads : changes;
    return command(handlers === reads ? 'review-read' : 'review-create', async (lease) => {
      const context = contextOf(lease);
      // A request made under another revision of the authorization is turned down before its
      // handler runs.
      if (authorization_revision !== context.revision || !Object.hasOwn(handlers, action)) throw invalid();
      const answer = (handlers as Record<Managed, Handler>)[action];
      return answer(context, input);
    });
  }

  /** A review that the user starts for a stored conversation. */
  function fromConversation(input: Extract<ReviewInput, { action: 'create' }>): Promise<RoundInvitation> {
    return command('review-create', async (lease) => {
      const context = contextOf(lease);
      const { conversation_id, authorization_revision } = input;
      // Conversation ids are checked for a length of 64, those of rounds and feedback for 48. A
      // malformed id and an outdated revision share one error; a proper id that isn't stored gets
      // another.
      if (!isHex(conversation_id, 64) || authorization_revision !== context.revision) {
        throw new Failure('invalid_relationship_request');
      }
      const conversation = conversations.find(context, conversation_id);
      if (!conversation) throw new Failure('relationship_not_found');
      // The last argument tells who asks: false for the user here, true for the agent itself in
      // `plugin`.
      return createRound(context, input, targetOf(conversation), false);
    });
  }

  /** What agents ask: a review of their own website, a picture of its feedback, and to take their result. */
  function plugin(request: Record<string, unknown>): Promise<unknown> {
    const input = request as unknown as AgentRequest;
    const { action, session, agent, work_context } = input;
    const target: ReviewTarget = { session, agent, ...(work_context && { work_context }) };
    if (action === 'review') {
      return command('review-create', (lease) => createRound(contextOf(lease), input, target, true));
    }
    return command('review-result', async (lease) => {
      const context = contextOf(lease);
      const place = reportFromSession(context, target, { ...input, action });
      // A place that names a round is where a picture is to be fetched from. Anything else is the
      // answer itself, and only then is there something to wake for.
      if ('round' in place) return context.send(`${pathOf(place.round)}/feedback/${place.feedback}/image`);
      wake();
      return place;
    });
  }

  /** The rounds as the relationships show them. Of a missing one only its conversation is left. */
  async function list({ includeMissingConversations = false } = {}): Promise<ListedReview[]> {
    const context = deps.captureAccount();
    const rounds = listRounds(context);
    // Done for missing rounds too, before they are filtered, as their conversation may be all that
    // is returned of them.
    conversations.ensure(
      context,
      rounds.map(({ conversation }) => conversation),
    );
    // With three rounds, one of them missing, this gives two entries by default and three if
    // missing ones are asked for.
    return rounds.flatMap((round): ListedReview[] => {
      if (round.active !== roundStates.missing) return [{ ...round, resultsUrl: resultsURL(context, round.id) }];
      return includeMissingConversations ? [{ conversation: round.conversation }] : [];
    });
  }

  return { list, manage, fromConversation, plugin };
}

function targetOf({ reference, agent, runtime, instance, profile, host }: Stored<'conversations'>): ReviewTarget {
  // No `work_context` marks an OpenClaw conversation: `checkReviewRuntime` branches on its
  // absence.
  if (runtime === 'openclaw') return { session: reference, agent };
  return {
    session: reference,
    agent,
    work_context: {
      runtime,
      instanceId: instance,
      profile,
      host: host ?? '',
      conversationRef: reference,
      sessionRef: reference,
    },
  };
}
