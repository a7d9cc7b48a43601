/*
 * Checks and answers the requests to list, show, look up, export and delete relationships.
 * `execute` validates the unknown input first, captures one context and passes that same context
 * through the whole request, so a change of account in between can be noticed by `assertCurrent`.
 * Exporting and deleting also need the revision that the user was shown. Work that waits, for a
 * dialog or a deletion, is followed by another check before its result is used.
 */
import type {
  RelationshipAnswer,
  RelationshipAnswers,
  RelationshipRequest,
} from '../../contracts/artifacts/relationship-requests.js';
import type {
  EventLink,
  ListedReview,
  RelationshipDetail,
  RelationshipList,
  RelationshipQueryInput,
} from '../../contracts/artifacts/relationship-views.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { Failure } from '../../contracts/failure.js';
import { timelineExport, timelineFileName, type TimelineSnapshot } from '../../domain/artifacts/timeline-export.js';
import { isHex } from '../../domain/ids.js';
import { createPace } from '../../host/pace.js';
import type { RelationshipDeletion } from './relationship-deletion.js';

type Awaitable<Value> = Value | Promise<Value>;

interface Dependencies {
  captureContext: () => DomainContext;
  /** Fails while the account, its connection or the application is about to change. */
  assertAvailable: () => void;
  /**
   * The service hands over the revision check, the deletion and its follow-up as one task.
   */
  withDeletion: <Result>(task: () => Promise<Result>) => Promise<Result>;
  deletion: Pick<RelationshipDeletion, 'deleteManagedRelationship' | 'deleteConversationRelationships'>;
  /** Tells the hosted service of deleted bindings. */
  cleanupRoutes: () => Promise<unknown>;
  captureError: () => string;
  reviewList: (context: DomainContext) => Awaitable<ListedReview[]>;
  changed: () => void;
  query: (
    context: DomainContext,
    input: RelationshipQueryInput & { reviews: ListedReview[] },
  ) => Awaitable<RelationshipList | RelationshipDetail>;
  lookupEvent: (context: DomainContext, event: string, entry?: string) => Awaitable<EventLink | null>;
  readTimeline: (context: DomainContext, conversation: string) => Awaitable<TimelineSnapshot>;
  /** Fails when something of it was deleted since. */
  checkTimeline: (context: DomainContext, snapshot: TimelineSnapshot) => void;
  chooseTimelineFile: (name: string) => Promise<{ canceled: boolean; path?: string }>;
  /**
   * Receives the guard so that it can repeat the check while it writes, and not only before.
   */
  writeTimelineFile: (path: string, timeline: object, guard: () => void) => Promise<void>;
}

type Request<Action extends RelationshipRequest['action']> = Extract<RelationshipRequest, { action: Action }>;

/** What the window reads and changes of relationships. */
export function createRelationshipService(deps: Dependencies) {
  const { deletion, captureError } = deps;

  // The order matters: the snapshot is read before the dialog opens, and the user may take long to
  // choose. What was read can be deleted meanwhile, so it is checked again afterwards.
  async function exportTimeline(
    context: DomainContext,
    { conversation_id, authorization_revision }: Request<'export-timeline'>,
  ): Promise<{ ok: true } | { canceled: true }> {
    context.assertCurrent();
    assertSeen(context, authorization_revision);
    const snapshot = await deps.readTimeline(context, conversation_id);
    const timeline = await timelineExport(snapshot, captureError(), createPace());
    const { canceled, path } = await deps.chooseTimelineFile(timelineFileName(conversation_id));
    // A missing path counts as canceled, even if the dialog doesn't say so.
    if (canceled || !path) return { canceled: true };
    const guard = () => {
      context.assertCurrent();
      deps.checkTimeline(context, snapshot);
    };
    // Stops an outdated export before the writer has touched the chosen path.
    guard();
    await deps.writeTimelineFile(path, timeline, guard);
    return { ok: true };
  }

  function remove(context: DomainContext, input: Request<'delete'>) {
    return deps.withDeletion(async () => {
      // Compared inside the task, so the revision is judged when the deletion gets its turn.
      assertSeen(context, input.authorization_revision);
      const { id, conversation_id, confirm } = input;
      // A request names one artifact or one conversation. With both it would be unclear how much
      // to delete; with neither, the undefined `id` goes on to the deletion, which has to judge
      // it.
      if (conversation_id !== undefined && id !== undefined) throw invalid();
      const result =
        conversation_id === undefined
          ? await deletion.deleteManagedRelationship(context, { id, confirm })
          : await deletion.deleteConversationRelationships(context, { conversation_id, confirm });
      // The account may have changed during the deletion, so nobody is notified under an outdated
      // context.
      context.assertCurrent();
      try {
        deps.changed();
      } catch {
        // It is deleted all the same.
      }
      // Not awaited, and a rejection is dropped: the local deletion is the answer, whatever
      // becomes of the routes.
      deps.cleanupRoutes().catch(() => {});
      return result;
    });
  }

  async function read(context: DomainContext, input: Request<'list' | 'detail'>) {
    // A list has no conversation, which the query is told by an empty string.
    const conversation_id = input.action === 'detail' ? input.conversation_id : '';
    const reviews = await deps.reviewList(context);
    const answer = await deps.query(context, { ...input, conversation_id, reviews });
    // Read after the query, so the answer carries the latest capture error.
    return { ...answer, capture_error: captureError() };
  }

  return {
    async execute(input: unknown): Promise<RelationshipAnswer> {
      assertRequest(input);
      const context = deps.captureContext();
      // Comes before `assertAvailable`, so a computer without a device id gets its answer even
      // during a change of account.
      if (!context.device) return withoutDevice(input);
      deps.assertAvailable();
      if (input.action === 'export-timeline') return exportTimeline(context, input);
      if (input.action === 'delete') return remove(context, input);
      // Export and deletion have returned by now; they check the context themselves, at the
      // moments that suit them.
      context.assertCurrent();
      if (input.action !== 'event-link') return read(context, input);
      return { link: await deps.lookupEvent(context, input.event_id, input.entry_id) };
    },
  };
}

const invalid = () => new Failure('invalid_relationship_request');

/**
 * A strict comparison: with revision 7, a missing value, 6 or the text '7' is refused.
 */
function assertSeen({ revision }: DomainContext, shown: unknown): void {
  if (shown !== revision) throw new Failure('selected_service_or_space_changed');
}

/**
 * Reading a list or a link gives an empty answer; detail, export and deletion need something that
 * cannot exist here, so they fail.
 */
function withoutDevice({ action }: RelationshipRequest): RelationshipAnswer {
  if (action === 'event-link') return { link: null };
  if (action !== 'list') throw new Failure('relationship_not_found');
  const empty = { schema_version: 1, items: [], total: 0, relationship_total: 0, next: null, agents: [] };
  return empty as unknown as RelationshipAnswers['list'];
}

const isConversation = (value: unknown) => isHex(value, 64);
const isId = (value: unknown) => typeof value === 'string' && value.length >= 1 && value.length <= 2048;
/**
 * An export takes exactly these members at most; an extra one such as `offset` makes the request
 * invalid.
 */
const exportMembers = ['action', 'conversation_id', 'authorization_revision'];

function assertRequest(value: unknown): asserts value is RelationshipRequest {
  // Null and undefined become an empty object, which then fails for want of an action.
  const input = (value ?? {}) as Record<string, unknown>;
  const { action, conversation_id, event_id, entry_id } = input;
  const atEntry = entry_id === undefined || isId(entry_id);
  // One check for each action; `satisfies` makes the compiler demand an entry when an action is
  // added.
  const sound = {
    list: () => entry_id === undefined,
    detail: () => isConversation(conversation_id) && atEntry,
    'event-link': () => isId(event_id) && atEntry,
    // The members `id`, `confirm` and `authorization_revision` are left to `remove` and the
    // deletion.
    delete: () => entry_id === undefined && (conversation_id === undefined || isConversation(conversation_id)),
    'export-timeline': () =>
      isConversation(conversation_id) && Object.keys(input).every((name) => exportMembers.includes(name)),
  } satisfies Record<RelationshipRequest['action'], () => boolean>;
  // `hasOwn` keeps inherited names such as `toString` from being called as a check.
  const known = typeof action === 'string' && Object.hasOwn(sound, action);
  if (!known || !sound[action as RelationshipRequest['action']]()) throw invalid();
}
