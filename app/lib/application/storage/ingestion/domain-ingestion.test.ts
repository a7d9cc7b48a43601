/*
 * Runs whole ingestion passes over journal files in a temporary folder, then checks what reached
 * the stores, which files are left and which checkpoints were noted. `account()` keeps one
 * ingestion for its passes, along with what that remembers; a test that needs a new process starts
 * another ingestion on the same state path. The tests begin with a pass before any commit exists,
 * because it fixes enabled_at: commits received later are stored and removed, while older ones are
 * imported and stay where they are.
 */
import {
  existsSync,
  readdirSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { bindingName, saveBindings, testBinding } from '../../../../../test/support/store/bindings.js';
import { startIngestion, stores } from '../../../../../test/support/store/ingestion.js';
import {
  feedFile,
  historyFile,
  partition,
  receivedTask,
  replyManifest,
  sha256,
  writeCommit,
  writeEvidence,
  writeJournal,
  writeNotice,
  writeQueue,
} from '../../../../../test/support/store/journal.js';
import { device } from '../../../../../test/support/store/records.js';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import { eventsRepository } from '../../../repositories/events/events-sqlite.js';
import { domainFile, readDomain } from '../../../repositories/storage/index.js';
import { replaceDamagedStores } from '../../../repositories/storage/upgrade/replacement.js';
import { createDomainIngestion } from './domain-ingestion.js';

function account(now?: () => number) {
  const statePath = join(temporaryFolder(), 'bridge.json.state');
  const ingest = startIngestion(now);
  return {
    statePath,
    // `more` can replace any part of the context, such as assertCurrent or senderActive, for this
    // pass alone.
    pass: (more = {}) => ingest({ statePath, device, partition, ...more }),
    events: () => eventsRepository.all(statePath, device),
    observations: () => eventsRepository.observations(statePath, device),
    status: (file: string) => {
      const kind = file.includes('.domain-feed/') ? 'feed' : 'history';
      // A checkpoint is kept by kind, partition and file name, not by the full path. Undefined
      // means that there is none.
      return eventsRepository.progress(statePath, device, `${kind}/${partition}/${file.split('/').at(-1)}`)?.status;
    },
  };
}

test('a commit is stored once, placed in its conversation and then removed', async () => {
  const { statePath, pass, events, status } = account();
  saveBindings(statePath, [testBinding(0)]);
  await pass();
  const file = writeCommit(statePath, 1, receivedTask('a'));
  const first = await pass();
  expect(events()).toMatchObject([{ text: 'Comment of a', capture_origin: 'source_commit', aliases: ['a'] }]);
  // The checkpoint goes with the file, so a stored commit leaves nothing to look after.
  expect([existsSync(file), status(file)]).toEqual([false, undefined]);
  const entries = readDomain(statePath, 'relations', 'timeline_entries', device);
  expect(entries.map(({ kind }) => kind).toSorted()).toEqual(['association', 'delivery', 'feedback', 'verified']);

  // The same commit once more, as when a process ended between storing and removing it: the file
  // has to go, but neither revision may move.
  writeCommit(statePath, 1, receivedTask('a'));
  const again = await pass();
  expect(existsSync(file)).toBe(false);
  expect(again).toMatchObject({
    event_revision: first.event_revision,
    relationship_revision: first.relationship_revision,
  });
  // A new process finds nothing to do.
  expect(await startIngestion()({ statePath, device, partition })).toMatchObject({
    relationship_revision: first.relationship_revision,
  });
});

test('relationships that were damaged are derived again', async () => {
  const { statePath, pass } = account();
  saveBindings(statePath, [testBinding(0)]);
  await pass();
  writeCommit(statePath, 1, receivedTask('a'));
  await pass();
  const found = () => {
    const tables = ['relationships', 'artifacts', 'timeline_entries'] as const;
    const rows = tables.map((table) => readDomain(statePath, 'relations', table, device));
    // Deriving again gives new times and revisions, so these are taken out and the content alone
    // is compared.
    return JSON.stringify(rows).replace(/"(observed_at|record_revision)":\d+/g, '');
  };
  const before = found();
  // Cuts the database file to 5000 bytes. The replacement starts empty, and the commit is already
  // gone, so the rows have to come back from what the events store and the bindings still hold.
  truncateSync(domainFile(statePath, 'relations'), 5000);
  replaceDamagedStores(statePath);
  expect(found()).toBe('[[],[],[]]');
  await startIngestion()({ statePath, device, partition });
  expect(found()).toBe(before);
});

test('a new process goes on where the last one was', async () => {
  const { statePath, pass } = account();
  saveBindings(statePath, [testBinding(0)]);
  await pass();
  const names = ['a', 'b', 'c'];
  names.forEach((name, number) => writeCommit(statePath, number, receivedTask(name)));
  await pass();

  const projected = new Set<string>();
  // Passes everything on to the real projection and notes which events it was asked for.
  const project: typeof stores.project = (input) => {
    for (const { source_event_id } of input.events) projected.add(source_event_id);
    return stores.project(input);
  };
  const projectedByNext = async () => {
    projected.clear();
    // A fresh ingestion each time, so what it skips it can know from the stores alone.
    await createDomainIngestion({ ...stores, project })({ statePath, device, partition });
    return [...projected].toSorted();
  };
  expect(await projectedByNext()).toEqual([]);
  writeCommit(statePath, 3, receivedTask('d'));
  expect(await projectedByNext()).toEqual(['source-d']);
  writeNotice(statePath, 'source-b', 'sent');
  // A changed notice concerns its own event, so a and c aren't projected again.
  expect(await projectedByNext()).toEqual(['source-b']);
  // Somebody else has written to the events.
  eventsRepository.noteCounts(statePath, device, 1, {
    imported: 0,
    skipped: 0,
    skip_reasons: {},
    pending: 0,
    pending_reasons: {},
  });
  // After a write that was not its own, an ingestion no longer relies on what the last one noted
  // and projects all four events.
  expect(await projectedByNext()).toEqual([...names, 'd'].map((name) => `source-${name}`));
});

test('a record that no store takes keeps back nothing but itself', async () => {
  const { statePath, pass } = account();
  await pass();
  // Too long for a relationship, though the bindings store takes it.
  const bad = { ...testBinding(0), session_id: 's'.repeat(3000) };
  const [second, third] = [testBinding(1), testBinding(2)];
  saveBindings(statePath, [bad, second, third]);
  const batch_id = sha256('batch');
  const id = '0'.repeat(32);
  // The oversized native_id spoils the receipt of the second binding's batch; the comment
  // delivered in that batch must appear nevertheless.
  const answer = { id, kind: 'issue_comment', parent_id: '', status: 'confirmed', native_id: '9'.repeat(20_000) };
  writeEvidence(statePath, 'manifests', batch_id, replyManifest(batch_id, second));
  writeEvidence(statePath, 'receipts', batch_id, { version: 1, batch_id, complete: false, operations: { answer } });
  writeCommit(statePath, 0, receivedTask('a', { binding: bad }));
  writeCommit(statePath, 1, receivedTask('b', { binding: second, batch_id }));
  writeCommit(statePath, 2, receivedTask('c', { binding: third }));
  await pass();
  const relationships = readDomain(statePath, 'relations', 'relationships', device);
  expect(new Set(relationships.map((row) => row.id))).toEqual(new Set([bindingName(1), bindingName(2)]));
  const entries = readDomain(statePath, 'relations', 'timeline_entries', device);
  // Entries without an event are left out, so the kinds expected below stem from the comments
  // themselves.
  const ofEvents = (name: string) => entries.filter((entry) => entry.relationship_id === name && entry.event_id);
  for (const name of [bindingName(1), bindingName(2)]) {
    expect(ofEvents(name).map(({ kind }) => kind)).toEqual(['delivery', 'feedback']);
  }
});

test('of many comments that were delivered together none is lost', async () => {
  const { statePath, pass } = account();
  await pass();
  saveBindings(statePath, [testBinding(0)]);
  // All 120 share one batch, yet each needs a feedback and a delivery entry of its own, so entries
  // must not be merged by batch.
  const names = Array.from({ length: 120 }, (_, number) => `task-${number}`);
  names.forEach((name, number) => writeCommit(statePath, number, receivedTask(name, { batch_id: sha256('batch') })));
  await pass();
  const entries = readDomain(statePath, 'relations', 'timeline_entries', device);
  for (const kind of ['feedback', 'delivery']) {
    expect(entries.filter((entry) => entry.kind === kind)).toHaveLength(names.length);
  }
});

test('odd files are passed over with a code, and never stop the rest', async () => {
  const { statePath, pass, events, status } = account();
  await pass();
  const odd: Record<string, string> = {};
  let number = 0;
  // Writes the next numbered commit file and remembers the status it should get. The order of
  // these calls counts: the files are picked by position further down.
  const expectStatus = (code: string, write: (file: string) => void) => {
    const file = feedFile(statePath, ++number);
    write(file);
    odd[file] = code;
  };
  const commit = (content: unknown) => (file: string) => void writeJournal(file, content);
  const invalidObject = { ...testBinding(0).object, native_id: 'x!' };
  expectStatus('pending:domain_source_unsupported', commit('null'));
  expectStatus('pending:domain_source_unsupported', commit('[]'));
  expectStatus('pending:domain_source_unsupported', commit({ record: { version: 1, id: 'x', payload: 7 } }));
  expectStatus('pending:invalid_json', commit('{"record":'));
  // 16,777,217 blanks, one more than 16 MiB.
  expectStatus('pending:domain_source_invalid', commit(' '.repeat(16 * 2 ** 20 + 1)));
  // A link is refused with the same code as an oversized file, whatever it points to.
  expectStatus('pending:domain_source_invalid', (file) => symlinkSync('/etc/hostname', file));
  expectStatus(
    'pending:artifact_identity_invalid:native_id',
    commit({ record: receivedTask('x', { payload: { object: invalidObject } }) }),
  );
  expectStatus(
    'pending:domain_invalid_record:events.received_at',
    commit({ record: receivedTask('x', { received_at: -1 }) }),
  );
  // Not named like a commit, so it is neither read nor counted.
  writeFileSync(`${statePath}.domain-feed/${partition}/NOTES.json`, '{}');
  writeCommit(statePath, ++number, receivedTask('good'));

  // The eight odd files wait, and the good commit behind them is stored in the same pass.
  expect(await pass()).toMatchObject({ pending: 8, pending_reasons: { invalid_json: 1, domain_source_invalid: 2 } });
  expect(Object.fromEntries(Object.keys(odd).map((file) => [file, status(file)]))).toEqual(odd);
  expect(events()).toHaveLength(1);

  // The first file stays as it is, the second is repaired and the other six are renamed away. So
  // one source still waits, and files that are gone no longer count.
  const [, repaired, ...others] = Object.keys(odd);
  writeJournal(repaired!, { record: receivedTask('repaired') });
  for (const file of others) renameSync(file, `${file}.old`);
  expect(await pass()).toMatchObject({ pending: 1, pending_reasons: { domain_source_unsupported: 1 } });
  expect(events()).toHaveLength(2);
});

test('what is older than the capture is imported and left alone; what the user cleared stays out', async () => {
  const { statePath, pass, events, status } = account();
  const { enabled_at } = await pass();
  // received_at counts in seconds and enabled_at in milliseconds. With an enabled_at of
  // 1,700,000,000,900 this gives 1,700,000,000, and a task of that very second still counts as
  // new.
  const activation = Math.floor(enabled_at! / 1000);
  const at = enabled_at! - 60_000;
  // Without a received_at the earlier `at` makes this commit old. `fresh` below has the same `at`,
  // but its received_at decides.
  const old = writeCommit(statePath, 1, receivedTask('old', { received_at: undefined }), {}, at);
  const broken = writeCommit(statePath, 2, { received_at: activation - 1 });
  const fresh = writeCommit(statePath, 3, receivedTask('fresh', { received_at: activation }), {}, at);
  const hidden = writeJournal(historyFile(statePath, 'hidden'), receivedTask('hidden'));
  // The view names what was cleared by partition and hashed task id.
  writeJournal(`${statePath}.history-view.json`, { version: 1, hidden: [`${partition}/${sha256('hidden')}.json`] });

  const counts = { imported: 1, skipped: 1, skip_reasons: { domain_source_unsupported: 1 }, pending: 0 };
  expect(await pass()).toMatchObject(counts);
  const noted = eventsRepository.initialize(statePath, device);
  expect(noted).toMatchObject({ ...counts, enabled_at });
  const statuses = ['legacy_imported', 'legacy_skipped:domain_source_unsupported', undefined, 'hidden'];
  expect([old, broken, fresh, hidden].map(status)).toEqual(statuses);
  // Nothing has changed since, so old and skipped sources must not be written again, which would
  // raise the revision.
  await pass();
  expect(eventsRepository.revision(statePath, device)).toBe(noted.revision);
  expect([old, broken, fresh].map(existsSync)).toEqual([true, true, false]);
  expect(
    events()
      .flatMap(({ aliases }) => aliases)
      .toSorted(),
  ).toEqual(['fresh', 'old']);

  // A skipped source is settled for good: isSettled doesn't even compare its fingerprint, so the
  // repaired content is not read.
  writeJournal(broken, { record: receivedTask('repaired too late') });
  // Valid JSON, but no view. The pass fails rather than going on without knowing what was cleared.
  writeJournal(`${statePath}.history-view.json`, 'null');
  await expect(pass()).rejects.toThrow('invalid_history_view');
  writeJournal(`${statePath}.history-view.json`, { version: 1, hidden: [] });
  // The list is empty now, but `hidden` keeps the checkpoint it got while it was listed, so it
  // doesn't come back.
  await pass();
  expect(events()).toHaveLength(2);
});

test('what a power cut has damaged holds nothing up, and is set aside by whoever writes it', async () => {
  const { statePath, pass, events } = account();
  const log = vi.fn(async () => {});
  const ingest = createDomainIngestion({ ...stores, log });
  await pass();
  writeCommit(statePath, 1, receivedTask('a'));
  // Zero bytes, unlike the `null` of the test before, are taken as damage: the pass goes on
  // without the view.
  const view = writeJournal(`${statePath}.history-view.json`, '\0'.repeat(90));
  const queue = writeJournal(`${statePath}.batches/${partition}/state.json`, '');
  for (const _ of [1, 2]) await ingest({ statePath, device, partition });
  expect(events()).toHaveLength(1);
  // The view is moved out of the way here, while the queue's file stays for its own writer.
  expect([view, queue].map(existsSync)).toEqual([false, true]);
  // One line for two passes, since the second finds no view any more. It gives the file's name
  // without its folder.
  expect(log.mock.calls.map(([, , details]: any[]) => details)).toEqual([{ file: basename(view) }]);
});

test('why a delivery waits is stored once, however often it is looked at', async () => {
  const { statePath, pass, events, observations } = account();
  await pass();
  // Both observations lie ahead of the clock, by 1000 and 1040 ms. A derived fact takes the later
  // of its own time and the event's, so it isn't older than the event it adds to.
  const at = Date.now() + 1000;
  const task = receivedTask('a', { batch_id: 'b1' });
  writeCommit(statePath, 1, task, { observed_at: at });
  writeJournal(historyFile(statePath, 'a'), task, at + 40);
  writeQueue(statePath, { b1: 'agent_busy' });
  const first = await pass();
  expect(events()[0]!.targets[0]).toMatchObject({ wait_reason: 'agent_busy' });
  expect(observations()).toHaveLength(2);
  // The queue gives the same reason each time, so enrichment finds nothing new and neither
  // revision may move.
  for (let count = 0; count < 4; count++) {
    const { event_revision, relationship_revision } = await pass();
    expect({ event_revision, relationship_revision }).toEqual({
      event_revision: first.event_revision,
      relationship_revision: first.relationship_revision,
    });
  }
  // A batch that left the queue has to be noticed too: the reasons are compared over the batches
  // known before as well as those known now.
  writeQueue(statePath, {});
  await pass();
  expect(events()[0]!.targets[0]).not.toHaveProperty('wait_reason');
});

test('a comment that was edited while a pass ran is not taken for an older one', async () => {
  let edit = () => {};
  const { statePath, pass, events } = account();
  await pass();
  const comment = (body: string) => ({ type: 'github_pr_event', event_type: 'issue_comment', body });
  const task = (body: string) =>
    receivedTask('a', { batch_id: 'b1', payload: { message: JSON.stringify(comment(body)) } });
  writeCommit(statePath, 1, task('Before'));
  writeQueue(statePath, { b1: 'agent_busy' });
  // Takes itself out first, so the second commit is written once, however often the pass asks. It
  // runs as soon as the first commit's file is gone, which means that its text is stored.
  edit = () => {
    edit = () => {};
    writeCommit(statePath, 2, task('After'), { observed_at: Date.now() });
  };
  // The pass asks this between its slices: after it listed the files, before it saves what it derived.
  await pass({ assertCurrent: () => existsSync(feedFile(statePath, 1)) || edit() });
  // The pass above also saved a wait reason. Dated too late, that could count as newer than the
  // edit, and the old text would win here.
  await pass();
  expect(events()[0]).toMatchObject({ text: 'After' });
});

test('reminders are shown with their event, and how they stand while nobody sends', async () => {
  const { statePath, pass, events } = account();
  await pass();
  writeCommit(statePath, 1, receivedTask('a'));
  const notice = writeNotice(statePath, 'source-a', 'running');
  const statuses = () => events()[0]!.targets.map(({ status }) => status);
  await pass({ senderActive: true });
  // The first target is the delivery to the agent, the second the reminder from the notice.
  expect(statuses()).toEqual(['pending', 'running']);
  expect(events()[0]).toMatchObject({
    handling: 'deliver',
    targets: [{}, { target_type: 'lark', updated_at: 1_700_000_000_000 }],
  });
  // No file has changed, but senderActive is no longer set. Nobody can tell any more how a running
  // reminder ended, so it becomes uncertain.
  await pass();
  expect(statuses()).toEqual(['pending', 'uncertain']);
  writeNotice(statePath, 'source-a', 'sent');
  await pass();
  expect(statuses()).toEqual(['pending', 'sent']);

  // An unreadable notice adds an error to the event and leaves the last known status alone.
  writeJournal(notice, '{');
  await pass();
  expect(events()[0]).toMatchObject({ notification_error: 'invalid_notification_journal' });
  expect(statuses()).toEqual(['pending', 'sent']);
});

test('events that share a notice all follow it', async () => {
  const { statePath, pass, events } = account();
  await pass();
  writeCommit(statePath, 1, receivedTask('a'));
  // Another task with the same source_event_id, so both events look for their reminder under the
  // same notice.
  writeCommit(statePath, 2, receivedTask('b', { payload: { source_event_id: 'source-a', object: undefined } }));
  await pass();
  // Both events are stored already, so the changed notice has to lead back to each of them.
  writeNotice(statePath, 'source-a', 'sent');
  await pass();
  expect(events().map(({ targets }) => targets.at(-1)!.status)).toEqual(['sent', 'sent']);
});

test('a pass ends as soon as the account changes', async () => {
  const { statePath, pass, events } = account();
  await pass();
  writeCommit(statePath, 1, receivedTask('a'));
  let questions = 0;
  const assertCurrent = () => {
    // The first question passes and the second fails, which ends the pass before anything is
    // stored.
    if (++questions > 1) throw new Error('selected_service_or_space_changed');
  };
  await expect(pass({ assertCurrent })).rejects.toThrow('selected_service_or_space_changed');
  expect(events()).toEqual([]);
  // The commit is still in its folder, so the next pass takes it up in full.
  await pass();
  expect(events()).toHaveLength(1);
});

test('while nothing moves a pass rests, and whatever moves ends that', async () => {
  let now = Date.now();
  const { statePath, pass, events } = account(() => now);
  const [bound, other] = [testBinding(0), testBinding(1)];
  saveBindings(statePath, [bound]);
  await pass();
  writeCommit(statePath, 1, receivedTask('a', { batch_id: 'b1' }));
  const notice = writeNotice(statePath, 'source-a', 'running');
  writeQueue(statePath, {});
  /** A pass some time after the last change. */
  function rest() {
    // Makes each file changed within the last minute look an hour older, so that it no longer
    // counts as just written. A file already set back is left alone, which keeps its stamp the
    // same for the next pass. utimesSync takes seconds, hence the division.
    for (const name of readdirSync(dirname(statePath), { recursive: true })) {
      const file = join(dirname(statePath), String(name));
      const { mtimeMs } = statSync(file);
      if (mtimeMs > now - 60_000) utimesSync(file, mtimeMs / 1000 - 3600, mtimeMs / 1000 - 3600);
    }
    return pass();
  }
  // The first of these passes may still have work to do and write files; the second finds
  // everything old and unchanged.
  await rest();
  await rest();

  // Changes the file but not its folder, so a resting pass doesn't see it. Once the injected clock
  // is 30 seconds on, a pass looks again and finds the notice unreadable.
  writeFileSync(notice, 'Written in place');
  await rest();
  expect(events()[0]).not.toHaveProperty('notification_error');
  now += 30_000;
  await rest();
  expect(events()[0]).toHaveProperty('notification_error');

  const moves = [
    () => writeNotice(statePath, 'source-a', 'sent'),
    () => writeQueue(statePath, { b1: 'agent_busy' }),
    () => writeEvidence(statePath, 'manifests', 'b1', replyManifest('b1', bound)),
    () => saveBindings(statePath, [bound, other]),
    () => writeCommit(statePath, 2, receivedTask('b')),
    () => writeJournal(historyFile(statePath, 'c'), receivedTask('c')),
  ];
  // What the latest pass returned, compared by identity: a new object with equal content counts as
  // work done.
  let last: unknown = null;
  for (const move of moves) {
    // It tells the same record as long as it rests.
    for (let before; before !== last;) [before, last] = [last, await rest()];
    // Two passes in a row have returned the same object by now, so a different one afterwards can
    // be put down to this move.
    move();
    expect(await rest(), String(move)).not.toBe(last);
  }
});
