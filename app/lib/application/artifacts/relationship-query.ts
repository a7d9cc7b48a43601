/*
 * Answers two questions through one function: without a conversation id it lists conversations,
 * with one it gives a page of that conversation's timeline. Input is validated first, before
 * storage is touched. Timelines are kept in memory between calls; when none is at hand, or the
 * kept one no longer matches storage, `detail` gives null and the loop in `queryRelationships`
 * refreshes and tries again. The revision of an answer goes out as `observed_at`, and callers send
 * it back as `snapshot_at` to get further pages of the same state.
 */
import type {
  ConversationItem,
  EventLink,
  FullConversationItem,
  ListedReview,
  RelationshipDetail,
  RelationshipList,
  RelationshipQueryInput,
  ShownEntry,
  TimelineEntry,
} from '../../contracts/artifacts/relationship-views.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { Failure } from '../../contracts/failure.js';
import type { Metadata, Stored } from '../../data-contracts/index.js';
import { relationshipTimestamp } from '../../domain/artifacts/relationship-timeline.js';
import { cutPage, eventTimelineLink, timelinePage } from '../../domain/artifacts/timeline-pages.js';
import { savedSignalID } from '../../domain/events/event-records.js';
import { domainEventPresentation } from '../../domain/events/generated-copy.js';
import { beginning } from '../../domain/facts.js';
import { isHex } from '../../domain/ids.js';
import { addCurrentStatuses } from '../../repositories/events/delivery-details.js';
import { eventsRepository } from '../../repositories/events/events-sqlite.js';
import type { ConversationData, RelationsRepository } from '../../repositories/relations/relations-sqlite.js';
import type { OverviewItem, ReviewEntry } from '../../repositories/relations/relationship-overview-sqlite.js';
import { completeEntries } from '../../repositories/relations/timeline-sqlite.js';
import { withDomainStorage } from '../../repositories/storage/index.js';
import { createConversationTimelines, type ConversationTimeline } from './conversation-timelines.js';

type Owner = Pick<DomainContext, 'statePath' | 'device'>;
type Input = RelationshipQueryInput & { reviews?: readonly ListedReview[] };

/** Answers what the window asks about conversations and what came back to them. */
export function createRelationshipQuery(relations: RelationsRepository) {
  // Shared by all calls on this query, so a timeline that was read once can serve later pages.
  const timelines = createConversationTimelines(relations);

  async function queryRelationships(owner: Owner, input: Input = {}): Promise<RelationshipList | RelationshipDetail> {
    const query = validated(input);
    const conversation = input.conversation_id;
    // An empty id counts as none and gives the list.
    if (!conversation) return list(owner, query);
    // While a backlog comes in, a long timeline would never be read to its end.
    for (let read: number | undefined; ; read = await timelines.refresh({ ...owner, conversation })) {
      // The first pass has no `read` and takes only what is at hand. After a refresh its result
      // goes along, which lets `timelines.current` accept the timeline just read even if the
      // conversation has moved on since.
      const answer = withDomainStorage(owner.statePath, () => detail(owner, conversation, query, read));
      if (answer) return answer;
    }
  }

  async function list({ statePath, device }: Owner, query: Query): Promise<RelationshipList> {
    const { items, total, relationship_total, agents, ...state } = await relations.overview(statePath, device, query);
    // With offset 30, limit 30 and a total of 61 the end is 60, so `next` is 60; with a total of
    // 60 it is null.
    const end = query.offset + query.limit;
    return {
      ...answerOf(state, relations.importReport(statePath, device)),
      items: query.compact ? items : items.map(fullItem),
      total,
      relationship_total,
      agents,
      next: end < total ? end : null,
    };
  }

  /** Null while the timeline isn't at hand. */
  function detail(
    { statePath, device }: Owner,
    conversation: string,
    query: Query,
    read?: number,
  ): RelationshipDetail | null {
    const data = relations.read(statePath, device, conversation);
    const { relationships, artifacts, revision } = data;
    // Only a first page without a snapshot may start at any revision. Everything else has to match
    // the present one, or entries could be skipped or shown twice between pages.
    const continues = query.offset !== 0 || (query.snapshot_at ?? null) !== null;
    if (continues && query.snapshot_at !== revision) throw new Failure('relationship_snapshot_expired');
    if (!data.conversation) throw new Failure('relationship_not_found');
    const timeline = timelines.current({ statePath, device, conversation }, data, read);
    if (!timeline) return null;
    // A review opens its conversation by itself: the filters don't apply then, and there needn't
    // be a relationship.
    const reviewed = query.reviews?.some((review) => review.conversation.id === conversation);
    if (!reviewed && selectRelationships(data, timeline, query).length === 0) {
      throw new Failure('relationship_not_found');
    }

    const cut = cutPage(timeline.nodes, timeline.activity, query);
    const shown = cut.nodes.flatMap(({ entries }) => entries);
    // Has to come before `timelinePage`, which builds the page from this same cut. The steps are
    // included because they show a current status as well.
    addCurrentStatuses(statePath, device, [...shown, ...[...cut.steps.values()].flat()]);
    const page = timelinePage(cut, query.compact);
    const providers = new Map(artifacts.map(({ id, provider }) => [id, provider]));
    const complete = completeEntries(statePath, device, page.entries);
    // The timeline in memory names entries that storage can't complete, as after a clearing that
    // was cut off. It has to be forgotten before giving null, or the next pass could meet the same
    // timeline again and the loop would not end.
    if (!complete) {
      timelines.forget();
      return null;
    }
    const entries = complete.map((entry) => shownEntry(entry, providers.get(entry.artifact_id), query.compact));
    const owning = new Set(entries.map(({ relationship_id }) => relationship_id));
    // A compact answer names only the relationships its entries belong to, and below only their
    // artifacts. `relationship_count` still counts all of them.
    const own = query.compact ? relationships.filter(({ id }) => owning.has(id)) : relationships;
    const made = new Set(own.map(({ artifact_id }) => artifact_id));
    return {
      ...answerOf({ ...data, revision: timeline.revision }, relations.importReport(statePath, device)),
      ...page,
      conversation: data.conversation,
      relationships: own,
      relationship_count: artifacts.length,
      artifacts: artifacts.filter(({ id }) => made.has(id)),
      entries,
      total: timeline.total,
    };
  }

  return {
    queryRelationships,
    /** Where a timeline shows an event, or the saved signal that became one. */
    lookupEventTimeline({ statePath, device }: Owner, event: string, entry?: string): EventLink | null {
      // A saved signal is looked up through the event it became. As long as there is none, it has
      // no place in a timeline and the answer is null.
      const signal = savedSignalID(event);
      const id = signal === null ? event : eventsRepository.resolveSignalAlias(statePath, device, signal);
      return id === null ? null : eventTimelineLink(relations.eventEntries(statePath, device, id), id, entry);
    },
  };
}

const texts = ['q', 'runtime', 'agent_id', 'provider', 'from', 'to', 'conversation_id'] as const;
const day = 86_400_000;

type Query = ReturnType<typeof validated>;

function validated(input: Input) {
  // Defaults stand in for undefined only. A null `limit` or `compact` therefore fails the checks
  // below, while a null `snapshot_at` is accepted and means none.
  const { compact = false, offset = 0, limit = 30, timeline_view = 'all', snapshot_at, entry_id } = input;
  const sound =
    typeof compact === 'boolean' &&
    texts.every(
      (name) => input[name] === undefined || (typeof input[name] === 'string' && input[name].length <= 300),
    ) &&
    [input.from, input.to].every((date) => !date || !Number.isNaN(Date.parse(date))) &&
    (!input.conversation_id || isHex(input.conversation_id, 64)) &&
    Number.isSafeInteger(offset) &&
    offset >= 0 &&
    Number.isSafeInteger(limit) &&
    limit >= 1 &&
    limit <= 50 &&
    (timeline_view === 'activity' || timeline_view === 'all');
  if (!sound) throw new Failure('invalid_relationship_request');
  const { q, runtime, agent_id, provider, from, to } = input;
  // Reviews without a conversation can't be matched to anything and are left out. An absent list
  // stays undefined.
  const reviews = input.reviews?.filter((review): review is ReviewEntry => Boolean(review.conversation));
  return {
    q,
    runtime,
    agent_id,
    provider,
    from,
    to,
    compact,
    offset,
    limit,
    timeline_view,
    snapshot_at: snapshot_at ?? undefined,
    entry_id,
    reviews,
  };
}

/**
 * The names shift here: `observed_at` of the answer is the revision, which `snapshot_at` is
 * compared with later, and the stored `observed_at` goes out as `recorded_at`.
 */
function answerOf({ revision, observed_at = null, coverage = {}, warnings = [] }: Metadata, report: Metadata) {
  const { enabled_at = null, imported = 0, skipped = 0, skip_reasons = {} } = report;
  return {
    schema_version: 1 as const,
    observed_at: revision,
    recorded_at: observed_at,
    coverage,
    warnings,
    import_report: { enabled_at, imported, skipped, skip_reasons },
  };
}

function fullItem({ latest_entry: latest, artifacts = [], ...item }: OverviewItem): FullConversationItem {
  // Undefined without a latest entry. `time!` below is read only in the branch where there is one.
  const time = latest && relationshipTimestamp(latest);
  const provider = artifacts.find(({ id }) => id === latest?.artifact_id)?.provider;
  // A conversation without a latest entry, such as one that only a review brought in, gets an
  // empty status and a fixed summary. Otherwise the kind of the entry's time counts only if
  // `updated_at` is that very time; if something else moved it, the kind is `occurred`.
  return {
    ...(item as Stored<'conversations'> & ConversationItem),
    artifacts,
    providers: [...new Set(artifacts.map((artifact) => artifact.provider))],
    ...(latest
      ? {
          activity_time_kind: time!.at === item.updated_at ? time!.kind : 'occurred',
          activity_status: latest.status || latest.kind,
          summary: latest.title || '产物已关联',
          summary_kind: latest.kind,
          generated_summary: latest.kind === 'feedback' && domainEventPresentation(latest, provider).generated_title,
        }
      : { activity_time_kind: 'observed', activity_status: '', summary: '网页走查' }),
  };
}

/** The relationships that meet the filters. They only decide whether there is anything to show. */
function selectRelationships(
  { conversation, relationships, artifacts }: ConversationData,
  { latest }: ConversationTimeline,
  { q, runtime, agent_id, provider, from, to }: Query,
) {
  const made = new Map(artifacts.map((artifact) => [artifact.id, artifact]));
  const times = relationships.map(({ updated_at, created_at }) => updated_at || created_at || 0);
  // One time for the whole conversation: the latest of its timeline and of all its relationships.
  // The date filters therefore pass or reject all relationships together.
  const activity = Math.max(latest, ...times);
  // `detail` has already refused data without a conversation.
  const { reference, agent, runtime: own, agent_id: ownAgent } = conversation!;
  return relationships.filter(({ artifact_id }) => {
    const artifact = made.get(artifact_id);
    if (!artifact) return false;
    const { title, native_id, url } = artifact;
    // The text filter ignores case and searches conversation and artifact fields alike. `to`
    // includes its whole day: `2020-01-01` lets through what came before midnight UTC at the start
    // of January 2.
    return (
      (!runtime || runtime === own) &&
      (!agent_id || agent_id === ownAgent) &&
      (!provider || provider === artifact.provider) &&
      (!q || JSON.stringify([reference, agent, own, title, native_id, url]).toLowerCase().includes(q.toLowerCase())) &&
      (!from || activity >= Date.parse(from)) &&
      (!to || activity < Date.parse(to) + day)
    );
  });
}

/**
 * Counted in UTF-16 units, as `length` does. `beginning` may return one less so as not to split a
 * character.
 */
const longestText = 256;

type PageEntry = Stored<'timeline_entries'> & TimelineEntry & { timeline_node_id: string };

function shownEntry(entry: PageEntry, provider: string | undefined, compact: boolean): ShownEntry {
  const shown: ShownEntry = entry.kind === 'feedback' ? domainEventPresentation(entry, provider) : entry;
  // Only compact feedback and deliveries that belong to an event are shortened. Other entries have
  // no event to get the rest from and stay whole.
  if (!compact || !entry.event_id || (entry.kind !== 'feedback' && entry.kind !== 'delivery')) return shown;
  // The event itself has the rest.
  const { event_items: _items, actor: _actor, source_url: _source, text, ...brief } = shown;
  // A text of exactly 256 stays as it is and gets no `text_continues`. The mark appears only where
  // something was really cut off.
  if (text === undefined || text.length <= longestText) return { ...brief, text };
  return { ...brief, text: beginning(text, longestText), text_continues: true };
}
