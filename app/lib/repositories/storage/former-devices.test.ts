/*
 * Moves a stored history from one device id to another, breaking the move off again and again, and
 * compares the history before and after. The store is filled by real ingestion and has one cleared
 * event, so hidden events are covered too.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveBindings, testBinding } from '../../../../test/support/store/bindings.js';
import { relationsRepository, startIngestion } from '../../../../test/support/store/ingestion.js';
import { partition, receivedTask, writeCommit } from '../../../../test/support/store/journal.js';
import { device } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import { conversation } from '../../domain/artifacts/relationship-projection.js';
import { createPace } from '../../host/pace.js';
import { eventsRepository } from '../events/events-sqlite.js';
import { formerDevices, moveRecords } from './former-devices.js';
import { clearStoredHistory, eventIsHidden, migrateDomains, readDomain } from './index.js';

const now = 'device-2';

/** Everything but the names that follow the device, and what counts writes. */
function historyOf(statePath: string, owner: string): string {
  // Covers the events file and the relations file, read for one owner.
  const records = [
    eventsRepository.observations(statePath, owner),
    eventsRepository.all(statePath, owner),
    ...(['artifacts', 'relationships', 'timeline_entries'] as const).map((table) =>
      readDomain(statePath, 'relations', table, owner),
    ),
  ];
  const named = new Set(['origin_device_id', 'conversation_id']);
  // A replacer that returns undefined drops the key at any depth, so these two names do not count
  // in the comparison.
  return JSON.stringify(records, (name, value: unknown) => (named.has(name) ? undefined : value));
}

test('what was stored under a former device id moves to the new one, however often it is interrupted', async () => {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  const bindings = [testBinding(0), testBinding(1)];
  saveBindings(statePath, bindings);
  const ingest = startIngestion();
  const pass = () => ingest({ statePath, device, partition });
  await pass();
  // This event is cleared before the others arrive. It leaves only a hidden id, which must move as
  // well.
  writeCommit(statePath, 0, receivedTask('cleared'));
  await pass();
  const [cleared] = eventsRepository.all(statePath, device);
  await clearStoredHistory(statePath, device);
  // Sixty events are more than the 20 that one portion copies, so the move has pauses at which it
  // can break off. The tasks alternate between the two bindings.
  for (let number = 1; number <= 60; number++) {
    writeCommit(statePath, number, receivedTask(`task-${number}`, { binding: bindings[number % 2] }));
  }
  await pass();
  const before = historyOf(statePath, device);

  // The first try fails at the first call of the callback, the second try at the second call, and
  // so on until one gets through. Each try starts from what the earlier ones left.
  for (let rests = 0, moved = false; !moved; rests++) {
    let left = rests;
    const pace = createPace(0, () => {
      if (left-- === 0) throw new Error('interrupted');
    });
    moved = await moveRecords(statePath, device, now, pace).then(
      () => true,
      () => false,
    );
    migrateDomains(statePath);
    // Until the move is complete the old id must still be listed, or nobody would take it up
    // again.
    expect(formerDevices(statePath, now)).toEqual(moved ? [] : [device]);
  }
  expect(historyOf(statePath, now)).toBe(before);
  expect(eventIsHidden(statePath, now, cleared!.id)).toBe(true);
  expect(eventsRepository.all(statePath, device)).toEqual([]);
  // The agent goes on under the new identity, in the same conversation.
  const { id } = conversation({ ...bindings[0]!, device_id: now });
  expect(relationsRepository.read(statePath, now, id)).toMatchObject({
    conversation: { id, reference: 'session-0' },
    relationships: [{ id: bindings[0]!.origin.id }],
  });
});
