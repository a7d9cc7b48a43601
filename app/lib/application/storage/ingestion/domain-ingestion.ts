/*
 * Carries journal entries into the event and relationship stores, or hands back the last result
 * when nothing it looks at has moved. A pass stamps its sources, reads how the stores stand,
 * reuses or rebuilds the account's state in memory, captures the journals and then updates the
 * relationships. That state holds only while its event revision equals the stored one. Whatever
 * the outcome, the pass closes the stores that it opened.
 */
import type { DomainContext } from '../../../contracts/domain-context.js';
import type { Log } from '../../../contracts/log.js';
import type { Metadata } from '../../../data-contracts/index.js';
import { historyViewFile } from '../../../host/events/history-view.js';
import {
  feedFolder,
  historyFolder,
  manifestsFolder,
  noticesFolder,
  queueFile,
  receiptsFolder,
} from '../../../host/events/journal-files.js';
import { fileStamp } from '../../../host/events/journal-folders.js';
import { createFileMemory } from '../../../host/file-memory.js';
import { createPace } from '../../../host/pace.js';
import type { CheckpointCounts } from '../../../repositories/events/checkpoints-sqlite.js';
import type { RelationsRepository } from '../../../repositories/relations/relations-sqlite.js';
import {
  domainFile,
  finishClearings,
  keepStoresOpen,
  unfinishedClearings,
  withDomainStorage,
} from '../../../repositories/storage/index.js';
import { createHandover, readHandover } from './handover.js';
import { createJournalCapture, type IngestionStorage, type JournalOwner } from './journal-capture.js';
import { createRelationshipUpdate, type RelationshipUpdateDependencies } from './relationship-update.js';

/**
 * `storage` and `revision` are made for each account in `follow`; `now` comes back as optional,
 * with the system clock as default.
 */
interface Dependencies extends Omit<RelationshipUpdateDependencies, 'now' | 'revision' | 'storage'> {
  relationsStore: Pick<RelationsRepository, 'save' | 'emptyTimelines' | 'purge' | 'revision'>;
  log: Log;
  now?: () => number;
}

type IngestionContext = Pick<DomainContext, 'statePath' | 'device' | 'partition'> &
  Partial<Pick<DomainContext, 'assertCurrent' | 'senderActive'>>;

/** The events' metadata as the pass found it, with what came of it. */
type IngestionResult = Metadata & CheckpointCounts & { event_revision: number; relationship_revision: number };

interface Standing {
  metadata: Metadata;
  /** The revision of the relationships. */
  relations: number;
  clearing: boolean;
  handover: string;
}

/** Even if nothing seems to move: whoever writes into a file leaves its folder's time stamp alone. */
const longestRest = 30_000;

const domains = ['coordination', 'agents', 'events', 'relations'] as const;

/** All that a pass looks at. */
function sourcesOf({ statePath, partition }: JournalOwner): string[] {
  const databases = [...domains.map((name) => domainFile(statePath, name)), `${statePath}.bindings.sqlite`];
  // With a write-ahead log, SQLite can commit to the `-wal` file and leave the main file
  // untouched, so both are looked at.
  return [
    ...databases.flatMap((file) => [file, `${file}-wal`]),
    ...[feedFolder, historyFolder, noticesFolder, queueFile].map((at) => at(statePath, partition)),
    ...[historyViewFile, manifestsFolder, receiptsFolder].map((at) => at(statePath)),
  ];
}

/** Turns the Bridge's journals into stored events and relationships. One pass at a time: the caller sees to it. */
export function createDomainIngestion({ now = Date.now, ...deps }: Dependencies) {
  const { eventsStore, relationsStore } = deps;
  // Holds one account at a time: a pass for another owner replaces it.
  let current: ReturnType<typeof follow> | null = null;
  const remembered = createFileMemory<Standing>();
  /** The last pass, if it left nothing to do. */
  let rested: { as: string; result: IngestionResult } | null = null;

  /** What is known of one account's stores, as long as nobody else writes to them. */
  function follow(owner: JournalOwner, { metadata: { revision }, relations, ...stores }: Standing) {
    const { statePath, device } = owner;
    const state = { revision };
    // Null until a pass first enters the storage, and again after `leave`. One opening serves all
    // entries of a pass.
    let close: (() => Promise<void>) | null = null;
    const storage: IngestionStorage = {
      enter: (run) =>
        withDomainStorage(statePath, () => {
          close ??= keepStoresOpen(statePath);
          return run();
        }),
      write: (run) =>
        storage.enter(() => {
          // Adds only what this write changed instead of copying the stored revision. With the
          // count at 40, a foreign write to 41 and then an own one to 43 give 42. That isn't 43,
          // so the next pass builds the state anew; a copied 43 would hide the foreign write.
          const before = eventsStore.revision(statePath, device);
          try {
            return run();
          } finally {
            // Counts what was written before a failure too. The revision is read as soon as `run`
            // returns, so its writes must be done by then.
            state.revision += eventsStore.revision(statePath, device) - before;
          }
        }),
    };
    const handover = createHandover(owner, { eventsStore, storage });
    // Undefined unless the word fits this version and both revisions; then both parts start
    // without a position.
    const from = handover.take(stores.handover, { events: revision, relations });
    // Comes before the journals, which need its `received`. `revision` is a function because the
    // count moves on with each write.
    const updates = createRelationshipUpdate(
      owner,
      { ...deps, now, storage, revision: () => state.revision },
      from?.relationships,
    );
    const saved = updates.received;
    const journals = createJournalCapture(owner, {
      eventsStore,
      now,
      storage,
      saved,
      log: deps.log,
      from: from?.history,
    });
    return {
      owner,
      state,
      journals,
      updates,
      /** After a pass: leaves word for the next process, once it is through with everything. */
      conclude(before: number): { relations: number; through: boolean } {
        // If the pass never entered the storage, the revision from its start still stands and
        // needn't be read again.
        const now = close ? relationsStore.revision(statePath, device) : before;
        const history = journals.position;
        const relationships = updates.position();
        const through = history !== null && relationships !== null;
        if (through) handover.leave({ events: state.revision, relations: now }, { history, relationships });
        return { relations: now, through };
      },
      async leave(): Promise<void> {
        // Forgotten before the wait, so that the next entry opens the stores again even if closing
        // fails.
        const leaving = close;
        close = null;
        await leaving?.();
      },
    };
  }

  /** How the stores stand. While they rest, a pass doesn't even enter them. */
  function standing(owner: JournalOwner) {
    const { statePath, device, partition } = owner;
    const files = domains.map((name) => domainFile(statePath, name));
    return remembered(files, `${device} ${partition}`, () =>
      withDomainStorage(statePath, () => ({
        metadata: eventsStore.initialize(statePath, device),
        relations: relationsStore.revision(statePath, device),
        clearing: unfinishedClearings(statePath).length > 0,
        handover: readHandover(owner, eventsStore),
      })),
    );
  }

  return async function ingestDomains(context: IngestionContext): Promise<IngestionResult> {
    const { statePath, device, partition, assertCurrent = () => {}, senderActive = false } = context;
    const owner = { statePath, device, partition };
    assertCurrent();
    const since = now();
    // Taken before the stores and journals are read, so that a change during the pass can still
    // show at the next one.
    const stamp = fileStamp(...sourcesOf(owner));
    // Time counts in whole windows, so a rest ends at the next boundary, not 30 seconds after the
    // pass: 59,000 ms is in window 1, 60,000 ms in window 2.
    const as = JSON.stringify([owner, senderActive, Math.floor(since / longestRest), stamp]);
    if (stamp !== null && rested?.as === as) return rested.result;
    rested = null;
    let stores = standing(owner);
    // Finishing a clearing can change the stores, so their standing is read again before anything
    // is built on it.
    if (stores.clearing) {
      await finishClearings(statePath);
      stores = standing(owner);
    }
    const { metadata } = stores;
    // `owner` is a new object in each pass, so its contents are compared, not its identity.
    const same = current && JSON.stringify(current.owner) === JSON.stringify(owner);
    if (!current || !same || current.state.revision !== metadata.revision) {
      current = follow(owner, stores);
    }
    const { state, journals, updates, conclude, leave } = current;

    const pace = createPace(15, assertCurrent);
    try {
      const counts = await journals.capture(metadata, pace);
      await updates.update(senderActive, since, pace);
      const { relations, through } = conclude(stores.relations);
      const revisions = { event_revision: state.revision, relationship_revision: relations };
      const result = { ...metadata, ...counts, ...revisions };
      if (through && counts.pending === 0) rested = { as, result };
      return result;
    } finally {
      await leave();
    }
  };
}
