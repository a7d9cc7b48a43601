import { codeOf } from '../../../contracts/failure.js';
import type { ObservedEvent } from '../../../contracts/artifacts/relationship-projection.js';
import type { RelationshipSnapshot } from '../../../contracts/artifacts/relationship-snapshot.js';
import type { EventBody } from '../../../data-contracts/index.js';
import { createFolderWatch, type FolderPosition } from '../../../host/events/journal-folders.js';
import { manifestsFolder, noticesFolder, readWaitReasons, receiptsFolder } from '../../../host/events/journal-files.js';
import { noticeKey } from '../../../host/reception/notices.js';
import type { Pace } from '../../../domain/pace.js';
import { readRelationshipEvidence } from '../../../host/events/relationship-evidence.js';
import type { AgentsRepository } from '../../../repositories/agents-sqlite.js';
import type { EventsRepository } from '../../../repositories/events/events-sqlite.js';
import {
  deliveryPortion,
  eventNumbers,
  eventsNumbered,
  noticeSourcePortion,
} from '../../../repositories/storage/ingestion-reads.js';
import type { RelationsRepository } from '../../../repositories/relations/relations-sqlite.js';
import { createBindingChanges, type BindingsStore } from './binding-changes.js';
import { createDerivedFacts, type Circumstances } from './derived-facts.js';
import { createFirstLook } from './first-look.js';
import { createHistoryReader, observedEvents } from './histories.js';
import { createHistoryIndex, type Contributions } from './history-index.js';
import type { IngestionStorage, JournalOwner } from './journal-capture.js';
import { createSnapshotWriter, type SnapshotWriterDependencies } from './snapshot-writer.js';

export interface RelationshipUpdateDependencies extends Omit<SnapshotWriterDependencies, 'index' | 'complete'> {
  eventsStore: EventsRepository;
  agentsStore: Pick<AgentsRepository, 'saveConversations'>;
  relationsStore: Pick<RelationsRepository, 'save' | 'emptyTimelines' | 'purge'>;
  bindingsStore: BindingsStore;
  storage: IngestionStorage;
}

/** All that the relationships were derived from, when they were last complete. */
export interface RelationshipPosition {
  notices: FolderPosition;
  manifests: FolderPosition;
  receipts: FolderPosition;
  bindings: string | null;
  circumstances: Circumstances;
  contributions: Contributions;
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
 * through the whole history, over several passes where it is long; from then on only what changed is done again,
 * also by a later process that goes on `from` there.
 */
export function createRelationshipUpdate(
  owner: JournalOwner,
  deps: RelationshipUpdateDependencies,
  from?: RelationshipPosition,
) {
  const { statePath, device, partition } = owner;
  const { eventsStore, storage } = deps;
  const index = createHistoryIndex(from?.contributions);
  const histories = createHistoryReader(statePath, device, { ...index, eventsStore });
  const snapshots = createSnapshotWriter(statePath, device, { ...deps, index, complete: from !== undefined });
  const bindings = createBindingChanges(deps.bindingsStore, statePath, device, from && { stamp: from.bindings });
  const notices = createFolderWatch(noticesFolder(statePath, partition), from?.notices);
  const manifests = createFolderWatch(manifestsFolder(statePath), from?.manifests);
  const receipts = createFolderWatch(receiptsFolder(statePath), from?.receipts);
  const circumstances = from?.circumstances;
  const derivedFacts = createDerivedFacts(statePath, device, { eventsStore, storage, notices, from: circumstances });

  const changed = { notices: new Set<string>(), batches: new Set<string>(), bindings: new Set<string>() };
  /** Events to do again. */
  const touched = new Set<string>();
  const firstLook = createFirstLook(
    (after) => eventsStore.portion(statePath, device, after, 200).map(({ id }) => id),
    from !== undefined,
  );
  let knowsHistory = false;

  function touch(events: Iterable<string>): void {
    for (const event of events) if (firstLook.hasSeen(event)) touched.add(event);
  }

  const touchNumbered = (numbers: readonly number[]) => touch(eventsNumbered(statePath, numbers));

  /** What just came in goes first, unless it is a whole backlog. */
  function received({ id, targets }: EventBody): void {
    if (touched.size < newsFirst) touched.add(id);
    else touch([id]);
    for (const { batch_id } of targets) if (batch_id) index.addFormerBatch(id, batch_id);
  }

  /** `since`: when the pass began to look. What is derived from older facts must not seem newer than what came later. */
  async function update(sender: boolean, since: number, pace: Pace): Promise<void> {
    await findChanges(sender, pace);
    if (bindings.ended.size > 0) await deps.relationsStore.emptyTimelines(statePath, device, [...bindings.ended]);
    await emptyInSlices(bindings.ended, pace, (some) => {
      for (const id of some) {
        deps.relationsStore.purge(statePath, device, id);
        bindings.purged(id);
      }
    });
    await emptyInSlices(bindings.changed, pace, (some) => saveSound(some, saveBindings, bindings.leaveOut));
    await updateTouched(since, pace);
    await lookOn(since, pace);
    if (!firstLook.done || snapshots.isComplete()) return;
    await pace.rest();
    storage.enter(() => snapshots.save({}, true));
  }

  function saveBindings(some: readonly string[]): void {
    const snapshot = snapshots.project({ records: some.flatMap((id) => bindings.record(id) ?? []) });
    deps.agentsStore.saveConversations(statePath, device, snapshot.conversations);
    snapshots.save(snapshot, false);
  }

  async function findChanges(sender: boolean, pace: Pace): Promise<void> {
    await notices.look(pace, (key) => changed.notices.add(key));
    const changeBatch = (batch: string) => void changed.batches.add(batch);
    const unsure = [await manifests.look(pace, changeBatch), await receipts.look(pace, changeBatch)];
    if (unsure.includes(true)) touch(index.doubtful());
    const changes = derivedFacts.look(readWaitReasons(statePath, partition), sender);
    changes.batches.forEach(changeBatch);
    touch(changes.events);
    const busy = !firstLook.done || touched.size + changed.notices.size + changed.batches.size > 0;
    await bindings.find(pace, busy, (binding) => changed.bindings.add(binding));
    if (!busy && changed.bindings.size === 0) return;

    await learnHistory(pace);
    // Otherwise it still comes to all of them.
    if (!firstLook.begun) Object.values(changed).forEach((names) => names.clear());
    await emptyInSlices(changed.notices, pace, (some) => touchNumbered(some.flatMap(index.eventsOfNotice)));
    await emptyInSlices(changed.bindings, pace, (some) => touchNumbered(some.flatMap(index.eventsOfBinding)));
    await emptyInSlices(changed.batches, pace, (some) => {
      touch(eventsStore.inBatches(statePath, device, some));
      for (const batch of some) touch(index.eventsOfFormerBatch(batch));
    });
  }

  /** Learns which events a change concerns, as far as that isn't found on the way. */
  async function learnHistory(pace: Pace): Promise<void> {
    if (knowsHistory) return;
    for (const table of ['event_changes', 'event_observations'] as const) {
      await throughRows(pace, (after) => {
        const rows = deliveryPortion(statePath, device, table, after, 1000);
        rows?.found.forEach(index.addDelivery);
        return rows?.last;
      });
    }
    if (from) {
      await throughRows(pace, (after) => {
        const rows = noticeSourcePortion(statePath, device, after, 1000);
        for (const { provider, source_event_id, source, number } of rows?.found ?? []) {
          index.addNotice(noticeKey(provider, source_event_id, source), number);
        }
        return rows?.last;
      });
    }
    knowsHistory = true;
  }

  async function lookOn(since: number, pace: Pace): Promise<void> {
    const until = performance.now() + firstLookShare;
    while (!firstLook.done && performance.now() < until) {
      await pace.rest();
      for (const event of firstLook.next()) touched.add(event);
      await updateTouched(since, pace);
    }
  }

  /** Runs through a set and empties it on the way, in slices that take about the same time. */
  async function emptyInSlices(members: Set<string>, pace: Pace, run: (some: string[]) => void): Promise<void> {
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
    await emptyInSlices(new Set(touched), pace, (some) =>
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
      const last = firstLook.done && [...touched].every((id) => done.has(id));
      await saveEntries(parts, last, pace);
      for (const id of done) {
        touched.delete(id);
        firstLook.saw(id);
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

  return {
    update,
    received,
    /** To be asked after a pass that was done to its end. Null while the first look goes on. */
    position: (): RelationshipPosition | null =>
      firstLook.done
        ? {
            notices: notices.position,
            manifests: manifests.position,
            receipts: receipts.position,
            bindings: bindings.stamp,
            circumstances: derivedFacts.circumstances(),
            contributions: index.contributions(),
          }
        : null,
  };
}

/** Until a portion finds no more rows. */
async function throughRows(pace: Pace, portion: (after: number) => number | undefined): Promise<void> {
  for (let after = portion(0); after !== undefined; after = portion(after)) await pace.rest();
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
