import { createHash } from 'node:crypto';
import { lstatSync, type Stats } from 'node:fs';
import { systemCode } from '../../../contracts/failure.js';
import type { EventBody, Metadata } from '../../../data-contracts/index.js';
import { str } from '../../../domain/facts.js';
import { sourceFailureCode } from '../../../domain/events/journal/capture-errors.js';
import { normalizeDomainEvent } from '../../../domain/events/journal/event-normalization.js';
import { createListing, visit } from '../../../host/journal/folders.js';
import { readHistoryView } from '../../../host/journal/history-view.js';
import { consumeFeed, feedFolder, historyFolder, readJournalFile } from '../../../host/journal/journal-files.js';
import type { Pace } from '../../../host/journal/pace.js';
import type { CheckpointCounts } from '../../../repositories/checkpoints-sqlite.js';
import type { EventsRepository, SaveEvent } from '../../../repositories/events/events-sqlite.js';
import { checkpointPortion, dropCheckpoints } from '../../../repositories/ingestion-reads.js';
import { createCheckpoints, type Checkpoints } from './checkpoints.js';
import { sorted } from './sorted.js';

export interface JournalOwner {
  statePath: string;
  device: string;
  partition: string;
}

/** One entry into the storage for the work of one slice. */
export interface IngestionStorage {
  enter<Result>(run: () => Result): Result;
  /** For what may write events: it keeps count of their revision. */
  write<Result>(run: () => Result): Result;
}

export interface JournalCaptureDeps {
  eventsStore: EventsRepository;
  now: () => number;
  storage: IngestionStorage;
  /** Learns of every event that was stored or changed. */
  saved: (event: EventBody) => void;
}

interface Source {
  kind: 'feed' | 'history';
  name: string;
}

/** A commit to the domain feed: a new fact about one task. */
interface FeedCommit {
  record: unknown;
  observed_at?: number;
  consume_after_capture?: boolean;
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** Stores what is new in the journals of one account and device, and counts what couldn't be read. */
export function createJournalCapture(owner: JournalOwner, deps: JournalCaptureDeps) {
  const { statePath, device, partition } = owner;
  const { eventsStore } = deps;
  const folders = {
    feed: createListing(feedFolder(statePath, partition)),
    history: createListing(historyFolder(statePath, partition)),
  };
  let checkpoints: Checkpoints | null = null;

  const sourceId = ({ kind, name }: Source) => `${kind}/${partition}/${name}`;
  // The prefix makes files be read again that an earlier version read in another way.
  const fingerprintOf = (kind: Source['kind'], { size, mtimeMs }: Stats) =>
    `${kind === 'history' ? 'workspace-timeline:' : ''}${size}:${mtimeMs}`;

  async function capture(metadata: Metadata, pace: Pace): Promise<CheckpointCounts> {
    const enabledAt = metadata.enabled_at!;
    const known = (checkpoints ??= await readCheckpoints(pace));
    try {
      const hidden = new Set((await readHistoryView(statePath))?.hidden);
      const news = await findNews(known, pace);
      for (let next = 0; next < news.length;) {
        await pace.rest();
        deps.storage.write(() =>
          eventsStore.saving(statePath, device, (save) => {
            do captureSource(news[next++]!, { known, hidden, enabledAt, save });
            while (next < news.length && !pace.due);
          }),
        );
      }
      const counts = known.count();
      const same = (['imported', 'skipped', 'pending'] as const).every((name) => counts[name] === metadata[name]);
      // This reads every stored checkpoint, so it is left out while there is nothing to note.
      if (!same || !metadata.initialized) {
        await pace.rest();
        deps.storage.write(() => eventsStore.summarize(statePath, device, enabledAt));
      }
      return counts;
    } catch (error) {
      checkpoints = null;
      throw error;
    }
  }

  async function readCheckpoints(pace: Pace): Promise<Checkpoints> {
    const found = createCheckpoints();
    for (let after = 0; ; await pace.rest()) {
      const rows = checkpointPortion(statePath, device, after, 2000);
      if (rows.length === 0) return found;
      for (const row of rows) found.note(row);
      after = rows.at(-1)!.row;
    }
  }

  /** The files to read, commits first, each folder in the order of its names. */
  async function findNews(known: Checkpoints, pace: Pace): Promise<Source[]> {
    const news: Source[] = [];
    const gone = new Set(known.pending().filter((source) => source.split('/')[1] === partition));
    for (const kind of ['feed', 'history'] as const) {
      const changed: string[] = [];
      await visit(folders[kind], pace, (name, info) => {
        const source = sourceId({ kind, name });
        gone.delete(source);
        if (!known.settled(source, fingerprintOf(kind, info))) changed.push(name);
      });
      for (const name of await sorted(changed, pace)) news.push({ kind, name });
    }
    if (gone.size > 0) {
      dropCheckpoints(statePath, device, [...gone]);
      for (const source of gone) known.forget(source);
    }
    return news;
  }

  interface Slice {
    known: Checkpoints;
    hidden: ReadonlySet<string>;
    enabledAt: number;
    save: SaveEvent;
  }

  function captureSource(source: Source, { known, hidden, enabledAt, save }: Slice): void {
    const { kind, name } = source;
    const file = `${folders[kind].folder}/${name}`;
    const id = sourceId(source);
    let fingerprint = 'invalid';
    let legacy = false;

    const setCheckpoint = (status: string) => {
      const checkpoint = { id, fingerprint, status };
      if (known.has(checkpoint)) return;
      eventsStore.checkpoint(statePath, device, id, fingerprint, status);
      known.note(checkpoint);
    };

    try {
      const stats = lstatSync(file);
      legacy = stats.mtimeMs < enabledAt;
      fingerprint = fingerprintOf(kind, stats);
      const { info, value } = readJournalFile(file);
      const commit = kind === 'feed' ? (value as FeedCommit | null) : null;
      const task = (kind === 'feed' ? commit?.record : value) as { id?: unknown; received_at?: unknown } | null;
      const received = task?.received_at;
      if (Number.isSafeInteger(received) && (received as number) > 0) {
        legacy = (received as number) < Math.floor(enabledAt / 1000);
      }
      if (hidden.has(`${partition}/${sha256(str(task?.id))}.json`)) return setCheckpoint('hidden');

      const event = normalizeDomainEvent(task, commit ? (commit.observed_at ?? deps.now()) : stats.mtimeMs);
      event.capture_origin = commit ? 'source_commit' : legacy ? 'legacy_snapshot' : 'recovery_snapshot';
      // Signals that were saved before know the event by this name.
      if (event.provider === 'google') event.aliases.push(sha256(event.id).slice(0, 32));
      const status = legacy ? 'legacy_imported' : 'ok';
      const transient = !legacy && commit?.consume_after_capture === true;
      const changed = save(event, {
        ...{ source: id, fingerprint, status, transient, attempts: attemptsOf(task) },
        ...(commit && { source_commit_id: id }),
      });
      if (changed) deps.saved(event);
      if (transient) {
        known.forget(id);
        consumeFeed(statePath, partition, file, info);
      } else {
        known.note({ id, fingerprint, status });
      }
    } catch (error) {
      // Commits never change, so one that vanished was captured and removed elsewhere.
      if (kind === 'feed' && systemCode(error) === 'ENOENT') return;
      const code = sourceFailureCode(error);
      if (code === null) throw error;
      setCheckpoint(`${legacy ? 'legacy_skipped' : 'pending'}:${code}`);
    }
  }

  return capture;
}

function attemptsOf(task: unknown): Record<string, number> {
  const { id, payload } = task as { id: unknown; payload: { attempts?: unknown } };
  const { attempts } = payload;
  return Number.isSafeInteger(attempts) && (attempts as number) >= 0 ? { [str(id)]: attempts as number } : {};
}
