import application from '../../../../../package.json' with { type: 'json' };
import { parseJSON } from '../../../domain/json.js';
import type { FolderPosition } from '../../../host/events/journal-folders.js';
import type { EventsRepository } from '../../../repositories/events/events-sqlite.js';
import type { IngestionStorage, JournalOwner } from './journal-capture.js';
import type { RelationshipPosition } from './relationship-update.js';

/** The stores' revisions. If anybody else wrote to them since, nothing that was known holds. */
interface Revisions {
  events: number;
  relations: number;
}

export interface Position {
  history: FolderPosition;
  relationships: RelationshipPosition;
}

interface Handover extends Revisions, Position {
  /** Another version may read the journals in another way. */
  version: string;
}

interface Dependencies {
  eventsStore: Pick<EventsRepository, 'saving'>;
  storage: Pick<IngestionStorage, 'enter'>;
}

const { version } = application;
const idOf = (partition: string) => `position/${partition}`;

/** The last process's word, or ''. */
export const readHandover = (
  { statePath, device, partition }: JournalOwner,
  { progress }: Pick<EventsRepository, 'progress'>,
): string => progress(statePath, device, idOf(partition))?.fingerprint ?? '';

/** Lets a process go on where the last one was: looking through a long history again takes minutes. */
export function createHandover({ statePath, device, partition }: JournalOwner, { eventsStore, storage }: Dependencies) {
  const id = idOf(partition);
  let left = '';

  return {
    take(word: string, { events, relations }: Revisions): Position | undefined {
      const found = parseJSON(word) as Handover | undefined;
      if (found?.version !== version || found.events !== events || found.relations !== relations) return undefined;
      left = word;
      return found;
    },
    leave({ events, relations }: Revisions, { history, relationships }: Position): void {
      const text = JSON.stringify({ version, events, relations, history, relationships } satisfies Handover);
      if (text === left) return;
      try {
        storage.enter(() =>
          eventsStore.saving(statePath, device, (_save, checkpoint) =>
            checkpoint({ id, fingerprint: text, status: 'ok' }),
          ),
        );
        left = text;
      } catch {
        // The next process has more to do, that is all.
      }
    },
  };
}
