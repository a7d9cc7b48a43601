import { writeSync } from 'node:fs';
import { codeOf } from '../../../app/lib/contracts/failure.js';
import * as reviews from '../../../app/lib/repositories/sources/reviews/index.js';
import { reviewStore, round, target } from './reviews.js';

/* One of the two programs that work on website reviews, until it is killed. It says what it was told is safe. */

const [statePath, role] = process.argv.slice(2) as [string, 'bridge' | 'desktop'];
const context = reviewStore(statePath);
const say = (line: string) => void writeSync(1, `${line}\n`);

function takeFeedback(index: number): void {
  const feedback = `${process.pid}-${index}`;
  reviews.saveRemarks(context, [{ round, feedback, revision: 1, author: 'Ann', text: 'Bigger' }]);
  say(`saved ${feedback}`);
  for (const { ref, phase } of reviews.openJobs(context)) {
    if (phase === 'queued') reviews.beginJob(context, ref);
    else if (index % 3 === 0) reviews.requeueJob(context, ref);
    else if (index % 3 === 1) reviews.moveJob(context, ref, 'waiting');
    else reviews.endRun(context, ref, 'No answer');
  }
}

function answer(index: number): void {
  const [job] = reviews.openJobs(context).filter(({ phase }) => phase === 'running' || phase === 'waiting');
  if (!job) return;
  const result = { status: 'completed', summary: String(index), outcome_kind: 'conclusion' };
  try {
    reviews.reportFromSession(context, target, { action: 'review_result', batch_id: job.ref, ...result });
    say(`answered ${job.ref}`);
  } catch (error) {
    // The Bridge has put it back meanwhile.
    if (codeOf(error) !== 'review_target_mismatch') throw error;
  }
}

/** Whoever writes without a pause leaves the other one no moment. */
const rest = () => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);

say('ready');
for (let index = 0; ; index++, rest()) (role === 'bridge' ? takeFeedback : answer)(index);
