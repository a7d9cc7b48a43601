import type { DomainContext } from '../../../contracts/domain-context.js';
import type { Metadata } from '../../../data-contracts/index.js';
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

interface Dependencies extends Omit<RelationshipUpdateDependencies, 'now' | 'revision' | 'storage'> {
  relationsStore: Pick<RelationsRepository, 'save' | 'emptyTimelines' | 'purge' | 'revision'>;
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

/** Turns the Bridge's journals into stored events and relationships. One pass at a time: the caller sees to it. */
export function createDomainIngestion({ now = Date.now, ...deps }: Dependencies) {
  const { eventsStore, relationsStore } = deps;
  let current: ReturnType<typeof follow> | null = null;
  const remembered = createFileMemory<Standing>();

  /** What is known of one account's stores, as long as nobody else writes to them. */
  function follow(owner: JournalOwner, { metadata: { revision }, relations, ...stores }: Standing) {
    const { statePath, device } = owner;
    const state = { revision };
    let close: (() => Promise<void>) | null = null;
    const storage: IngestionStorage = {
      enter: (run) =>
        withDomainStorage(statePath, () => {
          close ??= keepStoresOpen(statePath);
          return run();
        }),
      write: (run) =>
        storage.enter(() => {
          const before = eventsStore.revision(statePath, device);
          try {
            return run();
          } finally {
            state.revision += eventsStore.revision(statePath, device) - before;
          }
        }),
    };
    const handover = createHandover(owner, { eventsStore, storage });
    const from = handover.take(stores.handover, { events: revision, relations });
    const updates = createRelationshipUpdate(
      owner,
      { ...deps, now, storage, revision: () => state.revision },
      from?.relationships,
    );
    const saved = updates.received;
    const journals = createJournalCapture(owner, { eventsStore, now, storage, saved, from: from?.history });
    return {
      owner,
      state,
      journals,
      updates,
      /** Gives the revision of the relationships after a pass, and leaves word for the next process. */
      conclude(before: number): number {
        const now = close ? relationsStore.revision(statePath, device) : before;
        const history = journals.position;
        const relationships = updates.position();
        if (history && relationships)
          handover.leave({ events: state.revision, relations: now }, { history, relationships });
        return now;
      },
      async leave(): Promise<void> {
        const leaving = close;
        close = null;
        await leaving?.();
      },
    };
  }

  /** How the stores stand. While they rest, a pass doesn't even enter them. */
  function standing(owner: JournalOwner) {
    const { statePath, device, partition } = owner;
    const files = (['coordination', 'agents', 'events', 'relations'] as const).map((name) =>
      domainFile(statePath, name),
    );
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
    let stores = standing(owner);
    if (stores.clearing) {
      await finishClearings(statePath);
      stores = standing(owner);
    }
    const { metadata, relations } = stores;
    const same = current && JSON.stringify(current.owner) === JSON.stringify(owner);
    if (!current || !same || current.state.revision !== metadata.revision) {
      current = follow(owner, stores);
    }
    const { state, journals, updates, conclude, leave } = current;

    const pace = createPace(15, assertCurrent);
    try {
      const counts = await journals.capture(metadata, pace);
      await updates.update(senderActive, since, pace);
      return {
        ...metadata,
        ...counts,
        event_revision: state.revision,
        relationship_revision: conclude(relations),
      };
    } finally {
      await leave();
    }
  };
}
