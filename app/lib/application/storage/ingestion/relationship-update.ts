import { codeOf } from '../../../contracts/failure.js';
import type { ObservedEvent } from '../../../contracts/artifacts/relationship-projection.js';
import type { RelationshipSnapshot } from '../../../contracts/artifacts/relationship-snapshot.js';
import { eventBody, type EventBody, type Stored } from '../../../data-contracts/index.js';
import { createFolderWatch } from '../../../host/events/journal-folders.js';
import { manifestsFolder, noticesFolder, readWaitReasons, receiptsFolder } from '../../../host/events/journal-files.js';
import { noticeKey, readNotificationEvent } from '../../../host/reception/notices.js';
import type { Pace } from '../../../host/pace.js';
import { readRelationshipEvidence } from '../../../host/events/relationship-evidence.js';
import type { AgentsRepository } from '../../../repositories/agents-sqlite.js';
import type { EventsRepository, SaveEvent } from '../../../repositories/events/events-sqlite.js';
import { eventNumbers, eventsNumbered, formerBatchPortion } from '../../../repositories/storage/ingestion-reads.js';
import type { RelationsRepository } from '../../../repositories/relations/relations-sqlite.js';
import { createBindingChanges, type BindingsStore } from './binding-changes.js';
import { enrichEvent } from './enrichment.js';
import { createHistoryReader, groupsOf } from './histories.js';
import { createHistoryIndex } from './history-index.js';
import type { IngestionStorage, JournalOwner } from './journal-capture.js';
import { createSnapshotWriter, type SnapshotWriterDependencies } from './snapshot-writer.js';

export interface RelationshipUpdateDependencies extends Omit<SnapshotWriterDependencies, 'index'> {
  eventsStore: EventsRepository;
  agentsStore: Pick<AgentsRepository, 'saveConversations'>;
  relationsStore: Pick<RelationsRepository, 'save' | 'purge'>;
  bindingsStore: BindingsStore;
  storage: IngestionStorage;
}

/** How long one pass may go on with the first look, in milliseconds. */
const firstLookShare = 2000;

/** So many new events don't wait until the first look comes to them. */
const newsFirst = 500;

/** How long the event loop may be held at once, in milliseconds; the first slice is small to learn the pace. */
const sliceTime = 15;
const firstSlice = 8;

/**
 * Keeps events and relationships up to date with everything that they are derived from. The first look goes
 * through the whole history, over several passes where it is long; from then on only what changed is done again.
 */
export function createRelationshipUpdate(owner: JournalOwner, deps: RelationshipUpdateDependencies) {
  const { statePath, device, partition } = owner;
  const { eventsStore, storage } = deps;
  const index = createHistoryIndex();
  const histories = createHistoryReader(statePath, device, { ...index, eventsStore });
  const snapshots = createSnapshotWriter(statePath, device, { ...deps, index });
  const bindings = createBindingChanges(deps.bindingsStore, statePath, device);
  const notices = createFolderWatch(noticesFolder(statePath, partition));
  const manifests = createFolderWatch(manifestsFolder(statePath));
  const receipts = createFolderWatch(receiptsFolder(statePath));
  let waitReasons: ReadonlyMap<string, string> = new Map();
  let senderActive = false;
  /** Events with a reminder under way. */
  const sending = new Set<string>();

  const changedBatches = new Set<string>();
  /** Events to do again. */
  const touched = new Set<string>();
  /** The first look has come to this event; null after its end. */
  let position: string | null = '';
  /** Events that it did before their turn, together with others. */
  const ahead = new Set<string>();
  let knowsFormerBatches = false;

  /** What the first look hasn't come to yet needs no second one. */
  function touch(events: Iterable<string>): void {
    for (const event of events) {
      if (position === null || event <= position || ahead.has(event)) touched.add(event);
    }
  }

  const touchNumbered = (numbers: readonly number[]) => touch(eventsNumbered(statePath, numbers));

  /** What just came in goes first, unless it is a whole backlog. */
  function received({ id, targets }: EventBody): void {
    if (touched.size < newsFirst) touched.add(id);
    else touch([id]);
    for (const { batch_id } of targets) if (batch_id) index.addFormerBatch({ event: id, batch: batch_id });
  }

  /** `since`: when the pass began to look. What is derived from older facts must not seem newer than what came later. */
  async function update(sender: boolean, since: number, pace: Pace): Promise<void> {
    await findChanges(sender, pace);
    await findFormerBatches(pace);
    await inSlices(bindings.ended, pace, (some) => {
      for (const id of some) {
        deps.relationsStore.purge(statePath, device, id);
        bindings.purged(id);
      }
    });
    await inSlices(bindings.changed, pace, (some) => {
      saveSound(some, relate, bindings.leaveOut);
      for (const id of some) bindings.changed.delete(id);
    });
    await inSlices(touched, pace, (some) => updateEvents(some, since, some.length === touched.size));
    await lookOn(since, pace);
    if (position !== null || snapshots.isComplete()) return;
    await pace.rest();
    storage.enter(() => snapshots.save([], true));
  }

  function relate(some: readonly string[]): void {
    const snapshot = snapshots.project({ records: some.flatMap((id) => bindings.record(id) ?? []) });
    deps.agentsStore.saveConversations(statePath, device, snapshot.conversations);
    snapshots.save([snapshot], false);
  }

  async function findChanges(sender: boolean, pace: Pace): Promise<void> {
    await notices.look(pace, (key) => touchNumbered(index.eventsOfNotice(key)));
    const changeBatch = (batch: string) => void ((position !== '' || ahead.size > 0) && changedBatches.add(batch));
    await manifests.look(pace, changeBatch);
    await receipts.look(pace, changeBatch);
    const reasons = readWaitReasons(statePath, partition);
    for (const batch of new Set([...reasons.keys(), ...waitReasons.keys()])) {
      if (reasons.get(batch) !== waitReasons.get(batch)) changeBatch(batch);
    }
    waitReasons = reasons;
    if (sender !== senderActive) touch(sending);
    senderActive = sender;
    await bindings.find(pace, (binding) => touchNumbered(index.eventsOfBinding(binding)));
    await inSlices(changedBatches, pace, (some) => {
      touch(eventsStore.inBatches(statePath, device, some));
      for (const batch of some) {
        touch(index.eventsOfFormerBatch(batch));
        changedBatches.delete(batch);
      }
    });
  }

  async function findFormerBatches(pace: Pace): Promise<void> {
    if (knowsFormerBatches) return;
    for (const table of ['event_changes', 'event_observations'] as const) {
      for (let after = 0; ; await pace.rest()) {
        const rows = formerBatchPortion(statePath, device, table, after, 1000);
        if (!rows) break;
        rows.found.forEach(index.addFormerBatch);
        after = rows.last;
      }
    }
    knowsFormerBatches = true;
  }

  async function lookOn(since: number, pace: Pace): Promise<void> {
    const until = performance.now() + firstLookShare;
    for (let size = firstSlice; position !== null && performance.now() < until;) {
      const from: string = position;
      await pace.rest();
      size = slice(size, () => {
        const next = eventsStore.portion(statePath, device, from, size).map(({ id }) => id);
        const events = next.filter((id) => !ahead.has(id));
        if (events.length > 0) updateEvents(events, since, false);
        for (const id of next) ahead.delete(id);
        position = next.at(-1) ?? null;
      });
    }
  }

  /** Runs through a set that shrinks on the way. */
  async function inSlices(members: Set<string>, pace: Pace, run: (some: string[]) => void): Promise<void> {
    for (let size = firstSlice; members.size > 0;) {
      await pace.rest();
      const some: string[] = [];
      for (const member of members) if (some.push(member) >= size) break;
      size = slice(size, () => run(some));
    }
  }

  /** Does that many at once, and tells how many the next slice may take on. */
  function slice(size: number, run: () => void): number {
    const started = performance.now();
    storage.enter(run);
    const growth = sliceTime / (performance.now() - started);
    return Math.ceil(size * Math.min(Math.max(growth, 0.3), 1.5));
  }

  function updateEvents(ids: readonly string[], since: number, last: boolean): void {
    const found = histories.connected(ids);
    const stored = eventsStore.some(statePath, device, [...new Set([...ids, ...found.keys()])]);
    const enriched = stored.flatMap((event) => enrich(event) ?? []);
    if (enriched.length > 0) {
      storage.write(() =>
        eventsStore.saving(statePath, device, (save) => enriched.forEach((change) => saveDerived(save, change, since))),
      );
      histories.read(enriched.map(({ event }) => event.id)).forEach((rows, id) => found.set(id, rows));
    }
    const numbers = eventNumbers(statePath, device, [...found.keys()]);
    for (const { id, targets, provider, source_event_id, source } of stored) {
      const number = numbers.get(id);
      if (number === undefined) continue;
      index.addNotice(noticeKey(provider, source_event_id, source.id), number);
      index.addHistory(number, found.get(id) ?? [], new Set(targets.flatMap(({ batch_id }) => batch_id ?? [])));
    }
    saveSound(
      groupsOf(found),
      (groups) => snapshots.save(groups.map(projectGroup), last && position === null),
      (group) => index.setFindings(idsOf(group), { unmatched_events: 0, warnings: ['domain_invalid_record'] }),
    );
    for (const id of [...ids, ...found.keys()]) {
      touched.delete(id);
      if (position !== null && id > position) ahead.add(id);
    }
  }

  /** The event with its derived facts, when they are new. */
  function enrich(stored: Stored<'events'>): Enriched | null {
    const event = eventBody(stored);
    const { id, provider, source_event_id, source } = event;
    const key = noticeKey(provider, source_event_id, source.id);
    const enriched = enrichEvent(event, {
      notice() {
        if (!notices.has(key)) return null;
        const notice = readNotificationEvent(notices.folder, provider, source_event_id, source.id);
        if (notice?.deliveries.some(({ status }) => status === 'running')) sending.add(id);
        else sending.delete(id);
        return notice;
      },
      senderActive,
      waitReasons,
    });
    return enriched && { event, enriched };
  }

  function projectGroup(events: readonly ObservedEvent[]): RelationshipSnapshot {
    const targets = events.flatMap((event) => event.targets);
    const named = new Set(targets.map(({ relationship }) => relationship?.binding_id ?? ''));
    const snapshot = snapshots.project({
      records: [...named].flatMap((id) => bindings.record(id) ?? []),
      events,
      evidence: readRelationshipEvidence(statePath, events, (batch) => manifests.has(batch) || receipts.has(batch)),
    });
    index.setFindings(idsOf(events), snapshot);
    // What only depends on a binding was saved when the binding changed.
    const entries = snapshot.entries.filter(({ event_id }) => event_id);
    return { ...snapshot, conversations: [], artifacts: [], relationships: [], entries };
  }

  return { update, received };
}

const idsOf = (events: readonly ObservedEvent[]) => [...new Set(events.map(({ id }) => id))];

/** Saves all at once; where one of them breaks its contract, only that one is left out. */
function saveSound<Item>(
  items: readonly Item[],
  save: (items: readonly Item[]) => void,
  leaveOut: (item: Item) => void,
): void {
  try {
    save(items);
  } catch (error) {
    if (!codeOf(error).startsWith('domain_invalid_record')) throw error;
    if (items.length === 1) leaveOut(items[0]!);
    else for (const item of items) saveSound([item], save, leaveOut);
  }
}

interface Enriched {
  event: EventBody;
  enriched: EventBody;
}

function saveDerived(save: SaveEvent, { event, enriched }: Enriched, since: number): void {
  const capture_origin = 'derived_observation' as const;
  const derived = { observed_at: Math.max(since, event.observed_at ?? 0), capture_origin };
  try {
    save({ ...enriched, ...derived });
  } catch (error) {
    if (!codeOf(error).startsWith('domain_invalid_record')) throw error;
    // The notice holds what no record may.
    save({ ...event, ...derived, notification_error: 'invalid_notification_journal' });
  }
}
