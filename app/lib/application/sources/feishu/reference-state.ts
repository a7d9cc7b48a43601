import type { DocumentSource } from '../../../contracts/sources/connections-state.js';
import { createSerialQueue } from '../../../domain/serial-queue.js';
import type { FeishuObject } from '../../../domain/sources/feishu/documents.js';
import type { CommentReference } from '../../../domain/sources/feishu/reference.js';
import type { SourceOwner } from '../../../host/sources/source-state.js';

export interface QueuedReference extends CommentReference {
  /** The pauses between its tries, in seconds. While the computer sleeps or nothing is received, nobody tries. */
  tried?: number;
}

/** What a receiver keeps, sealed, for one account, device and app. */
export interface ReferenceState {
  /** Not settled yet, oldest first. */
  readonly queue: readonly QueuedReference[];
  /** When others were settled, in Unix seconds, by the event's id. */
  readonly recent: Readonly<Record<string, number>>;
  /** Found for a conversation. */
  readonly documents: Readonly<Record<string, { object: FeishuObject }>>;
  /** The company that the app belongs to. */
  readonly tenant?: string;
  /** What the last permission check found. */
  readonly source?: DocumentSource;
  readonly botId?: string;
  readonly lastEvent?: { status: string; at: number };
}

export interface StoredStates {
  load(owner: SourceOwner): Promise<any>;
  save(owner: SourceOwner, state: ReferenceState): Promise<void>;
}

/** One change after another, each on disk before it counts. Nothing slow may be added here: events wait for it. */
export function createReferenceStates({ load, save }: StoredStates) {
  const queue = createSerialQueue();

  async function read(owner: SourceOwner): Promise<ReferenceState> {
    return { queue: [], recent: {}, documents: {}, ...((await load(owner)) as Partial<ReferenceState> | null) };
  }

  return {
    read,
    /** A change that gives nothing leaves the file alone. */
    change: (owner: SourceOwner, change: (state: ReferenceState) => ReferenceState | undefined) =>
      queue.add(async () => {
        const next = change(await read(owner));
        if (next) await save(owner, next);
      }),
    idle: queue.idle,
  };
}
