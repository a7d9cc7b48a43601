import { expect, test } from 'vitest';
import { hex } from '../../../../test/support/signals.js';
import { agentTarget, artifactRecord, eventRecord } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { DeliveryTarget } from '../../data-contracts/index.js';
import type { Provider } from '../../domain/artifacts/artifact-identity.js';
import { captureGoogleSignal, captureWorkspaceDelivery } from './event-signals.js';
import { clearSignalHistory, readSignalEvent, signalDatabaseFile } from './signal-inbox.js';

function comment(
  [provider, kind, id]: [Provider, string, string],
  event_kind: string,
  target: Partial<DeliveryTarget>,
) {
  const artifact = artifactRecord(provider, kind, id);
  const object = { ...artifact, externalId: artifact.id };
  const event_items = [{ comment_id: '42', text: 'Shorter' }];
  return eventRecord('one', { provider, object, event_kind, event_items, targets: [agentTarget(target)] });
}

test.each([
  [captureGoogleSignal, ['google', 'document', 'document_1'], 'google_docs_comment'],
  [captureWorkspaceDelivery, ['figma', 'file', 'designs42'], 'collaboration_push'],
] as const)('%o keeps the latest state of a delivered comment, until it is cleared', (capture, artifact, kind) => {
  const file = signalDatabaseFile(temporaryFolder(), 'a'.repeat(64));
  const save = (target: Partial<DeliveryTarget>) =>
    capture(file, comment([...artifact], kind, { id: hex(1), ...target }));
  expect(save({ status: 'running', updated_at: 2000 })).toBe(1);
  expect(save({ status: 'pending', updated_at: 2000 })).toBe(0);
  expect(save({ status: 'failed', updated_at: 1000 })).toBe(0);
  expect(save({ status: 'done', updated_at: 2000 })).toBe(1);
  expect(readSignalEvent(file, hex(1))).toMatchObject({
    provider: artifact[0],
    bound: true,
    location: { comment_id: '42' },
    target_status: 'done',
  });
  clearSignalHistory(file);
  expect(save({ status: 'failed', updated_at: 3000 })).toBe(0);
  expect(() => capture(file, comment([...artifact], 'comment', {}))).toThrow('domain_invalid_record');
});
