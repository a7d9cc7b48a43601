import { Failure } from '../../contracts/failure.js';
import type { SignalRecord } from '../../contracts/reception/signals.js';
import type { DeliveryTarget, EventBody } from '../../data-contracts/index.js';
import { verifyArtifactIdentity } from '../../domain/artifacts/artifact-identity.js';
import { hash } from '../../domain/facts.js';
import { isSignalID } from '../../domain/reception/signal-rules.js';
import { batchWorkspaceProviders } from '../../domain/sources/connections.js';
import { statement } from '../storage/index.js';
import { insertSignal, isVisible, writeInbox } from './signal-file.js';

const workspaceProviders: readonly string[] = ['figma', 'linear', ...batchWorkspaceProviders];
const progress: Partial<Record<DeliveryTarget['status'], number>> = { pending: 0, running: 1, uncertain: 2 };

type Projected = ReturnType<typeof boundComment>;

/*
 * Signals made from events that are stored already. Nothing here calls this: a later window may list them together.
 */

/** A stored comment on a Google document whose conversation is known, as a signal. Gives the number of rows written. */
export function captureGoogleSignal(file: string, event: EventBody): number {
  const refused = 'domain_invalid_record:google_signal';
  const comment = boundComment(event, 'google_docs_comment', refused);
  if (comment.object.provider !== 'google') throw new Failure(refused);
  const projected = hash(event.id).slice(0, 32);
  return write(file, 'google', event, comment, projected, { location: comment.location });
}

/** The same for a comment on a workspace platform, with what was said. */
export function captureWorkspaceDelivery(file: string, event: EventBody): number {
  const refused = 'domain_invalid_record:workspace_signal';
  const comment = boundComment(event, 'collaboration_push', refused);
  const { object, location, target } = comment;
  if (!workspaceProviders.includes(object.provider) || !isSignalID(target.id)) throw new Failure(refused);
  const { text, actor, event_items } = event;
  const details = { location, text, actor, event_items };
  return write(file, `${object.provider}:${object.instance}`, event, comment, target.id, details);
}

function boundComment({ object, event_kind, event_items, targets }: EventBody, kind: string, refused: string) {
  const comment_id = event_items[0]?.comment_id;
  const target = targets.find(({ target_kind, relationship }) => target_kind === 'agent' && relationship?.binding_id);
  if (!object || event_kind !== kind || !comment_id || !target) throw new Failure(refused);
  verifyArtifactIdentity({ ...object, identity_version: 1 });
  return { object, target, location: { comment_id } };
}

function write(
  file: string,
  source: string,
  event: EventBody,
  { object, target }: Projected,
  projected: string,
  details: object,
): number {
  const received = event.received_at ?? event.created_at ?? event.observed_at ?? 0;
  return writeInbox(file, (db) => {
    const known = statement(db, 'SELECT 1 FROM signal WHERE id = ? AND source_id = ?').get(projected, source);
    const signal: SignalRecord = {
      id: isSignalID(target.id) && !known ? target.id : projected,
      provider: object.provider,
      intake: 'inbox',
      topic: 'comment',
      event: event.event_kind,
      object_id: object.native_id,
      object_kind: object.kind,
      external_id: object.externalId,
      instance: object.instance,
      url: event.source_url,
      received_at: Math.floor(received / 1000),
      title: event.title,
      action: event.action,
      ...details,
      bound: true,
      target_status: target.status,
      target_updated_at: target.updated_at ?? event.received_at ?? 0,
      target_progress: progress[target.status] ?? 3,
      target_error: target.last_error,
    };
    if (insertSignal(db, source, signal)) return 1;

    const stored = (name: string) => `coalesce(json_extract(payload, '$.${name}'), 0)`;
    const update = `UPDATE signal SET payload = :payload
      WHERE id = :id AND source_id = :source AND payload <> :payload AND ${isVisible}
        AND (:time > ${stored('target_updated_at')}
          OR (:time = ${stored('target_updated_at')} AND :progress >= ${stored('target_progress')}))`;
    const { id, target_updated_at: time, target_progress } = signal;
    return statement(db, update).run({ id, source, time, progress: target_progress, payload: JSON.stringify(signal) })
      .changes;
  });
}
