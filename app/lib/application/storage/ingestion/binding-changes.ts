import type { ArtifactBinding } from '../../../contracts/artifacts/artifact-bindings.js';
import { digest } from '../../../domain/facts.js';
import { fileStamp } from '../../../host/events/journal-folders.js';
import type { Pace } from '../../../domain/pace.js';
import type { ArtifactRouting } from '../../../repositories/artifacts/artifact-routing.js';
import { relationshipIds } from '../../../repositories/storage/ingestion-reads.js';

export type BindingsStore = Pick<ArtifactRouting, 'list' | 'deletions'>;

const portion = 500;

/**
 * Follows the bindings of a device, and keeps what is still to be done about their changes.
 * `from`: how their file stood when an earlier process had done everything.
 */
export function createBindingChanges(
  store: BindingsStore,
  statePath: string,
  device: string,
  from?: { stamp: string | null },
) {
  const active = new Map<string, { record?: ArtifactBinding; content: string }>();
  const changed = new Set<string>();
  const ended = new Set<string>();
  const purged = new Set<string>();
  const file = `${statePath}.bindings.sqlite`;
  let stamp = from?.stamp ?? null;
  let known = false;

  /**
   * Tells each binding that came or went since the last look: what else may change concerns no event.
   * `needed`: they have to be at hand even if nothing has changed.
   */
  async function find(pace: Pace, needed: boolean, tell: (binding: string) => void): Promise<void> {
    const now = fileStamp(file, `${file}-wal`);
    const same = now !== null && now === stamp;
    if (same && (known || !needed)) return;
    const takesOver = from !== undefined && !known;
    const left = new Set(takesOver ? relationshipIds(statePath, device) : active.keys());
    const over = new Set(store.deletions(statePath, device).map(({ binding_id }) => binding_id));
    for await (const record of all(pace)) {
      const { id, status } = record.origin;
      if (status === 'disabled' || status === 'disabling') over.add(id);
      if (over.has(id)) continue;
      const before = active.get(id);
      const content = digest(record);
      const isNew = !left.delete(id) || (before && !before.record);
      if (before?.content === content) continue;
      active.set(id, { record, content });
      if (same && !isNew) continue;
      changed.add(id);
      purged.delete(id);
      if (isNew) tell(id);
    }
    // Whatever else an earlier process knew to be over has no relationship any more.
    if (takesOver) for (const id of over) if (!left.has(id)) purged.add(id);
    for (const id of left) {
      active.delete(id);
      changed.delete(id);
      tell(id);
    }
    for (const id of over) if (!purged.has(id)) ended.add(id);
    stamp = now;
    known = true;
  }

  async function* all(pace: Pace) {
    for (let after = '', more = true; more;) {
      const records = store.list(statePath, device, after, portion);
      for (const record of records) {
        yield record;
        if (pace.due) await pace.rest();
      }
      after = records.at(-1)?.object.externalId ?? '';
      more = records.length === portion;
    }
  }

  return {
    find,
    /** How their file stood when everything about them was found. */
    get stamp() {
      return stamp;
    },
    record: (id: string) => active.get(id)?.record,
    /** It can't be shown, and counts as unknown until it changes. */
    leaveOut(id: string): void {
      delete active.get(id)?.record;
    },
    /** Still to be projected. */
    changed,
    /** Deleted or disabled, and perhaps still among the relationships. */
    ended,
    purged(id: string): void {
      ended.delete(id);
      purged.add(id);
    },
  };
}
