import { codeOf } from '../../../contracts/failure.js';
import { eventBody, type EventBody, type Stored } from '../../../data-contracts/index.js';
import type { FolderWatch } from '../../../host/events/journal-folders.js';
import { noticeKey, readNotificationEvent } from '../../../host/reception/notices.js';
import type { EventsRepository, SaveEvent } from '../../../repositories/events/events-sqlite.js';
import { enrichEvent } from './enrichment.js';
import type { IngestionStorage } from './journal-capture.js';

interface Dependencies {
  eventsStore: Pick<EventsRepository, 'saving'>;
  storage: IngestionStorage;
  notices: FolderWatch;
  from?: Circumstances;
}

/** How things stood when the events were last brought up to date. */
export interface Circumstances {
  /** By batch. */
  waitReasons: [string, string][];
  senderActive: boolean;
  /** Events with a reminder under way. */
  sending: string[];
}

interface Enriched {
  event: EventBody;
  enriched: EventBody;
}

/** Saves with the events what their reminders and the Bridge's queue tell of them. */
export function createDerivedFacts(statePath: string, device: string, deps: Dependencies) {
  const { eventsStore, storage, notices, from } = deps;
  let waitReasons: ReadonlyMap<string, string> = new Map(from?.waitReasons);
  let senderActive = from?.senderActive ?? false;
  const sending = new Set(from?.sending);

  /** Takes over how things stand, and tells whom the change concerns. */
  function look(reasons: ReadonlyMap<string, string>, sender: boolean): { batches: string[]; events: string[] } {
    const known = new Set([...reasons.keys(), ...waitReasons.keys()]);
    const batches = [...known].filter((batch) => reasons.get(batch) !== waitReasons.get(batch));
    const events = sender === senderActive ? [] : [...sending];
    waitReasons = reasons;
    senderActive = sender;
    return { batches, events };
  }

  /** Gives the ids of the events whose derived facts were new. */
  function save(stored: readonly Stored<'events'>[], since: number): string[] {
    const enriched = stored.flatMap((event) => enrich(event) ?? []);
    if (enriched.length > 0) {
      storage.write(() =>
        eventsStore.saving(statePath, device, (one) => enriched.forEach((change) => saveDerived(one, change, since))),
      );
    }
    return enriched.map(({ event }) => event.id);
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

  return {
    look,
    save,
    circumstances: (): Circumstances => ({ waitReasons: [...waitReasons], senderActive, sending: [...sending] }),
  };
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
