import {
  changeTypes,
  isEntityId,
  type AppChange,
  type ChangeType,
  type PublishChange,
} from '../../contracts/app-change.js';
import { Failure } from '../../contracts/failure.js';

interface Dependencies {
  /** The current account, login revision and epoch as one text. */
  scope: () => string;
  streamId: string;
  schedule?: (flush: () => void) => void;
}

/** Unlike a microtask, a tick waits until no promise has anything more to do. */
const afterThisStep = (flush: () => void) => process.nextTick(flush);

/** Merges what is published within one step of the event loop into at most one hint for each type. */
export function createChangeNotifications({ scope, streamId, schedule = afterThisStep }: Dependencies) {
  const listeners = new Set<{ hear: (change: AppChange) => unknown }>();
  let pending = new Map<ChangeType, AppChange>();
  let sequence = 0;

  const publish: PublishChange = (type, entityId) => {
    if (!changeTypes.includes(type) || (entityId !== undefined && !isEntityId(entityId))) {
      throw new Failure('invalid_change_notification');
    }
    const current = scope();
    const earlier = pending.get(type);
    const sameEntity = !earlier || earlier.scope !== current || earlier.entityId === entityId;
    const change: AppChange = { version: 1, type, scope: current, streamId, sequence: ++sequence };
    if (pending.size === 0) schedule(flush);
    pending.set(type, Object.freeze(entityId && sameEntity ? { ...change, entityId } : change));
  };

  function flush() {
    // Receivers drop a hint that is older than the last one they saw, so the order counts.
    const changes = [...pending.values()].sort((a, b) => a.sequence - b.sequence);
    pending = new Map();
    for (const change of changes) {
      if (change.scope !== scope()) continue;
      for (const listener of [...listeners]) if (listeners.has(listener)) void deliver(listener.hear, change);
    }
  }

  return {
    publish,
    subscribe(listener: (change: AppChange) => unknown) {
      if (typeof listener !== 'function') throw new Failure('invalid_change_listener');
      const entry = { hear: listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
  };
}

async function deliver(hear: (change: AppChange) => unknown, change: AppChange) {
  try {
    await hear(change);
  } catch {
    // A hint is never owed: whoever missed it reads again with the next one.
  }
}

export function publishCaptureChanges(publish: PublishChange, changed: { events?: boolean; relationships?: boolean }) {
  if (changed.relationships) publish('relationships.changed');
  if (changed.events) publish('events.changed');
}

const reviewChanges = {
  rounds_changed: ['collaboration.changed', 'relationships.changed'],
  events_changed: ['collaboration.changed', 'collaboration.feedback.changed'],
  intake_changed: ['collaboration.changed', 'relationships.changed', 'collaboration.feedback.changed', 'usage.changed'],
} as const;

export type ReviewStatus = keyof typeof reviewChanges;

export function publishReviewChanges(publish: PublishChange, status: ReviewStatus) {
  for (const type of reviewChanges[status]) publish(type);
}
