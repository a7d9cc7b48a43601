import { Failure } from '../../../app/lib/contracts/failure.js';
import type { FeedbackQuery, ReviewFeedbackPage } from '../../../app/lib/contracts/sources/reviews.js';
import type { Now } from '../../../app/lib/contracts/time.js';

export interface CollaborationQuery extends FeedbackQuery {
  action: 'events' | 'recent';
  authorization_revision?: number;
}

interface Entry {
  value?: ReviewFeedbackPage;
  success: number;
  /** The revision of the cache at which `value` was read. */
  revision: number;
  attempt: number;
  pending?: Promise<ReviewFeedbackPage | undefined>;
  visible(): boolean;
}

const freshFor = 300_000;
const entryLimit = 64;
const filters = ['platform', 'target', 'status', 'q', 'from', 'to', 'cursor'] as const;

export type CollaborationCache = ReturnType<typeof createCollaborationCache>;

/** The hosted collaboration reads: each kept five minutes, and read only for a page that is looked at. */
export function createCollaborationCache(reader: (input: CollaborationQuery) => Promise<unknown>, now: Now) {
  const entries = new Map<string, Entry>();
  let revision = 0;

  const isFresh = (entry: Entry | undefined) =>
    Boolean(entry?.value && entry.revision === revision && now() - entry.success < freshFor);

  async function readInto(
    key: string,
    entry: Entry,
    input: CollaborationQuery,
  ): Promise<ReviewFeedbackPage | undefined> {
    for (;;) {
      const begun = revision;
      const isWanted = () => begun !== revision && entries.get(key) === entry && entry.visible();
      try {
        const answer = (await reader(input)) as Partial<ReviewFeedbackPage> | null;
        if (!Array.isArray(answer?.items)) throw new Failure('invalid_service_response');
        entry.value = answer as ReviewFeedbackPage;
        entry.success = now();
        entry.revision = begun;
        if (!isWanted()) return entry.value;
      } catch (error) {
        if (!isWanted()) throw error;
      }
    }
  }

  function dropOldest(kept: Entry) {
    for (const [key, entry] of entries) {
      if (entries.size <= entryLimit) return;
      if (entry !== kept && !entry.pending) entries.delete(key);
    }
  }

  async function read(
    input: CollaborationQuery,
    visible: () => boolean,
    force = false,
  ): Promise<ReviewFeedbackPage | undefined> {
    const key = keyOf(input);
    if (!visible()) return entries.get(key)?.value;
    const entry = entries.get(key) ?? { success: 0, revision: -1, attempt: 0, visible };
    entries.set(key, entry);
    entry.visible = visible;
    if (entry.pending) return entry.pending;
    if (!force && isFresh(entry)) return entry.value;
    entry.attempt = now();
    entry.pending = readInto(key, entry, input).finally(() => {
      delete entry.pending;
      dropOldest(entry);
    });
    return entry.pending;
  }

  return {
    read,
    peek: (input: CollaborationQuery) => entries.get(keyOf(input))?.value,
    due: (input: CollaborationQuery) => !isFresh(entries.get(keyOf(input))),
    /** Whether the regular look after what no hint announced should read again. */
    fallbackDue(input: CollaborationQuery) {
      const entry = entries.get(keyOf(input));
      return !entry || (!entry.pending && !isFresh(entry) && now() - entry.attempt >= freshFor);
    },
    invalidate() {
      revision += 1;
    },
    reset() {
      entries.clear();
      revision += 1;
    },
  };
}

const keyOf = (input: CollaborationQuery) =>
  JSON.stringify([input.action, input.authorization_revision, ...filters.map((name) => input[name] || '')]);
