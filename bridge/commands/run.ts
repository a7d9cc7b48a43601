/*
 * Keeps the receiver running in one process. Work comes in from the inbox and from pulls at the
 * service; both hand it to the same `take`, which passes it to the intake and has deliveries look
 * for it. Deliveries draws on batches and, where configured, review jobs, while reports go back to
 * the service. Timers, push and waking from sleep prompt these parts again. Startup has an order:
 * the desktop channel opens before the lock is taken, the receiver starts only under the lock, and
 * requests wait until then.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { ResolutionRequest } from '../../app/lib/contracts/bridge.js';
import { Failure } from '../../app/lib/contracts/failure.js';
import { createSteadyClock, systemTimers as timers } from '../../app/lib/contracts/time.js';
import { prepareNetwork } from '../../app/lib/infrastructure/network.js';
import type { ReviewContext } from '../../app/lib/repositories/sources/reviews/index.js';
import { createAgents } from '../agents/agents.js';
import { createChannelHealth } from '../agents/channel-health.js';
import { readAssignment, runFolder, type Assignment } from '../configuration.js';
import { createFollower } from '../delivery/activity.js';
import { createBatches } from '../delivery/batches.js';
import { createDeliveries } from '../delivery/deliveries.js';
import { createDelivery } from '../delivery/delivery.js';
import { createIntake, type Incoming } from '../delivery/intake.js';
import { callOffBinding, createDoubts, reconsider, resolveTask } from '../delivery/settlements.js';
import { openDesktopChannel } from '../desktop/channel.js';
import { tellFault } from '../desktop/faults.js';
import { say } from '../desktop/status-lines.js';
import { drainRequested } from '../drain-request.js';
import { takeLock } from '../lock.js';
import { createReviewJobs } from '../reviews/jobs.js';
import { createReviewRoad } from '../reviews/road.js';
import { createDispatchRoad } from '../roads/dispatch.js';
import { watchInbox } from '../roads/inbox.js';
import { keepPushConnection } from '../roads/push.js';
import { createServiceCalls } from '../roads/service-calls.js';
import { whenWoken } from '../sleep.js';
import { createDispatches, type Dispatches } from '../store/dispatches.js';
import { inboxFile, openWorkplace } from '../workplace.js';

const now = Date.now;

/** Receives and delivers until the desktop asks it to finish, or is gone. */
export async function command([mode]: string[], file: string): Promise<void> {
  if (mode !== '--desktop-control') throw new Failure('invalid_bridge_arguments');
  await prepareNetwork();
  // Everything is on disk at any time, and a successor may be waiting for the lock.
  const leave = () => process.exit(0);
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, leave);
  // One fault mustn't end all deliveries: after a crash the desktop starts nothing by itself.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, () => void process.stderr.write('bridge_operation_failed\n'));
  }

  const assignment = readAssignment(file);
  say({ status: 'started' });
  let receiving = false;
  let open!: (settle: Receiver['settle']) => void;
  const opened = new Promise<Receiver['settle']>((done) => (open = done));
  // A request that comes while the lock is still awaited isn't lost: `settle` waits for `opened`
  // and runs once the receiver exists.
  openDesktopChannel({ settle: async (request) => (await opened)(request), closed: leave });
  // Asked to finish before it holds the lock, the process has nothing to drain and leaves at once.
  // Afterwards `receiving` is true and the drain below ends it instead.
  void drainRequested.then(() => receiving || leave());
  await takeLock(file);

  receiving = true;
  const receiver = startReceiver(assignment);
  open(receiver.settle);
  await drainRequested;
  await receiver.drain();
  leave();
}

type Receiver = ReturnType<typeof startReceiver>;

function startReceiver(assignment: Assignment) {
  const { configuration, statePath } = assignment;
  // `service` gets its value only further down, and calling this arrow earlier would throw. So the
  // outbox is asked for the first time after `connectService`. The same holds for `deliveries` in
  // the callback for reviews.
  const { db, ledger, outbox } = openWorkplace(assignment, say, () => service.reports.ask());
  const agents = createAgents({ assignment, environment: process.env, wait });
  const health = createChannelHealth({ say, now: createSteadyClock() });
  const follow = createFollower({ agents, say });
  const delivery = createDelivery({ assignment, ledger, agents, health, follow, say, wait });
  const key = process.env[configuration.token_env] ?? '';
  const reviews = configuration.local_review
    ? connectReviews(assignment, { key, agents, health, follow }, () => deliveries.look())
    : null;
  const sources = [createBatches({ ledger, delivery, say, now }), ...(reviews ? [reviews.jobs] : [])];
  const deliveries = createDeliveries({ sources, keep: health.keep, timers, now, wait });
  const intake = createIntake({ statePath, ledger });
  // Intake first, look second: a look before the intake would miss the arrivals.
  const take: typeof intake.take = (arrivals) => {
    intake.take(arrivals);
    deliveries.look();
  };
  const service = connectService(assignment, key, createDispatches(db), take, () => reviews?.road.intake.ask());

  outbox.ask();
  reviews?.road.ask();
  deliveries.look();
  const inbox = watchInbox({ file: inboxFile(assignment), ledger, take, timers, now });
  const free = () => reconsider(ledger, assignment).then(deliveries.look);
  const tellDoubts = createDoubts({ ledger, say });
  let draining = false;
  // A round doesn't wait for the one before, and a rejection in it is told without stopping the
  // timer.
  timers.setInterval(() => {
    inbox.check();
    // Whoever quits or has lost their display hears of it after the next start.
    void free()
      .then(() => draining || tellDoubts())
      .catch((error: unknown) => tellFault('settlements', error));
  }, 10_000);
  whenWoken(() => {
    service.wake();
    reviews?.road.wake();
    deliveries.wake();
  });

  return {
    settle({ task, action }: ResolutionRequest): void {
      // This action touches no ledger entry, and without local reviews it does nothing. The others
      // go to the ledger, so deliveries must look again.
      if (action === 'review-wake') return reviews?.road.ask();
      if (action === 'delete-relationship') callOffBinding(ledger, task);
      else resolveTask(ledger, task, action);
      deliveries.look();
    },

    // What brings in work stops first, so that the deliveries can run out. Only then are review
    // reports hurried, since the last jobs may have changed them. The outbox is awaited however
    // long it takes, the reports to the service for two seconds at most.
    async drain(): Promise<void> {
      draining = true;
      inbox.stop();
      service.pulls.stop();
      reviews?.road.intake.stop();
      await deliveries.drain();
      reviews?.road.reports.hurry();
      await outbox.idle();
      // The next start reports what the service doesn't take at once.
      await Promise.race([Promise.all([service.reports.idle(), reviews?.road.reports.idle()]), wait(2000)]);
    },
  };
}

type Hands = Pick<Parameters<typeof createReviewJobs>[0], 'agents' | 'health' | 'follow'>;

/**
 * The key goes to the road alone, the hands to the jobs alone. The two are tied together by
 * callbacks: the road gets `arrived` to call, and the jobs get the road's `reports.ask` for when
 * something changed.
 */
function connectReviews(assignment: Assignment, { key, ...hands }: Hands & { key: string }, arrived: () => void) {
  const { configuration, statePath } = assignment;
  const { url: baseURL, space_id: spaceId, device_id: deviceId } = configuration;
  const context: ReviewContext = { owner: { baseURL, spaceId, deviceId }, statePath, assertCurrent() {} };
  const road = createReviewRoad({ context, configuration, key, say, timers, arrived });
  const folderOf = (ref: string) => runFolder(assignment, ref);
  return { road, jobs: createReviewJobs({ context, ...hands, folderOf, changed: road.reports.ask }) };
}

/**
 * With a push connection, regular pulls are skipped until this much has passed since the last one:
 * at 299,999 a tick returns, at 300,000 it pulls. Without a connection each tick pulls.
 */
const whilePushed = 300_000;

function connectService(
  assignment: Assignment,
  key: string,
  dispatches: Dispatches,
  take: (arrivals: Incoming[]) => void,
  reviewsChanged: () => void,
) {
  const { dispatch_version, push_enabled, poll_seconds } = assignment.configuration;
  const calls = createServiceCalls(assignment, key, say);
  const { pulls, reports } = createDispatchRoad({ assignment, calls, dispatches, take, timers });
  if (dispatch_version === 0) {
    for (const errand of [pulls, reports]) errand.stop();
    // All feedback comes by the inbox. The desktop waits for this word before it calls itself connected.
    say({ module: 'service', status: 'healthy', stage: 'receive' });
  }
  const ticket = () => calls.send('/api/v1/push-ticket', { signalPushVersion: 1 });
  const push = push_enabled
    ? keepPushConnection({ ticket, say, dispatchesChanged: pulls.ask, reviewsChanged, timers, now })
    : undefined;

  const steady = createSteadyClock();
  let pulled = steady();
  timers.setInterval(() => {
    if (push?.connected && steady() - pulled < whilePushed) return;
    // Only regular pulls are noted here. One prompted by push or by waking doesn't postpone the
    // next.
    pulled = steady();
    pulls.ask();
  }, poll_seconds * 1000);
  pulls.ask();
  reports.ask();
  return {
    pulls,
    reports,
    wake(): void {
      push?.renew();
      pulls.hurry();
      reports.hurry();
    },
  };
}
