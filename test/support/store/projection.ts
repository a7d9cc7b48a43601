/*
 * Builds a relationship snapshot from bindings, events and reply evidence in three passes. The
 * first makes an entry for each binding, the second matches event targets to bindings and gathers
 * their batches, the third turns batches with evidence into replies. Replies come last because
 * their causes are complete only when all events have been seen. Entries are kept by id, so adding
 * an id again replaces the earlier entry.
 */
import type { ArtifactBinding } from '../../../app/lib/contracts/artifacts/artifact-bindings.js';
import type { ProjectRelationships } from '../../../app/lib/contracts/artifacts/relationship-projection.js';
import type { RelationshipSnapshot } from '../../../app/lib/contracts/artifacts/relationship-snapshot.js';
import type { TimelineFields } from '../../../app/lib/data-contracts/index.js';
import { artifact } from '../../../app/lib/domain/artifacts/artifact-identity.js';
import { hash } from '../../../app/lib/domain/facts.js';
import { timelineEntry } from './records.js';

/**
 * The conversation id is derived from the session alone, so two bindings of one session share it.
 */
const place = ({ session_id, object, origin }: ArtifactBinding) => ({
  conversation_id: hash(['conversation', session_id]),
  relationship_id: origin.id,
  artifact_id: object.externalId,
});

/** A small projection in which, as in the real one, everything depends on what it can depend on. */
export const projectForTest: ProjectRelationships = ({ records, events, evidence, device, observedAt = 1 }) => {
  const entries = new Map<string, TimelineFields>();
  const warnings = new Set<string>();
  const batches = new Map<string, { binding: ArtifactBinding; first: string; causes: Set<string> }>();
  // An entry's own `observed_at` wins over the default: entries about events carry the event's
  // time, those of bindings and replies the time of the projection.
  const add = (entry: Partial<TimelineFields> & { id: string }) =>
    void entries.set(entry.id, timelineEntry({ observed_at: observedAt, ...entry }));
  // Records of other devices are left out. If two share an origin id, the last one counts.
  const bindings = new Map(records.filter((each) => each.device_id === device).map((each) => [each.origin.id, each]));
  let unmatched_events = 0;

  for (const binding of bindings.values()) {
    add({ id: `binding:${binding.origin.id}`, ...place(binding), title: binding.origin.status });
  }
  for (const event of events) {
    let matched = false;
    for (const target of event.targets) {
      const binding = bindings.get(target.relationship?.binding_id ?? '');
      // The target must name the session that its binding has now; after a binding moved to
      // another session, older targets no longer match.
      if (!binding || binding.session_id !== target.target?.session_id) continue;
      matched = true;
      const { id: event_id, observation_id, title, text } = event;
      const common = { ...place(binding), event_id, observation_id, observed_at: event.observed_at };
      // Without the target in this id, two targets of one event for the same binding share a
      // single feedback entry. The delivery id below holds target and observation, so each such
      // pair has its own.
      const feedback = `event:${binding.origin.id}:${event_id}`;
      add({ ...common, id: feedback, kind: 'feedback', node_type: 'feedback', title, text });
      const delivery = `delivery:${binding.origin.id}:${target.id}:${observation_id}`;
      if (event.changed_targets?.includes(target.id)) {
        const kind = { kind: 'delivery', node_type: 'delivery' } as const;
        add({ ...common, ...kind, id: delivery, status: target.status, caused_by: [feedback] });
      }
      if (!target.batch_id) continue;
      // The first matching target that names a batch settles its binding and the event its reply
      // is filed under.
      const batch = batches.get(target.batch_id) ?? { binding, first: event_id, causes: new Set<string>() };
      batches.set(target.batch_id, batch);
      // Comparing by identity works because both objects come from the `bindings` map. A batch met
      // under a second binding keeps only the first one's causes and adds a warning.
      if (batch.binding === binding) batch.causes.add(feedback);
      else warnings.add('reply_evidence_unavailable');
    }
    // An event counts once however many targets it has, and also if it has none.
    if (!matched) unmatched_events++;
  }
  for (const [id, { binding, first, causes }] of batches) {
    const found = evidence.get(id);
    // An error gives a warning and no reply. A manifest without a receipt, or the reverse, gives
    // neither.
    if (found?.error) warnings.add('reply_evidence_unavailable');
    else if (found?.manifest && found.receipt) {
      const reply = { kind: 'reply', node_type: 'reply', status: 'confirmed', event_id: first } as const;
      add({
        ...place(binding),
        ...reply,
        id: `reply:${id}`,
        title: JSON.stringify(found.receipt),
        caused_by: [...causes],
      });
    }
  }
  return {
    ...{ schema_version: 1, observed_at: observedAt, obsoleteEntries: [], unmatched_events, warnings: [...warnings] },
    conversations: [...bindings.values()].map((binding) => ({
      ...{ id: place(binding).conversation_id, runtime: 'openclaw', agent: 'main', reference: binding.session_id },
      ...{ host: '', instance: '', profile: '', context_status: 'not_collected' },
    })),
    artifacts: [...bindings.values()].map(({ object }) => artifact(object)),
    relationships: [...bindings.values()].map((binding) => {
      const { conversation_id, artifact_id, relationship_id: id } = place(binding);
      const { status } = binding.origin;
      return {
        id,
        conversation_id,
        artifact_id,
        status,
        error: '',
        created_at: 1,
        updated_at: 1,
        revision_status: 'not_collected',
      };
    }),
    entries: [...entries.values()],
    coverage: {
      conversation_context: 'not_collected',
      artifact_revisions: 'not_collected',
      content_changes: 'not_collected',
    },
  } as RelationshipSnapshot;
};
