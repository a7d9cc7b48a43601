/*
 * Runs the review store against real SQLite files in temporary folders, through the same functions
 * that its callers use. The tests go from the file itself to rounds, then to jobs made from
 * remarks, and last to the results that agents send for those jobs. Each starts with a new context
 * and thus with no file. The helpers build on one another: a job needs a saved remark, and a
 * remark needs a round that is known.
 */
import { chmodSync, existsSync, symlinkSync } from 'node:fs';
import SQLite from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../../../test/support/temporary.js';
import * as reviews from './index.js';

/**
 * Pads to 48 characters, so `id(7)` is 47 zeros and a 7.
 */
const id = (number: number) => String(number).padStart(48, '0');
const { draft, open, closed, reopening, missing } = reviews.roundStates;
const target = { session: 'session', agent: 'main', reviewRoute: 'a'.repeat(64) };

let context: reviews.ReviewContext;
// A new folder for each test gives a new `statePath`, and so a file name that no other test has
// written to.
beforeEach(() => {
  const owner = { baseURL: 'https://service.test', spaceId: 'space', deviceId: 'd'.repeat(32) };
  context = { owner, statePath: `${temporaryFolder()}/bridge.json.state`, assertCurrent() {} };
});

const round = (number: number, change: Partial<reviews.NewRound> = {}): reviews.NewRound => ({
  id: id(number),
  requestId: `request ${number}`,
  target,
  url: 'https://shop.test/',
  prefix: '/',
  title: 'Shop',
  ...change,
});
const stateOf = (number: number) => reviews.roundState(context, id(number))?.active;

function opened(number: number): string {
  reviews.saveRound(context, round(number));
  reviews.activateRound(context, id(number));
  return id(number);
}

describe('the file', () => {
  test('is not made by looking', () => {
    const { owner } = context;
    expect([
      reviews.listRounds(context, true),
      reviews.roundEpoch(context, id(1)),
      reviews.collaborationEnabled(context),
      reviews.browserCheck(context),
      reviews.openJobs(context),
      reviews.dueReports(context),
    ]).toEqual([[], '', true, null, [], []]);
    // `readReviews` returns its `missing` value before anything is opened, so six reads leave no
    // file behind.
    expect(existsSync(reviews.reviewFile(context))).toBe(false);

    reviews.collaborationEnabled(context, false);
    expect(reviews.collaborationEnabled(context)).toBe(false);
    // Another device identity starts anew.
    expect(reviews.collaborationEnabled({ ...context, owner: { ...owner, deviceId: 'e'.repeat(32) } })).toBe(true);
  });

  test('answers for tables that came later', () => {
    opened(1);
    const db = new SQLite(reviews.reviewFile(context));
    // Leaves a file that has rounds but lacks two tables, as if it had been made before they were
    // added to the schema.
    db.exec('DROP TABLE round_lifecycle; DROP TABLE browser_check');
    db.close();
    expect([reviews.roundEpoch(context, id(1)), reviews.browserCheck(context)]).toEqual(['', null]);
    // Writing runs the schema again, which brings `round_lifecycle` back; otherwise the insert of
    // the epoch would fail.
    reviews.beginReopen(context, id(1));
    // The left side is evaluated first, so the check is stored before the right side reads it
    // back.
    expect(reviews.browserCheck(context, '1.2.3')).toEqual(reviews.browserCheck(context));
  });

  test('belongs to its user alone', () => {
    opened(1);
    const file = reviews.reviewFile(context);
    // Group and others may now read the file, which is enough for both the read and the write
    // below to be refused.
    chmodSync(file, 0o644);
    expect(() => reviews.roundState(context, id(1))).toThrow('review_storage_permissions');
    expect(() => reviews.activateRound(context, id(1))).toThrow('review_storage_permissions');
    const elsewhere = { ...context, statePath: `${temporaryFolder()}/state` };
    // The link has the very name that `elsewhere` derives, so it is found, and refused for being a
    // link.
    symlinkSync(file, reviews.reviewFile(elsewhere));
    expect(() => reviews.listRounds(elsewhere)).toThrow('review_storage_permissions');
  });
});

describe('a round', () => {
  test('is a draft until it is activated', () => {
    reviews.saveRound(context, round(1));
    // The second save inserts nothing and passes, because the stored round equals the given one.
    reviews.saveRound(context, round(1));
    expect(reviews.listRounds(context)).toEqual([]);
    expect(reviews.listRounds(context, true)).toMatchObject([{ id: id(1), active: draft }]);
    // The update asks for a draft, so the second call matches no row and answers 0.
    expect([reviews.activateRound(context, id(1)), reviews.activateRound(context, id(1))]).toEqual([1, 0]);
    opened(2);
    expect(reviews.listRounds(context).map((listed) => listed.id)).toEqual([id(2), id(1)]);
    expect(reviews.listRounds(context)[0]!.conversation).toEqual(reviews.reviewConversation(context, target));
  });

  // Each case changes one compared value. The session counts through the id of the conversation,
  // the other three are compared directly.
  test.each([
    { target: { ...target, session: 'another' } },
    { url: 'https://a.test/' },
    { prefix: '/a' },
    { title: 'A' },
  ])('keeps its identity: %j', (change) => {
    opened(1);
    expect(() => reviews.saveRound(context, round(1, change))).toThrow('review_route_conflict');
  });

  test('is opened again only by the latest attempt', () => {
    opened(1);
    reviews.reviseRound(context, id(1), { closed: true });
    const first = reviews.beginReopen(context, id(1));
    // A round that is already reopening may be begun again; the second epoch replaces the first in
    // the same row.
    const second = reviews.beginReopen(context, id(1));
    expect(reviews.reopeningRounds(context)).toEqual([{ id: id(1), epoch: second }]);
    // The first attempt's epoch no longer matches, so neither its success nor its failure can
    // touch the round.
    expect(reviews.confirmOpenRound(context, id(1), first)).toBe(0);
    expect(reviews.rejectReopen(context, id(1), first, closed)).toBe(0);
    expect(stateOf(1)).toBe(reopening);
    expect(reviews.confirmOpenRound(context, id(1), second)).toBe(1);
    // The epoch still matches here, but the round has left `reopening`, so a late rejection can't
    // close it again.
    expect(reviews.rejectReopen(context, id(1), second, closed)).toBe(0);
    expect(stateOf(1)).toBe(open);
  });

  test('that is missing stays so', () => {
    opened(1);
    expect([reviews.markRoundMissing(context, id(1)), reviews.markRoundMissing(context, id(1))]).toEqual([1, 0]);
    expect(() => reviews.beginReopen(context, id(1))).toThrow('invalid_review_request');
    // All values are the same as the stored ones; it is the negative state, -2, that makes
    // `saveRound` refuse.
    expect(() => reviews.saveRound(context, round(1))).toThrow('review_route_conflict');
    expect(reviews.receivingRounds(context)).toEqual([]);
    expect(stateOf(1)).toBe(missing);
  });
});

const remark = (revision = 1, feedback = id(7)) => ({
  round: id(1),
  feedback,
  revision,
  author: 'Ann',
  text: 'Bigger',
  verificationSite: 'shop.test',
});

/**
 * Gives the ref of a job that has begun, for revision 1 of `id(7)` in round 1. It opens that round
 * itself, so a test calls it once.
 */
function running(): string {
  opened(1);
  reviews.saveRemarks(context, [remark()]);
  const [job] = reviews.openJobs(context);
  reviews.beginJob(context, job!.ref);
  return job!.ref;
}

describe('a job', () => {
  test('is made once of each revision, and of the newest that waits', () => {
    opened(1);
    const foreign = { ...remark(), round: id(2) };
    // Round 2 was never saved, so its remark is left out of the answer. Revision 1 is accepted
    // although revision 2 came before it.
    expect(reviews.saveRemarks(context, [remark(2), foreign, remark(1)])).toEqual([remark(2), remark(1)]);
    reviews.saveRemarks(context, [remark(2)]);
    const [old, ...more] = reviews.openJobs(context);
    // Only revision 2 is open: the older one doesn't wait beside it, and saving revision 2 again
    // made no second job.
    expect([old!.remark, more]).toEqual([remark(2), []]);
    reviews.saveRemarks(context, [remark(3)]);
    // Revision 3 arrived after this ref was read, so a caller holding the old one must heed the
    // `false` and not start.
    expect(reviews.beginJob(context, old!.ref)).toBe(false);
    expect(reviews.openJobs(context)).toMatchObject([{ phase: 'queued', remark: remark(3), round: { target } }]);
  });

  test('that the agent never heard of gives way to a newer one', () => {
    const ref = running();
    expect(reviews.openJobs(context)).toMatchObject([{ ref, phase: 'running', heard: false }]);
    reviews.saveRemarks(context, [remark(2)]);
    // A running job isn't replaced by a newer remark: revision 1 runs while revision 2 waits.
    expect(reviews.openJobs(context)).toHaveLength(2);
    // Back in the queue, revision 1 would wait beside revision 2, so only the newer one stays
    // open.
    reviews.requeueJob(context, ref);
    expect(reviews.openJobs(context)).toMatchObject([{ phase: 'queued', remark: remark(2) }]);
  });

  test('whose conversation is gone tells so', () => {
    opened(1);
    reviews.saveRemarks(context, [remark()]);
    const { ref } = reviews.openJobs(context)[0]!;
    expect(reviews.failJob(context, ref)).toBe(true);
    // This job never began, so its blocked report has sequence 1, with no delivered report before
    // it.
    const due = { ref, sequence: 1, round: id(1), feedback: id(7), payload: { revision: 1, status: 'blocked' } };
    expect(reviews.dueReports(context)).toEqual([due]);
    reviews.reportSent(context, due);
    expect([reviews.dueReports(context), reviews.openJobs(context)]).toEqual([[], []]);
  });
});

describe('a result', () => {
  const answer = (batch_id: string, change = {}): reviews.ReviewAnswer => ({
    action: 'review_result',
    batch_id,
    status: 'completed',
    summary: ' It is bigger. ',
    verified_url: 'https://www.shop.test/',
    ...change,
  });

  test('is kept once, and nothing goes over it', () => {
    const ref = running();
    const report = (change = {}) => reviews.reportFromSession(context, target, answer(ref, change));
    // Sending the same result again is answered like the first time, so an agent may repeat a call
    // whose answer it lost.
    expect([report(), report()]).toEqual([{ saved: true }, { saved: true }]);
    expect(() => report({ summary: 'Another' })).toThrow('result_sequence_conflict');
    const changes = [
      reviews.moveJob(context, ref, 'waiting'),
      reviews.requeueJob(context, ref),
      reviews.failJob(context, ref),
    ];
    expect(changes).toEqual([false, false, false]);
    // Its agent may still be at it.
    expect(reviews.openJobs(context)).toMatchObject([{ ref, phase: 'done', heard: true }]);
    // With a result already kept, ending the run only takes the job off the open ones; "No answer"
    // appears in no report below.
    reviews.endRun(context, ref, 'No answer');
    expect(reviews.openJobs(context)).toEqual([]);
    // Comparing text rather than objects also fixes the order of the keys and shows that the
    // summary was trimmed.
    expect(reviews.dueReports(context).map(({ sequence, payload }) => [sequence, JSON.stringify(payload)])).toEqual([
      [1, '{"revision":1,"status":"delivered"}'],
      [
        2,
        '{"revision":1,"status":"completed","summary":"It is bigger.","verifiedUrl":"https://www.shop.test/","audience":"participant"}',
      ],
    ]);
    expect(report({ action: 'review_image' })).toEqual({ round: id(1), feedback: id(7) });
  });

  test('comes late, after its author has read why there is none', () => {
    const ref = running();
    // Ending the run twice still leaves a single blocked report.
    for (let times = 0; times < 2; times++) reviews.endRun(context, ref, 'No answer');
    // The late result is added as a third report and doesn't replace the blocked one. As a
    // conclusion it passes without a verified address.
    reviews.reportFromSession(context, target, answer(ref, { outcome_kind: 'conclusion', verified_url: undefined }));
    expect(reviews.openJobs(context)).toEqual([]);
    const due = () => reviews.dueReports(context).map(({ payload }) => JSON.stringify(payload));
    const reports = [
      '{"revision":1,"status":"delivered"}',
      '{"revision":1,"status":"blocked","summary":"No answer","audience":"participant"}',
      '{"revision":1,"status":"completed","summary":"It is bigger.","outcomeKind":"conclusion","audience":"participant"}',
    ];
    expect(due()).toEqual(reports);

    const db = new SQLite(reviews.reviewFile(context));
    // Has the same facts in another key order, with an `uncertain` key besides. Reading it has to
    // give the same text as before.
    const earlier = '{"revision":1,"status":"blocked","audience":"participant","summary":"No answer","uncertain":true}';
    db.prepare('UPDATE reports SET payload = ? WHERE sequence = 2').run(earlier);
    db.close();
    expect(due()).toEqual(reports);
  });

  // `toThrow` looks for part of the message, so codes that end in "has" leave the rest of the
  // sentence open.
  test.each([
    [{ summary: ' ' }, 'invalid_review_result'],
    [{ summary: 'a'.repeat(2001) }, 'invalid_review_result: summary has'],
    [{ status: 'done' }, 'invalid_review_result: status has'],
    [{ verified_url: 'https://evil.test/' }, 'verification_required'],
    [{ batch_id: 'another' }, 'review_target_mismatch'],
  ])('is refused for %j', (change, code) => {
    const ref = running();
    expect(() => reviews.reportFromSession(context, target, answer(ref, change))).toThrow(code);
    // A refusal changes nothing: no report is due, not even a delivered one, and the job still
    // runs, so a corrected answer can follow.
    expect([reviews.dueReports(context), reviews.openJobs(context)]).toMatchObject([[], [{ phase: 'running' }]]);
  });

  test('comes from the conversation that was asked, once it was', () => {
    const ref = running();
    // Each differs from the asked conversation in one part only, so each part is shown to count.
    const others = [
      { ...target, session: 'another' },
      { ...target, agent: 'another' },
      { ...target, work_context: { runtime: 'codex' as const } },
    ];
    for (const other of others) {
      expect(() => reviews.reportFromSession(context, other, answer(ref))).toThrow('review_target_mismatch');
    }
    // Even the right conversation is refused now, since the job is queued again and no longer
    // runs.
    reviews.requeueJob(context, ref);
    expect(() => reviews.reportFromSession(context, target, answer(ref))).toThrow('review_target_mismatch');
  });
});
