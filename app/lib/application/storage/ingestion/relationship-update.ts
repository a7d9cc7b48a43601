import { codeOf } from '../../../contracts/failure.js';
import type { ObservedEvent } from '../../../contracts/artifacts/relationship-projection.js';
import type { RelationshipSnapshot } from '../../../contracts/artifacts/relationship-snapshot.js';
import type { EventBody } from '../../../data-contracts/index.js';
import { createFolderWatch } from '../../../host/events/journal-folders.js';
import { manifestsFolder, noticesFolder, readWaitReasons, receiptsFolder } from '../../../host/events/journal-files.js';
import { noticeKey } from '../../../host/reception/notices.js';
import type { Pace } from '../../../host/pace.js';
import { readRelationshipEvidence } from '../../../host/events/relationship-evidence.js';
import type { AgentsRepository } from '../../../repositories/agents-sqlite.js';
import type { EventsRepository } from '../../../repositories/events/events-sqlite.js';
import { eventNumbers, eventsNumbered, formerBatchPortion } from '../../../repositories/storage/ingestion-reads.js';
import type { RelationsRepository } from '../../../repositories/relations/relations-sqlite.js';
import { createBindingChanges, type BindingsStore } from './binding-changes.js';
import { createDerivedFacts } from './derived-facts.js';
import { createHistoryReader, observedEvents } from './histories.js';
import { createHistoryIndex } from './history-index.js';
import type { IngestionStorage, JournalOwner } from './journal-capture.js';
import { createSnapshotWriter, type SnapshotWriterDependencies } from './snapshot-writer.js';

export interface RelationshipUpdateDependencies extends Omit<SnapshotWriterDependencies, 'index'> {
  eventsStore: EventsRepository;
  agentsStore: Pick<AgentsRepository, 'saveConversations'>;
  relationsStore: Pick<RelationsRepository, 'save' | 'emptyTimelines' | 'purge'>;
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

/** So many timeline entries are saved at once: events that were delivered together have hundreds. */
const savedAtOnce = 100;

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
  const derivedFacts = createDerivedFacts(statePath, device, { eventsStore, storage, notices });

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
    if (bindings.ended.size > 0) await deps.relationsStore.emptyTimelines(statePath, device, [...bindings.ended]);
    await inSlices(bindings.ended, pace, (some) => {
      for (const id of some) {
        deps.relationsStore.purge(statePath, device, id);
        bindings.purged(id);
      }
    });
    await inSlices(bindings.changed, pace, (some) => saveSound(some, saveBindings, bindings.leaveOut));
    await updateTouched(since, pace);
    await lookOn(since, pace);
    if (position !== null || snapshots.isComplete()) return;
    await pace.rest();
    storage.enter(() => snapshots.save({}, true));
  }

  function saveBindings(some: readonly string[]): void {
    const snapshot = snapshots.project({ records: some.flatMap((id) => bindings.record(id) ?? []) });
    deps.agentsStore.saveConversations(statePath, device, snapshot.conversations);
    snapshots.save(snapshot, false);
  }

  async function findChanges(sender: boolean, pace: Pace): Promise<void> {
    await notices.look(pace, (key) => touchNumbered(index.eventsOfNotice(key)));
    const changeBatch = (batch: string) => void ((position !== '' || ahead.size > 0) && changedBatches.add(batch));
    await manifests.look(pace, changeBatch);
    await receipts.look(pace, changeBatch);
    const changes = derivedFacts.look(readWaitReasons(statePath, partition), sender);
    changes.batches.forEach(changeBatch);
    touch(changes.events);
    await bindings.find(pace, (binding) => touchNumbered(index.eventsOfBinding(binding)));
    await inSlices(changedBatches, pace, (some) => {
      touch(eventsStore.inBatches(statePath, device, some));
      for (const batch of some) touch(index.eventsOfFormerBatch(batch));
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
    while (position !== null && performance.now() < until) {
      await pace.rest();
      const next = eventsStore.portion(statePath, device, position, 200);
      for (const { id } of next) if (!ahead.delete(id)) touched.add(id);
      position = next.at(-1)?.id ?? null;
      await updateTouched(since, pace);
    }
  }

  /** Runs through a set and empties it on the way, in slices that take about the same time. */
  async function inSlices(members: Set<string>, pace: Pace, run: (some: string[]) => void): Promise<void> {
    for (let size = firstSlice; members.size > 0;) {
      await pace.rest();
      const some: string[] = [];
      for (const member of members) if (some.push(member) >= size) break;
      const started = performance.now();
      storage.enter(() => run(some));
      for (const member of some) members.delete(member);
      const growth = sliceTime / (performance.now() - started);
      size = Math.ceil(size * Math.min(Math.max(growth, 0.3), 1.5));
    }
  }

  async function updateTouched(since: number, pace: Pace): Promise<void> {
    // Events that were delivered together are related at once, which takes long enough without this.
    await inSlices(new Set(touched), pace, (some) =>
      derivedFacts.save(eventsStore.some(statePath, device, some), since),
    );
    while (touched.size > 0) {
      await pace.rest();
      const done = new Set<string>();
      const parts: RelationshipSnapshot[] = [];
      storage.enter(() => {
        for (const id of touched) {
          if (!done.has(id)) parts.push(relate(id, since, done));
          if (pace.due) break;
        }
      });
      const last = position === null && [...touched].every((id) => done.has(id));
      await saveEntries(parts, last, pace);
      for (const id of done) {
        touched.delete(id);
        if (position !== null && id > position) ahead.add(id);
      }
    }
  }

  /** Projects an event with all that hang together with it, and adds them to `done`. */
  function relate(event: string, since: number, done: Set<string>): RelationshipSnapshot {
    const found = histories.connected(event);
    const stored = eventsStore.some(statePath, device, [...found.keys()]);
    const enriched = derivedFacts.save(stored, since);
    if (enriched.length > 0) histories.read(enriched).forEach((rows, id) => found.set(id, rows));
    const numbers = eventNumbers(statePath, device, [...found.keys()]);
    for (const { id, targets, provider, source_event_id, source } of stored) {
      const number = numbers.get(id);
      if (number === undefined) continue;
      index.addNotice(noticeKey(provider, source_event_id, source.id), number);
      index.addHistory(number, found.get(id) ?? [], new Set(targets.flatMap(({ batch_id }) => batch_id ?? [])));
    }
    for (const id of [event, ...found.keys()]) done.add(id);
    return project([...found.keys()], observedEvents(found));
  }

  async function saveEntries(parts: readonly RelationshipSnapshot[], last: boolean, pace: Pace): Promise<void> {
    // What only depends on a binding was saved when the binding changed.
    const entries = parts.flatMap((part) => part.entries.filter(({ event_id }) => event_id));
    let obsoleteEntries = parts.flatMap((part) => part.obsoleteEntries);
    for (let from = 0; from < entries.length || obsoleteEntries.length > 0; from += savedAtOnce) {
      await pace.rest();
      const complete = last && from + savedAtOnce >= entries.length;
      storage.enter(() =>
        saveSound(
          entries.slice(from, from + savedAtOnce),
          (some) => snapshots.save({ entries: some, obsoleteEntries }, complete),
          ({ event_id }) =>
            index.setFindings([event_id!], { unmatched_events: 0, warnings: ['domain_invalid_record'] }),
        ),
      );
      obsoleteEntries = [];
    }
  }

  function project(ids: readonly string[], events: readonly ObservedEvent[]): RelationshipSnapshot {
    const targets = events.flatMap((event) => event.targets);
    const named = new Set(targets.map(({ relationship }) => relationship?.binding_id ?? ''));
    const snapshot = snapshots.project({
      records: [...named].flatMap((id) => bindings.record(id) ?? []),
      events,
      evidence: readRelationshipEvidence(statePath, events, (batch) => manifests.has(batch) || receipts.has(batch)),
    });
    index.setFindings(ids, snapshot);
    return snapshot;
  }

  return { update, received };
}

/** Saves all at once; what breaks its contract is found by halves and left out. */
function saveSound<Item>(items: Item[], save: (items: Item[]) => void, leaveOut: (item: Item) => void): void {
  try {
    save(items);
  } catch (error) {
    if (!codeOf(error).startsWith('domain_invalid_record')) throw error;
    if (items.length <= 1) return items.forEach(leaveOut);
    const half = Math.ceil(items.length / 2);
    saveSound(items.slice(0, half), save, leaveOut);
    saveSound(items.slice(half), save, leaveOut);
  }
}
