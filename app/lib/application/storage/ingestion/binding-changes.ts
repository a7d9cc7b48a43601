import type { ArtifactBinding } from '../../../contracts/artifacts/artifact-bindings.js';
import { digest } from '../../../domain/facts.js';
import { fileStamp } from '../../../host/events/journal-folders.js';
import type { Pace } from '../../../host/pace.js';
import type { ArtifactRouting } from '../../../repositories/artifacts/artifact-routing.js';

export type BindingsStore = Pick<ArtifactRouting, 'list' | 'deletions'>;

const portion = 500;

/** Follows the bindings of a device, and keeps what is still to be done about their changes. */
export function createBindingChanges(store: BindingsStore, statePath: string, device: string) {
  const active = new Map<string, { record?: ArtifactBinding; content: string }>();
  const changed = new Set<string>();
  const ended = new Set<string>();
  const purged = new Set<string>();
  const file = `${statePath}.bindings.sqlite`;
  let stamp: string | null = null;

  /** Tells each binding that is other than at the last look. */
  async function find(pace: Pace, tell: (binding: string) => void): Promise<void> {
    const now = fileStamp(file, `${file}-wal`);
    if (now !== null && now === stamp) return;
    const over = new Set(store.deletions(statePath, device).map(({ binding_id }) => binding_id));
    const left = new Set(active.keys());
    for await (const record of all(pace)) {
      const { id, status } = record.origin;
      if (status === 'disabled' || status === 'disabling') over.add(id);
      if (over.has(id)) continue;
      left.delete(id);
      const content = digest(record);
      if (active.get(id)?.content !== content) {
        active.set(id, { record, content });
        changed.add(id);
        purged.delete(id);
        tell(id);
      }
    }
    for (const id of left) {
      active.delete(id);
      changed.delete(id);
      tell(id);
    }
    for (const id of over) if (!purged.has(id)) ended.add(id);
    stamp = now;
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
