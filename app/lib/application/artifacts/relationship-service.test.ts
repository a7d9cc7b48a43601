/*
 * Runs the relationship service and the deletion behind it against a real store in a temporary
 * folder, while the dialog, the hosted clean-up and the query are stubbed. The variables
 * `statePath`, `deletion` and `fence` are shared and renewed before each test; a test then
 * replaces `fence` to record, delay or fail that step of a deletion. `receiveFeedback` fills the
 * store by way of the journal, and `related` and `unsettled` read back what is visible and which
 * deletion jobs are still open.
 */
import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { bindingName, saveBindings, testBinding } from '../../../../test/support/store/bindings.js';
import { relationsRepository, startIngestion } from '../../../../test/support/store/ingestion.js';
import { partition, receivedTask, writeCommit } from '../../../../test/support/store/journal.js';
import { device } from '../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../test/support/temporary.js';
import type { DomainContext } from '../../contracts/domain-context.js';
import { conversation } from '../../domain/artifacts/relationship-projection.js';
import { pieces, writeTimelineFile } from '../../host/artifacts/timeline-file.js';
import { createArtifactRouting } from '../../repositories/artifacts/artifact-routing.js';
import * as store from '../../repositories/artifacts/artifact-store.js';
import { createTimelineDiagnostics } from '../../repositories/relations/timeline-diagnostics-sqlite.js';
import { createRelationshipDeletion, type RelationshipDeletion } from './relationship-deletion.js';
import { createRelationshipService } from './relationship-service.js';

/**
 * Requests to delete or export must carry this same number; the table of refusals sends 6 to
 * provoke a mismatch.
 */
const revision = 7;
/** Two artifacts of one conversation, and one of another. */
const bindings = [0, 1, 2].map((number) => ({ ...testBinding(number), session_id: number < 2 ? 'both' : 'other' }));
/**
 * The second binding has the same session, so this id stands for bindings 0 and 1 together, and
 * not for binding 2.
 */
const conversationId = conversation(bindings[0]!).id;
let statePath: string;
let deletion: RelationshipDeletion;
let fence: (binding: string) => Promise<unknown>;

/**
 * The cast fills in only what these tests reach. `assertCurrent` does nothing, so a refusal seen
 * here comes from another check.
 */
const context = (): DomainContext => ({
  ...({ owner: {}, senderActive: false, partition, revision, statePath, device } as unknown as DomainContext),
  assertCurrent: () => {},
  // Looks the variable up at each call, so a test may replace `fence` even after a context was
  // made.
  fence: (binding) => fence(binding),
});
const ingest = () => startIngestion()({ statePath, device, partition });
/**
 * Bindings 0 and 2 are enough to cover both conversations, as 0 and 1 share one. The ids are
 * sorted so that expectations don't depend on the order of reading.
 */
const related = () =>
  [bindings[0]!, bindings[2]!]
    .flatMap((one) => relationsRepository.read(statePath, device, conversation(one).id).relationships)
    .map(({ id }) => id)
    .sort();
/**
 * Names the bindings whose deletion was begun but whose local part is not complete; an empty list
 * means that a recovery has nothing left to do.
 */
const unsettled = () =>
  store
    .listArtifactDeletions(statePath, device)
    .filter(({ local_complete }) => !local_complete)
    .map(({ binding_id }) => binding_id);

// A new folder keeps jobs and bindings of one test out of the next, and the reset of `fence`
// removes a failing or recording one that the previous test put there.
beforeEach(() => {
  statePath = `${temporaryFolder()}/bridge.json.state`;
  deletion = createRelationshipDeletion(relationsRepository, createArtifactRouting(store));
  fence = async () => {};
});

/**
 * Each binding gets one task in the journal, under the numbers 0 to 2. The second ingestion has to
 * follow these commits, or there would be no relationships to read.
 */
async function receiveFeedback(): Promise<void> {
  await ingest();
  saveBindings(statePath, bindings);
  bindings.forEach((binding, number) => writeCommit(statePath, number, receivedTask(`task-${number}`, { binding })));
  await ingest();
}

/**
 * `change` is spread last and so replaces any default. Reading and checking a timeline use the
 * same store as the deletion, which lets a deletion in a test make a snapshot expire.
 */
function service(change: Partial<Parameters<typeof createRelationshipService>[0]> = {}) {
  const { readTimelineDiagnostics, assertTimelineSnapshot } = createTimelineDiagnostics(store);
  return createRelationshipService({
    captureContext: context,
    assertAvailable: () => {},
    withDeletion: (task) => task(),
    deletion,
    cleanupRoutes: async () => {},
    captureError: () => '',
    reviewList: () => [],
    changed: () => {},
    // A test that reaches the query by mistake fails instead of getting an invented answer.
    query: () => Promise.reject(new Error('not asked')),
    lookupEvent: () => null,
    readTimeline: (_context, id) => readTimelineDiagnostics(statePath, device, id),
    checkTimeline: (_context, snapshot) => assertTimelineSnapshot(statePath, device, snapshot),
    chooseTimelineFile: async () => ({ canceled: true }),
    writeTimelineFile,
    ...change,
  });
}

const confirmed = { confirm: true, authorization_revision: revision };

describe('deleting', () => {
  test('a conversation takes all its artifacts, and what fails is finished later', async () => {
    await receiveFeedback();
    const ids = new Set([0, 1].map(bindingName));
    const fenced: string[] = [];
    // `push` returns the new length, 1 and then 2, so the second artifact fails whichever of the
    // two it is. The test therefore assumes no order.
    fence = async (binding) => {
      if (fenced.push(binding) === 2) throw new Error('resolution_status_unavailable');
    };
    const remove = () => service().execute({ action: 'delete', conversation_id: conversationId, ...confirmed });
    await expect(remove()).rejects.toThrow('relationship_deletion_pending');
    expect(new Set(fenced)).toEqual(ids);
    // Both artifacts are out of sight although only one was fenced successfully; the open job
    // remembers the other.
    expect(related()).toEqual([bindingName(2)]);
    expect(unsettled()).toEqual([fenced[1]]);
    expect(() => saveBindings(statePath, bindings)).not.toThrow();

    await deletion.recoverRelationshipDeletions(context());
    // The recovery asks again for the failed one alone, so the third entry repeats the second.
    expect(fenced).toEqual([fenced[0], fenced[1], fenced[1]]);
    expect(unsettled()).toEqual([]);
    // Deleting once more is no error: it counts 0 artifacts and fences nothing, which leaves the
    // three calls as they were.
    expect(await remove()).toEqual({ deleted: true, conversation_id: conversationId, count: 0 });
    expect(fenced).toHaveLength(3);
  });

  test('what an earlier identity of this computer left can be deleted too, with what replaced it', async () => {
    await receiveFeedback();
    const [replaced, ...gone] = [0, 1, 2].map((number) =>
      store.readArtifactBindingByID(statePath, bindingName(number))!,
    );
    // The same artifact under a new origin id: it takes the place of binding 0, while bindings 1
    // and 2 move to another device id below.
    const present = { ...replaced!, origin: { ...replaced!.origin, id: bindingName(9) } };
    store.replaceArtifactBinding(statePath, present, replaced!);
    for (const one of gone) store.replaceArtifactBinding(statePath, { ...one, device_id: 'device-0' }, one);
    const fenced: string[] = [];
    fence = async (id) => void fenced.push(id);

    await service().execute({ action: 'delete', id: bindingName(0), ...confirmed });
    // The request gives the old id 0, but the fence is asked for 9, the binding that replaced it.
    expect([related(), fenced]).toEqual([[1, 2].map(bindingName).sort(), [bindingName(9)]]);
    await service().execute({ action: 'delete', id: bindingName(2), ...confirmed });
    await service().execute({ action: 'delete', conversation_id: conversationId, ...confirmed });
    // Bindings 1 and 2 belong to the other device id, so their deletion adds no fence call and 9
    // stays the only entry.
    expect([related(), fenced]).toEqual([[], [bindingName(9)]]);
    for (const number of [1, 2, 9]) expect(store.readArtifactBindingByID(statePath, bindingName(number))).toBeNull();
  });

  test.each([
    [{ id: bindingName(2) }, 'invalid_relationship_request'],
    [{ id: bindingName(2), confirm: 'true' }, 'invalid_relationship_request'],
    [{ id: bindingName(2), conversation_id: conversationId, confirm: true }, 'invalid_relationship_request'],
    [{ id: bindingName(2), confirm: true, authorization_revision: 6 }, 'selected_service_or_space_changed'],
    [{ id: bindingName(9), confirm: true }, 'relationship_not_found'],
    [{ conversation_id: '0'.repeat(64), confirm: true }, 'relationship_not_found'],
  ])('%o is refused', async (input, failure) => {
    // The bindings exist, so a refusal for binding 2 is due to the request and not to an absent
    // artifact.
    saveBindings(statePath, bindings);
    // `input` comes last, so the case with revision 6 overrides the valid 7.
    const request = { action: 'delete', authorization_revision: revision, ...input };
    await expect(service().execute(request)).rejects.toThrow(failure);
    // A refused request must not leave a job behind, since a later recovery would carry it out.
    expect(store.listArtifactDeletions(statePath, device)).toEqual([]);
  });

  test('a recovery tries every job, and never disturbs a deletion that the user waits for', async () => {
    saveBindings(statePath, bindings);
    const [first, stuck, last] = [0, 1, 2].map(bindingName) as [string, string, string];
    const fenced: string[] = [];
    let release = () => {};
    // The executor runs at once, so `release` already resolves this promise when the deletion
    // starts to wait for it.
    const answered = new Promise<void>((done) => (release = done));
    fence = async (binding) => {
      fenced.push(binding);
      if (binding === first) await answered;
      if (binding === stuck) throw new Error('resolution_status_unavailable');
    };
    // Deliberately not awaited: the deletion hangs in its fence while the recovery runs beside it.
    const removal = deletion.deleteManagedRelationship(context(), { id: first, confirm: true });
    store.beginArtifactDeletions(statePath, device, [stuck, last]);
    await deletion.recoverRelationshipDeletions(context());
    release();
    await removal;
    // The recovery during the wait fenced nothing, neither the first binding again nor the two
    // added jobs.
    expect(fenced).toEqual([first]);
    // The failure of `stuck` is reported only after `last` had its turn, so just one job remains
    // open.
    await expect(deletion.recoverRelationshipDeletions(context())).rejects.toThrow('resolution_status_unavailable');
    expect(unsettled()).toEqual([stuck]);
  });
});

describe('exporting', () => {
  const request = { action: 'export-timeline', conversation_id: conversationId, authorization_revision: revision };
  // A function, because `statePath` changes before each test.
  const file = () => `${dirname(statePath)}/export/timeline.json`;
  beforeEach(receiveFeedback);

  test('writes the whole timeline', async () => {
    const chooseTimelineFile = vi.fn(async (_name: string) => ({ canceled: false, path: file() }));
    expect(await service({ chooseTimelineFile }).execute(request)).toEqual({ ok: true });
    // The suggested name carries the first 12 of the 64 characters of the conversation id.
    expect(chooseTimelineFile.mock.calls[0]![0]).toContain(conversationId.slice(0, 12));
    const { format, relationships, entries } = JSON.parse(readFileSync(file(), 'utf8'));
    expect(format).toBe('tavirn.conversation-timeline');
    // Two of the three artifacts share this conversation.
    expect(relationships).toHaveLength(2);
    expect(entries.some(({ kind }: { kind: string }) => kind === 'feedback')).toBe(true);
  });

  test('leaves no file when a part was deleted while the user chose one', async () => {
    const late = service({
      async chooseTimelineFile() {
        // Deletes after the snapshot was read and before a path is returned, so the check ahead of
        // writing has to notice it.
        await deletion.deleteManagedRelationship(context(), { id: bindingName(0), confirm: true });
        return { canceled: false, path: file() };
      },
    });
    await expect(late.execute(request)).rejects.toThrow('relationship_snapshot_expired');
    expect(existsSync(file())).toBe(false);
  });

  test('leaves no file when that happens while it is written', async () => {
    let checks = 0;
    const late = service({
      chooseTimelineFile: async () => ({ canceled: false, path: file() }),
      checkTimeline() {
        // The service makes the first check before it calls the writer; the second comes from the
        // writer itself, once writing has begun.
        if (++checks === 2) throw new Error('relationship_snapshot_expired');
      },
    });
    await expect(late.execute(request)).rejects.toThrow('relationship_snapshot_expired');
    // An empty folder also rules out a partial file under another name.
    expect(readdirSync(dirname(file()))).toEqual([]);
  });
});

test('a long timeline is written in pieces of the same text', () => {
  // About 1.5 million characters, with line breaks to escape and an empty object nested in a list.
  const long = Array.from({ length: 3000 }, (_, id) => ({ id, text: `a\n${'b'.repeat(500)}`, list: [1, {}] }));
  // Covers what `JSON.stringify` treats specially: an undefined member is left out, while null and
  // an empty list stay.
  const value = { format: 'x', coverage: undefined, conversation: { id: 1, more: [] }, empty: [], long, none: null };
  const written = [...pieces(value)];
  expect(written.length).toBeGreaterThan(1);
  expect(written.join('')).toBe(JSON.stringify(value, null, 2));
});

// An empty device id is answered before the query, whose stub would reject.
test('a computer that no service knows has no relationships', async () => {
  const { execute } = service({ captureContext: () => ({ ...context(), device: '' }) });
  expect(await execute({ action: 'list' })).toMatchObject({ items: [], total: 0, next: null });
  expect(await execute({ action: 'event-link', event_id: 'event' })).toEqual({ link: null });
  await expect(execute({ action: 'detail', conversation_id: conversationId })).rejects.toThrow(
    'relationship_not_found',
  );
});

// `toString` exists on every plain object by inheritance, so it tests that only own names count as
// actions. The last case has one member too many, `offset`.
test.each([
  [undefined],
  [{ action: 'toString' }],
  [{ action: 'detail', conversation_id: 'A'.repeat(64) }],
  [{ action: 'event-link', event_id: '' }],
  [{ action: 'list', entry_id: 'entry' }],
  [{ action: 'export-timeline', conversation_id: conversationId, authorization_revision: revision, offset: 0 }],
])('%o is no request', async (input) => {
  await expect(service().execute(input)).rejects.toThrow('invalid_relationship_request');
});
