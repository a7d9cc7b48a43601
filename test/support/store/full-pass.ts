/*
 * Captures the journals, enriches the stored events, purges what belongs to ended bindings, and
 * projects conversations and relations from all observations. Each stage reads what the earlier
 * ones have stored, so their order matters. The stores are the only link between the stages and
 * the only result.
 */
import { createJournalCapture } from '../../../app/lib/application/storage/ingestion/journal-capture.js';
import { enrichEvent } from '../../../app/lib/application/storage/ingestion/enrichment.js';
import { eventBody } from '../../../app/lib/data-contracts/index.js';
import { noticesFolder, readWaitReasons } from '../../../app/lib/host/events/journal-files.js';
import { readNotificationEvent } from '../../../app/lib/host/reception/notices.js';
import { createPace } from '../../../app/lib/host/pace.js';
import { readRelationshipEvidence } from '../../../app/lib/host/events/relationship-evidence.js';
import { stores } from './ingestion.js';
import { partition } from './journal.js';
import { device } from './records.js';

/** The whole pass, straight through everything that is stored: what the quick one has to come to as well. */
export async function fullPass(statePath: string, senderActive: boolean, now: () => number): Promise<void> {
  const { eventsStore, agentsStore, relationsStore, bindingsStore, project, log } = stores;
  const since = now();
  // Both hooks run the step at once and hand back its result, so nothing is put off or gathered
  // here.
  const storage = { enter: <Result>(run: () => Result) => run(), write: <Result>(run: () => Result) => run() };
  const { capture } = createJournalCapture(
    { statePath, device, partition },
    { eventsStore, now, storage, log, saved: () => {} },
  );
  await capture(eventsStore.initialize(statePath, device), createPace());

  const waitReasons = readWaitReasons(statePath, partition);
  for (const stored of eventsStore.all(statePath, device)) {
    const event = eventBody(stored);
    const { provider, source_event_id, source } = event;
    const notice = () =>
      readNotificationEvent(noticesFolder(statePath, partition), provider, source_event_id, source.id);
    const enriched = enrichEvent(event, { notice, senderActive, waitReasons });
    // An event's time never moves back: with `since` 1000, an event observed at 1200 keeps 1200,
    // while one observed at 800 or without a time gets 1000.
    const observed_at = Math.max(since, event.observed_at ?? 0);
    if (enriched)
      eventsStore.save(statePath, device, { ...enriched, observed_at, capture_origin: 'derived_observation' });
  }

  // Starts with the recorded deletions; the filter below adds bindings that are disabled or being
  // disabled. It must therefore run before the purge, which needs the complete set.
  const ended = new Set(bindingsStore.deletions(statePath, device).map(({ binding_id }) => binding_id));
  const records = bindingsStore.list(statePath, device).filter(({ origin }) => {
    if (origin.status === 'disabled' || origin.status === 'disabling') ended.add(origin.id);
    return !ended.has(origin.id);
  });
  for (const id of ended) relationsStore.purge(statePath, device, id);

  // Read after the enrichment, so that the observations derived above take part in the projection.
  const rows = eventsStore.observations(statePath, device);
  const events = rows.map(({ id, sequence, event, changed_targets = null }) => ({
    ...event,
    ...{ observation_id: id, source_sequence: sequence, changed_targets, legacy_observation: false },
  }));
  const evidence = readRelationshipEvidence(statePath, events);
  const snapshot = project({ records, events, evidence, device, observedAt: now() });
  agentsStore.saveConversations(statePath, device, snapshot.conversations);
  const partial = events.some(({ capture_origin }) => capture_origin !== 'source_commit');
  // A single observation that isn't a source commit makes the history partial. If all are source
  // commits it is `observed_changes`, and with no observations at all `observed_commits`.
  const state_history = partial ? 'partial_snapshots' : events.length > 0 ? 'observed_changes' : 'observed_commits';
  // The revision is read only now, after this pass has written its events, so it covers them as
  // well.
  relationsStore.save(statePath, device, {
    ...snapshot,
    coverage: { ...snapshot.coverage, state_history },
    projection_revision: eventsStore.revision(statePath, device),
  });
}
