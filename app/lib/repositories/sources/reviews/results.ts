import type { Database } from 'better-sqlite3';
import { Failure } from '../../../contracts/failure.js';
import { sameRuntimeConversation } from '../../../domain/artifacts/runtime-conversation.js';
import { pick } from '../../../domain/facts.js';
import { verifiedPage, type VerificationScope } from '../../../domain/sources/reviews/verified-page.js';
import { statement, transaction } from '../../storage/sqlite.js';
import { hashReview, readReviews, type ReviewContext } from './review-file.js';
import type { ReviewTarget, StoredRound } from './rounds.js';

/** What an agent says of a job: members that it may leave out or get wrong. */
export interface ReviewAnswer {
  action: 'review_result' | 'review_image';
  batch_id?: unknown;
  status?: unknown;
  summary?: unknown;
  outcome_kind?: unknown;
  verified_url?: unknown;
}

export interface FeedbackPlace {
  round: string;
  feedback: string;
}

interface Job extends FeedbackPlace, Pick<StoredRound, 'url' | 'prefix'> {
  ref: string;
  revision: number;
  body: string | null;
  phase: string;
  target: string;
}

const jobOf = `SELECT ref, round_id AS round, feedback, revision, body, phase, target, url, prefix
  FROM jobs JOIN rounds ON rounds.id = round_id WHERE ref = ?`;
const answerable = ['running', 'waiting', 'unknown', 'done'];
const scopeMembers = ['verificationSite', 'verificationStart', 'verificationPrefix'] as const;

/** Keeps the result of an agent's job for the Bridge to send, or finds the feedback whose picture the agent wants. */
export function reportFromSession(
  context: ReviewContext,
  target: ReviewTarget,
  answer: ReviewAnswer,
): FeedbackPlace | { saved: true } {
  const answered = readReviews(context, 'jobs', undefined, (db) =>
    transaction(db, () => {
      const job = statement<[string], Job>(db, jobOf).get(String(answer.batch_id));
      if (!job || !isAsked(job, target)) return undefined;
      const { round, feedback } = job;
      if (answer.action === 'review_image') return { round, feedback };
      saveResult(db, job, answer);
      return { saved: true as const };
    }),
  );
  if (!answered) throw new Failure('review_target_mismatch');
  return answered;
}

function isAsked({ target, phase }: Job, { session, agent, work_context }: ReviewTarget): boolean {
  const asked = JSON.parse(target) as ReviewTarget;
  return (
    asked.session === session &&
    asked.agent === agent &&
    sameRuntimeConversation(asked.work_context, work_context) &&
    answerable.includes(phase)
  );
}

function saveResult(db: Database, job: Job, answer: ReviewAnswer): void {
  const scope: VerificationScope = pick(JSON.parse(job.body ?? '{}'), scopeMembers);
  const result = resultOf(job, scope, answer);
  const payload = JSON.stringify({ ...result, audience: 'participant' });
  // It may stand there without its audience.
  const same = [payload, JSON.stringify(result)];

  const latest = 'SELECT sequence, payload, fingerprint FROM reports WHERE ref = ? ORDER BY sequence DESC LIMIT 1';
  const last = statement<[string], { sequence: number; payload: string; fingerprint: string }>(db, latest).get(job.ref);
  if (last && (same.includes(last.payload) || same.map(hashReview).includes(last.fingerprint))) return;
  if (job.phase === 'done') throw new Failure('result_sequence_conflict: the first result is final');

  // The first one is the Bridge's.
  const sequence = last ? last.sequence + 1 : 2;
  statement(db, 'INSERT INTO reports (ref, sequence, payload) VALUES (?, ?, ?)').run(job.ref, sequence, payload);
  statement(db, `UPDATE jobs SET phase = 'done', body = ? WHERE ref = ?`).run(JSON.stringify(scope), job.ref);
}

function resultOf(job: Job, scope: VerificationScope, answer: ReviewAnswer) {
  const { status, outcome_kind, verified_url } = answer;
  const summary = typeof answer.summary === 'string' ? answer.summary.trim() : '';
  const invalid = (reason: string) => new Failure(`invalid_review_result: ${reason}`);
  if (status !== 'completed' && status !== 'blocked') throw invalid('status has to be completed or blocked');
  if (!summary || summary.length > 2000) throw invalid('summary has to be a text of up to 2000 characters');

  const result = { revision: job.revision, status, summary };
  if (status === 'blocked') return result;
  if (outcome_kind === 'conclusion') return { ...result, outcomeKind: 'conclusion' };
  return { ...result, verifiedUrl: verifiedPage(verified_url, scope, job) };
}
