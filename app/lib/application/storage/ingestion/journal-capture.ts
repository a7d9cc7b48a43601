/*
 * Captures journal files from a feed folder and a history folder as events, and remembers with a
 * checkpoint for each source how it was last read. A pass compares the files with their
 * checkpoints, adds what still waits from earlier passes, and reads the result in slices, each
 * inside one storage write. Feed commits that may go are removed only after the write that stored
 * them. Folder watches and counts live on between passes; a pass that throws drops them, and the
 * next one builds them again.
 */
import { lstatSync, type BigIntStats, type Stats } from 'node:fs';
import { systemCode } from '../../../contracts/failure.js';
import type { Log } from '../../../contracts/log.js';
import type { EventBody, Metadata } from '../../../data-contracts/index.js';
import { sourceFailureCode } from '../../../domain/events/capture-errors.js';
import { normalizeDomainEvent } from '../../../domain/events/event-normalization.js';
import { str, sha256 } from '../../../domain/facts.js';
import { sorted } from '../../../domain/sorted.js';
import { readOwnHidden } from '../../../host/events/history-view.js';
import {
  consumeFeed,
  feedFolder,
  historyFolder,
  historyName,
  readJournalFile,
} from '../../../host/events/journal-files.js';
import { createFolderWatch, type FolderPosition, type FolderWatch } from '../../../host/events/journal-folders.js';
import type { Pace } from '../../../domain/pace.js';
import type { Checkpoint, CheckpointCounts } from '../../../repositories/events/checkpoints-sqlite.js';
import type { EventsRepository, SaveCheckpoint, SaveEvent } from '../../../repositories/events/events-sqlite.js';
import { checkpointsOf, dropCheckpoints, oddCheckpointPortion } from '../../../repositories/storage/ingestion-reads.js';
import { createCheckpointCounts, isSettled, type CheckpointCounter } from './checkpoints.js';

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

interface Dependencies {
  eventsStore: EventsRepository;
  now: () => number;
  storage: IngestionStorage;
  /** Learns of every event that was stored or changed. */
  saved: (event: EventBody) => void;
  log: Log;
  /** How far an earlier process has captured the history folder. */
  from?: FolderPosition;
}

const kinds = ['feed', 'history'] as const;

/**
 * The checkpoint is the one found before reading. `enter` uses it as the state to move the counts
 * away from, so it must match what was counted; undefined stands for a source that has none.
 */
interface Source {
  kind: (typeof kinds)[number];
  name: string;
  checkpoint: Checkpoint | undefined;
}

/** What became of a source. */
interface Outcome extends Omit<Checkpoint, 'id'> {
  /** An event was saved from it, and its checkpoint with it. */
  saved?: boolean;
  /** The captured commit as it was read: its file goes, and no checkpoint stays. */
  consumable?: BigIntStats;
}

/** A commit to the domain feed: a new fact about one task. */
interface FeedCommit {
  record: unknown;
  /**
   * When this is absent, the time of the capture takes its place.
   */
  observed_at?: number;
  /**
   * Only the value true counts, and only for a commit that isn't legacy; otherwise the file stays
   * and keeps a checkpoint.
   */
  consume_after_capture?: boolean;
}

interface Followed extends Record<Source['kind'], FolderWatch> {
  counts: CheckpointCounter;
  /** Captured commits whose files couldn't be removed yet. */
  unconsumed: Set<string>;
}

/** Stores what is new in the journals of one account and device, and counts what couldn't be read. */
export function createJournalCapture(owner: JournalOwner, deps: Dependencies) {
  const { statePath, device, partition } = owner;
  const { eventsStore } = deps;
  const paths = { feed: feedFolder(statePath, partition), history: historyFolder(statePath, partition) };
  /** Begun anew after a failure. */
  let followed: Followed | null = null;
  // Serves only the first start. After a failure it is undefined, so the history folder is then
  // followed without a known position.
  let from = deps.from;

  const fileOf = (kind: Source['kind'], name: string) => `${paths[kind]}/${name}.json`;
  // `addWaiting` takes this id apart again at its slashes: feed, p and a give "feed/p/a.json". A
  // change of the form must be made in both places, and stored checkpoints are found by it too.
  const sourceId = (kind: Source['kind'], name: string) => `${kind}/${partition}/${name}.json`;
  // The prefix makes files be read again that an earlier version read in another way.
  const fingerprintOf = (kind: Source['kind'], { size, mtimeMs }: Stats) =>
    `${kind === 'history' ? 'workspace-timeline:' : ''}${size}:${mtimeMs}`;

  async function capture(metadata: Metadata, pace: Pace): Promise<CheckpointCounts> {
    const enabledAt = metadata.enabled_at!;
    try {
      followed ??= await startFollowing(metadata, pace);
      const { counts: counter, unconsumed } = followed;
      const hidden = await readOwnHidden(statePath, deps.log);
      // What is new stands in the feed: it doesn't wait until the whole history was compared.
      for (const kind of kinds) {
        const news = await findNews(kind, followed, pace);
        for (let next = 0; next < news.length;) {
          await pace.rest();
          const captured = new Map<string, BigIntStats>();
          deps.storage.write(() =>
            eventsStore.saving(statePath, device, (save, checkpoint) => {
              // The body runs before the pace is asked, so a slice takes at least one source even
              // when time is already up, and the outer loop gets on.
              do {
                const source = news[next++]!;
                const outcome = captureSource(source, { hidden, enabledAt, save });
                enter(source, outcome, counter, checkpoint);
                // A commit that is tried again leaves the set here and comes back below if its
                // file still can't be removed.
                unconsumed.delete(source.name);
                if (outcome?.consumable) captured.set(source.name, outcome.consumable);
              } while (next < news.length && !pace.due);
            }),
          );
          // Only now it is certain that they are stored.
          for (const [name, info] of captured) {
            if (!consumeFeed(statePath, partition, fileOf('feed', name), info)) unconsumed.add(name);
          }
        }
      }
      const counts = counter.totals();
      // Counts are written only if one of them differs from the metadata or the account isn't
      // initialized yet; a pass without news writes nothing here.
      const same = (['imported', 'skipped', 'pending'] as const).every((name) => counts[name] === metadata[name]);
      if (!same || !metadata.initialized) {
        await pace.rest();
        deps.storage.write(() => eventsStore.noteCounts(statePath, device, enabledAt, counts));
      }
      return counts;
    } catch (error) {
      // The counter is moved while the write is still running, so after an error it may no longer
      // agree with what is stored. Starting anew counts from the stored checkpoints.
      followed = null;
      from = undefined;
      throw error;
    }
  }

  async function startFollowing(metadata: Metadata, pace: Pace): Promise<Followed> {
    // With a known position and nothing pending, the totals in the metadata are enough to start
    // from. Otherwise the odd checkpoints are read in portions, each beginning after the last one
    // of the portion before, until none comes back.
    const settled = from !== undefined && metadata.pending === 0;
    const counts = createCheckpointCounts(settled ? metadata : undefined);
    for (let after = 0; !settled; await pace.rest()) {
      const portion = oddCheckpointPortion(statePath, device, after, 5000);
      if (!portion) break;
      for (const checkpoint of portion.found) counts.move(checkpoint.id, undefined, checkpoint);
      after = portion.last;
    }
    // Only the history watch goes on from a position; the feed watch starts without one.
    const [feed, history] = [createFolderWatch(paths.feed), createFolderWatch(paths.history, from)];
    return { feed, history, counts, unconsumed: new Set() };
  }

  /** The files to read, in the order of their names. */
  async function findNews(kind: Source['kind'], followed: Followed, pace: Pace): Promise<Source[]> {
    const changed = await findChanged(kind, followed, pace);
    addWaiting(kind, followed, changed);
    const names = await sorted([...changed.keys()], pace);
    return names.map((name) => ({ kind, name, checkpoint: changed.get(name) }));
  }

  type Found = Map<string, Checkpoint | undefined>;

  async function findChanged(kind: Source['kind'], { [kind]: folder }: Followed, pace: Pace): Promise<Found> {
    const changed: Found = new Map();
    const looked = new Map<string, { name: string; fingerprint: string }>();
    // Looks up the checkpoints of up to 500 files at once and keeps the files that aren't settled.
    // Clearing the map lets the next group begin: 1200 files make groups of 500, 500 and 200, the
    // last one compared after the look.
    const compare = () => {
      const stored = checkpointsOf(statePath, device, [...looked.keys()]);
      for (const [source, { name, fingerprint }] of looked) {
        const checkpoint = stored.get(source);
        if (!isSettled(checkpoint, fingerprint)) changed.set(name, checkpoint);
      }
      looked.clear();
    };
    await folder.look(pace, (name, info) => {
      if (info) looked.set(sourceId(kind, name), { name, fingerprint: fingerprintOf(kind, info) });
      if (looked.size === 500) compare();
    });
    if (looked.size > 0) compare();
    return changed;
  }

  /** What failed is tried in every pass, as long as it is there. */
  function addWaiting(kind: Source['kind'], { counts, unconsumed, [kind]: folder }: Followed, changed: Found): void {
    // Collected first, so that the counter isn't changed while its waiting checkpoints are walked
    // through.
    const gone: string[] = [];
    for (const checkpoint of counts.waiting()) {
      const [itsKind, itsPartition, file] = checkpoint.id.split('/') as [string, string, string];
      const name = file.slice(0, -'.json'.length);
      if (itsKind !== kind || itsPartition !== partition) continue;
      if (folder.has(name)) changed.set(name, checkpoint);
      else gone.push(checkpoint.id);
    }
    if (gone.length > 0) dropCheckpoints(statePath, device, gone);
    for (const source of gone) counts.forget(source);
    // These commits left no checkpoint, hence undefined. Reading them again leads to another
    // attempt at removing their files.
    if (kind === 'feed') for (const name of unconsumed) changed.set(name, undefined);
  }

  interface Surroundings {
    hidden: ReadonlySet<string>;
    enabledAt: number;
    save: SaveEvent;
  }

  /** Null: the commit was captured and removed elsewhere. */
  function captureSource({ kind, name }: Source, { hidden, enabledAt, save }: Surroundings): Outcome | null {
    const file = fileOf(kind, name);
    const id = sourceId(kind, name);
    // Stands as the fingerprint if even the file's stats can't be read.
    let fingerprint = 'invalid';
    let legacy = false;
    try {
      // Taken before the content is read: if the file changes in between, the checkpoint holds the
      // older fingerprint, and the next comparison can notice the difference.
      const stats = lstatSync(file);
      legacy = stats.mtimeMs < enabledAt;
      fingerprint = fingerprintOf(kind, stats);
      const { info, value } = readJournalFile(file);
      const commit = kind === 'feed' ? (value as FeedCommit | null) : null;
      const task = (kind === 'feed' ? commit?.record : value) as { id?: unknown; received_at?: unknown } | null;
      const received = task?.received_at;
      if (Number.isSafeInteger(received) && (received as number) > 0) {
        // A usable `received_at` overrules the file time. It is in seconds, so `enabledAt` is
        // rounded down: enabled at 1990000000500 ms, a task received at 1990000000 isn't legacy,
        // one at 1989999999 is.
        legacy = (received as number) < Math.floor(enabledAt / 1000);
      }
      if (hidden.has(`${partition}/${historyName(str(task?.id))}`)) return { fingerprint, status: 'hidden' };

      const event = normalizeDomainEvent(task, commit ? (commit.observed_at ?? deps.now()) : stats.mtimeMs);
      event.capture_origin = commit ? 'source_commit' : legacy ? 'legacy_snapshot' : 'recovery_snapshot';
      // Signals that were saved before know the event by this name.
      if (event.provider === 'google') event.aliases.push(sha256(event.id).slice(0, 32));
      const status = legacy ? 'legacy_imported' : 'ok';
      const transient = !legacy && commit?.consume_after_capture === true;
      const changed = save(event, {
        source: id,
        fingerprint,
        status,
        transient,
        attempts: attemptsOf(task),
        ...(commit && { source_commit_id: id }),
      });
      // Runs inside the storage write, and only if the save changed something; the outcome counts
      // as saved either way.
      if (changed) deps.saved(event);
      return { fingerprint, status, saved: true, consumable: transient ? info : undefined };
    } catch (error) {
      // Commits never change.
      if (kind === 'feed' && systemCode(error) === 'ENOENT') return null;
      const code = sourceFailureCode(error);
      // An error without a source code isn't the fault of this one file: it ends the pass instead
      // of becoming a status.
      if (code === null) throw error;
      return { fingerprint, status: `${legacy ? 'legacy_skipped' : 'pending'}:${code}` };
    }
  }

  function enter(source: Source, outcome: Outcome | null, counter: CheckpointCounter, store: SaveCheckpoint): void {
    if (!outcome) return;
    const { kind, name, checkpoint: before } = source;
    const { fingerprint, status, saved, consumable } = outcome;
    const now = { id: sourceId(kind, name), fingerprint, status };
    const same = before?.fingerprint === fingerprint && before.status === status;
    // A saved event brought its checkpoint along, and an unchanged one needs no write. A file that
    // fails in the same way in every pass therefore costs no checkpoint write.
    if (!saved && !same) store(now);
    // A consumable commit moves to undefined, which takes it out of the counts, as no checkpoint
    // stays for it.
    counter.move(now.id, before, consumable ? undefined : now);
  }

  return {
    capture,
    /** How far the history folder is captured. */
    get position() {
      // Null before the first pass has started following, and again after a pass that failed.
      return followed?.history.position ?? null;
    },
  };
}

function attemptsOf(task: unknown): Record<string, number> {
  const { id, payload } = task as { id: unknown; payload: { attempts?: unknown } };
  const { attempts } = payload;
  // Zero is kept, while negative, fractional or missing numbers give an empty record: task-1 with
  // 2 attempts gives { 'task-1': 2 }, with -1 it gives {}.
  return Number.isSafeInteger(attempts) && (attempts as number) >= 0 ? { [str(id)]: attempts as number } : {};
}
