import { createReviewRequest } from '../../app/lib/clients/transport.js';
import { codeOf, isRefusal } from '../../app/lib/contracts/failure.js';
import { createSteadyClock, type TimerHandle, type Timers } from '../../app/lib/contracts/time.js';
import { isHex } from '../../app/lib/domain/ids.js';
import * as store from '../../app/lib/repositories/sources/reviews/index.js';
import type { Assignment } from '../configuration.js';
import type { Say } from '../desktop/status-lines.js';
import { createErrand } from '../errand.js';

interface Dependencies {
  context: store.ReviewContext;
  configuration: Assignment['configuration'];
  key: string;
  say: Say;
  timers: Timers;
  /** There are new jobs. */
  arrived(): void;
}

const { closed, draft, missing } = store.roundStates;
const api = '/api/collaboration/v1';
const calls =
  /^\/api\/collaboration\/v1\/(device\/(inbox|received)|spaces\/[0-9a-f]{48}(\/feedback\/[0-9a-f]{48}\/report)?)$/;
const every = 300_000;
/** The application's own request to reopen a round takes 20 s at most. */
const reopening = 30_000;

/**
 * Fetches what people say, tells what became of it, and settles rounds whose reopening got no answer. Without a round
 * nobody is asked.
 */
export function createReviewRoad({ context, configuration, key, say, timers, arrived }: Dependencies) {
  const request = createReviewRequest((path) => (calls.test(path) ? 'delivery' : undefined));
  const call = (path: string, data?: unknown): Promise<any> =>
    request(configuration.url, key, api + path, data, configuration.device_id);
  const tell = (status: string) => say({ module: 'browser-review', status });

  async function receive(isStopped: () => boolean): Promise<void> {
    for (let more = true; more && !isStopped();) {
      const rounds = store.receivingRounds(context);
      if (rounds.length === 0) return;
      const { items, hasMore } = await call('/device/inbox', { rounds });
      if (isStopped()) return;
      const saved = store.saveRemarks(context, (items as (store.Remark | null)[]).filter(isRemark));
      if (saved.length === 0) return;
      arrived();
      const names = saved.map(({ round, feedback, revision }) => ({ round, feedback, revision }));
      // If only the answer is lost, they aren't offered again.
      await call('/device/received', { items: names }).finally(() => tell('intake_changed'));
      reports.ask();
      more = hasMore === true;
    }
  }

  async function report(): Promise<void> {
    const due = store.dueReports(context);
    for (const one of due) {
      const { round, feedback, ref, sequence, payload } = one;
      try {
        await call(`/spaces/${round}/feedback/${feedback}/report`, { ref, sequence, payload });
      } catch (error) {
        if (!isRefusal(error)) throw error;
        process.stderr.write('review_report_refused\n');
      }
      store.reportSent(context, one);
    }
    if (due.length) tell('events_changed');
  }

  const steady = createSteadyClock();
  const seen = new Map<string, { epoch: string; since: number }>();
  let next: TimerHandle | undefined;

  /** A younger attempt is still the application's. */
  async function settle(): Promise<void> {
    const rounds = store.reopeningRounds(context);
    for (const id of seen.keys()) if (!rounds.some((round) => round.id === id)) seen.delete(id);
    let rest = Infinity;
    for (const { id, epoch } of rounds) {
      if (seen.get(id)?.epoch !== epoch) seen.set(id, { epoch, since: steady() });
      const age = steady() - seen.get(id)!.since;
      if (age >= reopening && (await settleRound(id, epoch))) tell('rounds_changed');
      else rest = Math.min(rest, age < reopening ? reopening - age : reopening);
    }
    if (next) timers.clearTimeout(next);
    next = rest < Infinity ? timers.setTimeout(settling.ask, rest) : undefined;
  }

  async function settleRound(id: string, epoch: string): Promise<boolean> {
    const state = await stateOf(id);
    if (state === 'active' || state === 'paused') return store.confirmOpenRound(context, id, epoch) > 0;
    const known = { closed, draft, missing }[state];
    return known !== undefined && store.rejectReopen(context, id, epoch, known) > 0;
  }

  async function stateOf(id: string): Promise<string> {
    try {
      return (await call(`/spaces/${id}`)).state as string;
    } catch (error) {
      if (codeOf(error) === 'collaboration_not_found') return 'missing';
      throw error;
    }
  }

  const intake = createErrand({
    name: 'review_intake',
    run: receive,
    timers,
    longestPause: configuration.poll_seconds * 1000,
  });
  const reports = createErrand({ name: 'review_reports', run: report, timers });
  const settling = createErrand({ name: 'review_rounds', run: settle, timers, longestPause: every });
  const errands = [intake, reports, settling];
  const ask = () => errands.forEach((errand) => errand.ask());
  timers.setInterval(ask, every);

  return {
    ask,
    intake,
    reports,
    /** After a long sleep. */
    wake: () => errands.forEach((errand) => errand.hurry()),
  };
}

/** One that isn't mustn't hold back the others. */
const isRemark = (item: store.Remark | null): item is store.Remark =>
  isHex(item?.round, 48) && isHex(item.feedback, 48) && Number.isSafeInteger(item.revision);
