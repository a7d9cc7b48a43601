/*
 * Answers relationship requests with 41 generated conversations and a timeline that is rebuilt for
 * each request from two numbers: the initial feedback count and the present one. The timeline
 * passes through the app's own domain functions, so its nodes and pages are formed by the same
 * code the app uses. A revision number ties the pages of one reading together; growth and deletion
 * raise it, after which requests with the old number fail.
 */
import type { TimelineEntry, TimelineView } from '../../../../app/lib/contracts/artifacts/relationship-views.js';
import { relationshipTimeline, timelineOrder } from '../../../../app/lib/domain/artifacts/relationship-timeline.js';
import { activityNodes, cutPage, timelinePage } from '../../../../app/lib/domain/artifacts/timeline-pages.js';

type Entry = TimelineEntry & { artifact_id: string; generated_title?: boolean };

/**
 * In milliseconds, unlike the event fixtures, which count in seconds from the same moment.
 */
const now = Date.UTC(2026, 2, 5, 10, 42);
const minute = 60_000;
/**
 * Gives 64 hex digits, as a hash would have: 10 becomes 63 zeros and an `a`.
 */
const hash = (index: number) => index.toString(16).padStart(64, '0');

/**
 * Both lists have four items and are walked by the same index, so they stay paired: `reviewer` is
 * always with claude-code, and codex has no agent name.
 */
const runtimes = ['codex', 'claude-code', 'openclaw', 'hermes'] as const;
const agents = ['', 'reviewer', 'main', 'release notes and changelog'];

/**
 * Two rows are edge cases: index 40 has no update time and index 3 has no relationships. The
 * others have one to three, and each is 97 minutes older than the one before.
 */
const conversations = Array.from({ length: 41 }, (_, index) => ({
  id: hash(index + 1),
  runtime: runtimes[index % runtimes.length]!,
  agent: agents[index % agents.length]!,
  reference: `019c2b7e-5d41-7a90-9f3e-${(index * 7919 + 2_849_001).toString(16).padStart(12, '0')}`,
  reviews: [],
  updated_at: index === 40 ? null : now - index * 97 * minute,
  relationship_count: index === 3 ? 0 : 1 + (index % 3),
}));

const artifacts = [
  { id: 'a1', provider: 'github', title: 'Checkout rewrite #218', url: 'https://github.com/relay/checkout/pull/218' },
  { id: 'a2', provider: 'notion', title: 'Launch checklist', url: 'https://notion.so/launch' },
];
/**
 * Both artifacts belong to the first conversation, with ids of 32 ones and 32 twos.
 */
const relationships = artifacts.map(({ id }, index) => ({
  id: `${index + 1}`.repeat(32),
  conversation_id: conversations[0]!.id,
  artifact_id: id,
  status: 'verified',
}));

const comments = [
  'Can we say when refunds arrive? Support gets this question twice a day.',
  'This throws when the cart is empty. Is that what we want here?',
  'The total is rounded before the discount is taken off, so three items at 19.99 come out a cent short.\nRound once, at the end?',
  'Thanks, much clearer. One nit: name the constant.',
];

/**
 * `artifact` is an index into both artifacts and relationships, which have the same order. `more`
 * is spread last, so it can override a default such as `generated_title`.
 */
function entry(id: string, kind: Entry['kind'], artifact: number, at: number, more: object): Entry {
  return {
    ...{ id, kind, node_type: kind === 'association' ? 'artifact_reference' : kind, caused_by: [] },
    conversation_id: conversations[0]!.id,
    relationship_id: relationships[artifact]!.id,
    artifact_id: artifacts[artifact]!.id,
    ...{ occurred_at: at, observed_at: at, source: { module: 'bridge', id: `task-${id}` }, observation_id: id },
    ...{ version_ref: null, content_status: 'not_collected', projection_version: 2, generated_title: true, ...more },
  };
}

const apart = 47 * minute;

/** Feedback with what became of it. That of the first event in the history is still under way. */
function feedback(index: number, first: number): Entry[] {
  // With `first` at 70, index 69 lies 47 minutes back and index 70, the first one grown, falls
  // exactly on `now`. Further growth lies after it, in steps of 47 minutes.
  const at = now - (first - index) * apart;
  const id = `feedback-${index}`;
  const isNewest = index === first - 1;
  // `e1` is the id of the newest event in the event fixtures, so a link from that event finds an
  // entry here.
  const event = isNewest ? 'e1' : `event-${index}`;
  // Indexes 5, 12, 19 and so on are uncertain. The newest of the initial ones is tested first, so
  // it is running whatever its index.
  const status = isNewest ? 'running' : index % 7 === 5 ? 'uncertain' : 'done';
  const text = comments[index % comments.length]!;
  return [
    entry(id, 'feedback', index % 2, at, { title: index % 2 ? '新评论' : 'PR 新行评论', text, event_id: event }),
    entry(`delivery-${index}`, 'delivery', index % 2, at + minute, {
      ...{ title: '原对话处理状态', status, event_id: event, caused_by: [id], batch_id: hash(index) },
    }),
  ];
}

/** `count` pieces of feedback, of which the `first` came until now. */
function timeline(first: number, count: number): Entry[] {
  // The associations come before all feedback: with 70 pieces they lie 3384 and 3358 minutes back,
  // and the oldest feedback 3290.
  const bound = artifacts.map((_, index) =>
    entry(`bound-${index}`, 'association', index, now - (first + 2) * apart + index * 26 * minute, {
      title: '登记产物关联',
    }),
  );
  return [...bound, ...Array.from({ length: count }, (_, index) => feedback(index, first)).flat()].sort(timelineOrder);
}

/** The relationships of the scripted account. `grow` records more feedback, as if it had just arrived. */
export function scriptedRelationships(feedbackCount = 70) {
  let revision = 1;
  let count = feedbackCount;

  function answer({ action, ...input }: Record<string, any>) {
    const { offset = 0, limit = 30, snapshot_at: snapshot } = input;
    // Checked before the action, so it holds for every request that names a snapshot.
    // `observed_at` in an answer is the number to send back.
    if (snapshot !== undefined && snapshot !== revision) throw new Error('relationship_snapshot_expired');
    const common = { schema_version: 1, observed_at: revision, recorded_at: now, warnings: [], capture_error: '' };
    switch (action) {
      case 'list': {
        const found = conversations.filter(
          (item) =>
            (!input.runtime || item.runtime === input.runtime) &&
            `${item.reference} ${item.agent}`.includes(input.q ?? ''),
        );
        // With the default limit, the 41 conversations give a page of 30 with `next` 30, then one
        // of 11 with null.
        const next = offset + limit < found.length ? offset + limit : null;
        return { ...common, items: found.slice(offset, offset + limit), total: found.length, next };
      }
      case 'detail': {
        const conversation = conversations.find(({ id }) => id === input.conversation_id);
        if (!conversation) throw new Error('relationship_not_found');
        // `feedbackCount` stays the fixed point while `count` grows, so older entries keep their
        // times and ids when more arrives. Each known conversation gets this same timeline.
        const nodes = relationshipTimeline(timeline(feedbackCount, count));
        const cut = cutPage(nodes, activityNodes(nodes), {
          ...{ offset, limit, entry_id: input.entry_id, timeline_view: input.timeline_view as TimelineView },
        });
        return { ...common, ...timelinePage(cut, true), conversation, relationships, relationship_count: 2, artifacts };
      }
      case 'event-link': {
        const found = timeline(feedbackCount, count).find(({ event_id }) => event_id === input.event_id);
        return { link: found ? { conversation_id: found.conversation_id, entry_id: found.id } : null };
      }
      case 'delete':
        // Nothing leaves the fixture lists; only the revision moves, so a page asked for with the
        // earlier snapshot is refused.
        revision += 1;
        return { deleted: true, id: input.id };
      default:
        return { ok: true };
    }
  }

  return {
    answer,
    // The revision must rise together with the count, or pages cut from two different timelines
    // would pass as one.
    grow(by = 1) {
      count += by;
      revision += 1;
    },
  };
}
