/*
 * Decides which named operations may run at the same time and lets a transition wait until the
 * running ones have ended. A policy turns a name into a rule, `acquire` compares that rule with
 * the set of held operations, and the lease it returns is the function that releases it. Closing
 * admission and draining are separate: a drain only watches the held set, so a caller that wants
 * no new work closes admission first. While a callback window is open, trusted names pass the
 * closure and ignore the leases that own a window. Releases, reopenings and changes to exclusive
 * recheck the waiting drains.
 */
import { Failure } from '../../contracts/failure.js';
import type {
  AcquireOptions,
  OperationCategory,
  OperationCoordinator,
  OperationLease,
  OperationRule,
} from '../../contracts/operations.js';

export function desktopOperationPolicy(name: string): OperationRule {
  if (name.startsWith('account-')) return { category: 'exclusive' };
  switch (name) {
    case 'review-read':
      return { category: 'read', trusted: true, concurrent: true };
    case 'preferences-write':
      return { category: 'independent', concurrent: true };
    case 'configuration':
    case 'agent-access':
    case 'gitlab-configuration':
      return { category: 'exclusive' };
    case 'openclaw-integration':
      return { category: 'installation' };
    case 'platform-authorization':
      return { category: 'platform' };
    case 'origin':
    case 'reply':
    case 'review-create':
    case 'review-result':
    case 'policy-observed':
      return { category: 'callback', trusted: true };
    case 'legacy-register':
      return { category: 'legacy', trusted: true, concurrent: true };
    case 'relationship-deletion':
    case 'binding-sync':
    case 'execution-resolution':
    case 'delivery-migration':
      return { category: 'callback' };
    default:
      // A name not listed above counts as a write that may run several times at once.
      return { category: 'write', concurrent: true };
  }
}

const registrations: readonly OperationCategory[] = ['callback', 'legacy', 'platform', 'installation'];

/** What must not be held when an operation of the category begins. */
const refusedBeside: Record<OperationCategory, readonly OperationCategory[]> = {
  read: ['exclusive'],
  independent: [],
  write: ['exclusive'],
  exclusive: ['exclusive', ...registrations],
  installation: ['exclusive', ...registrations],
  platform: ['exclusive', ...registrations],
  callback: ['exclusive', ...registrations],
  legacy: ['exclusive'],
};

/**
 * `lease` is compared by identity to find the operation again, and `rule` belongs to this one
 * operation, since its category can change.
 */
interface Held {
  name: string;
  rule: OperationRule;
  lease: OperationLease;
}

interface Dependencies {
  policy?: (name: string) => OperationRule;
}

/**
 * The one lock of the main process: every operation that changes shared state holds a lease while it runs, and a
 * transition closes admission and drains the leases. Each change is one synchronous step, so nothing here needs a lock.
 */
export function createOperationCoordinator({
  policy = () => ({ category: 'independent' }),
}: Dependencies = {}): OperationCoordinator {
  const held = new Set<Held>();
  // Objects rather than owners, so that two windows of one owner are two entries and closing one
  // leaves the other open.
  const callbackWindows = new Set<{ owner: Held | undefined }>();
  const drains = new Set<{ finished: () => boolean; resolve: () => void }>();
  let closure: { holders: number } | null = null;

  const refused = () => new Failure('connection_operation_in_progress');
  const find = (lease: unknown) => [...held].find((operation) => operation.lease === lease);
  const ownsDrain = (operation: Held) => [...callbackWindows].some(({ owner }) => owner === operation);
  const registers = ({ rule }: Held) => registrations.includes(rule.category);

  function finishDrains() {
    for (const drain of drains) {
      if (!drain.finished()) continue;
      drains.delete(drain);
      drain.resolve();
    }
  }

  function acquire(name: string, options: AcquireOptions = {}): OperationLease {
    options.assertAvailable?.();
    // A copy, because `exclusive()` changes the category and the policy may return a shared
    // object.
    const rule = { ...policy(name) };
    const trusted = callbackWindows.size > 0 && rule.trusted === true;
    // A continuation passes only the closure; the checks of names and categories below still apply
    // to it.
    if (closure && !trusted && !options.continuation) throw refused();
    const others = [...held].filter((operation) => !trusted || !ownsDrain(operation));
    if (!rule.concurrent && others.some((operation) => operation.name === name)) throw refused();
    if (others.some((operation) => refusedBeside[rule.category].includes(operation.rule.category))) throw refused();
    // Comes after the last refusal, so a refused caller has reserved nothing, and before the
    // operation is held, so a throw here leaves no lease behind.
    options.reserve?.();

    const controller = new AbortController();
    const release = () => {
      // The removal doubles as the guard against a second release.
      if (!held.delete(operation)) return;
      controller.abort();
      try {
        options.release?.();
      } finally {
        // Waiting drains must hear of the release even if the caller's hook throws.
        finishDrains();
      }
    };
    const exclusive = () => {
      if (!held.has(operation)) throw new Failure('operation_lease_released');
      if ([...held].some((other) => other !== operation && other.rule.category !== 'independent')) throw refused();
      rule.category = 'exclusive';
      // An installation that turns exclusive no longer counts as a registration, which can
      // complete a drain with `callbacksOnly`.
      finishDrains();
    };
    const lease = Object.assign(release, { signal: controller.signal, exclusive });
    const operation: Held = { name, rule, lease };
    held.add(operation);
    return lease;
  }

  return {
    acquire,
    async run(name, options, task) {
      const lease = acquire(name, options);
      try {
        // The `await` keeps the lease until the task has settled; without it the lease would end
        // as soon as the task returned its promise.
        return await task(lease);
      } finally {
        lease();
      }
    },
    drain({ exclude, callbacksOnly = false } = {}) {
      const finished = () =>
        ![...held].some((operation) => operation.lease !== exclude && (!callbacksOnly || registers(operation)));
      return new Promise<void>((resolve) => {
        drains.add({ finished, resolve });
        // Resolves at once if nothing relevant is held, as no later release might come.
        finishDrains();
      });
    },
    // Is not checked on creation, so it resolves with the next recheck of the drains rather than
    // immediately.
    released: () => new Promise<void>((resolve) => drains.add({ finished: () => true, resolve })),
    closeAdmission(_reason, { owner } = {}) {
      if (closure && !find(owner)) throw refused();
      // The first caller creates the closure and later ones join it; admission opens when the
      // count is back at zero.
      const mine = (closure ??= { holders: 0 });
      mine.holders++;
      let holding = true;
      return () => {
        if (!holding) return;
        holding = false;
        mine.holders--;
        if (mine.holders === 0) closure = null;
        finishDrains();
      };
    },
    async allowTrustedCallbacks(task, { exclude } = {}) {
      // Without a matching lease the owner is undefined, and the window then exempts no held
      // operation.
      const opened = { owner: find(exclude) };
      callbackWindows.add(opened);
      try {
        return await task();
      } finally {
        callbackWindows.delete(opened);
      }
    },
    assertTrustedCallback(lease) {
      const operation = find(lease);
      // An unknown or released lease and a held but untrusted one fail alike.
      if (!operation?.rule.trusted) throw new Failure('operation_lease_released');
      return operation.name;
    },
    busy: (name) => [...held].some((operation) => operation.name === name),
    get connectionBusy() {
      return closure !== null || [...held].some(({ rule }) => rule.category === 'exclusive');
    },
    get activeRegistrations() {
      return [...held].filter((operation) => registers(operation) && !ownsDrain(operation)).length;
    },
    get platformBusy() {
      return [...held].some(({ rule }) => rule.category === 'platform');
    },
    get drainingCallbacks() {
      return callbackWindows.size > 0;
    },
    get admissionClosed() {
      return closure !== null;
    },
  };
}
