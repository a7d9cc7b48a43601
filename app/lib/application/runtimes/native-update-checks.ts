/*
 * Keeps update plans for the installed plugins of one account in memory and renews them when they
 * are due. `probe` rebuilds the map of entries from the current rows and starts look-ups without
 * waiting for them, `snapshot` reads what is there, and `refresh` forces a look-up and waits for
 * it. An answer is stored only while its entry is still the very object in the map, so replacing
 * an entry is enough to make a running look-up harmless.
 */
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { Failure } from '../../contracts/failure.js';
import type { Manifest, ProfileView } from '../../contracts/profile.js';
import type { NativeUpdatePlan, ReleaseStatus } from '../../contracts/runtimes/plugin-releases.js';
import type { Now } from '../../contracts/time.js';
import { registryFailure } from './native-packages.js';

interface Dependencies {
  check(manifest: Manifest): Promise<ReleaseStatus>;
  changed(): void;
  now: Now;
}

/** What is known of one installed version of one installation. */
interface Entry {
  installationId: string | undefined;
  pluginVersion: string;
  plan?: NativeUpdatePlan;
  /**
   * Set while a look-up is under way. It keeps `probe` from starting a second one and gives
   * `refresh` something to wait for.
   */
  running?: Promise<void>;
  /**
   * Time from which the next look-up may start; 0 means at once.
   */
  nextAt: number;
}

type Runtimes = ProfileView['runtimes'];
type UpdatePlans = Record<string, NativeUpdatePlan>;

const minute = 60_000;

const planOf = ({ status, candidate }: ReleaseStatus): NativeUpdatePlan => ({
  status,
  ...(candidate && {
    version: candidate.version,
    revision: candidate.integrity ?? 'bundled',
    minimumDesktopVersion: candidate.minimumDesktopVersion,
  }),
});

/** Remembers which plugins could be updated. `scope` names the account; another one begins anew. */
export function createNativeUpdateChecks({ check, changed, now }: Dependencies) {
  let current = '';
  let entries = new Map<string, Entry>();

  function lookUp(id: string, entry: Entry, manifest: Manifest): void {
    const finish = (plan: NativeUpdatePlan, minutes: number) => {
      // The account, the installation or its plugin may be another one by now.
      if (entries.get(id) !== entry) return;
      // The wait counts from the answer and not from the start: 30 minutes after a success, 5
      // after a failure. A failure also replaces an earlier good plan.
      Object.assign(entry, { plan, running: undefined, nextAt: now() + minutes * minute });
      changed();
    };
    // A rejected check is turned into a plan as well, so waiting for `running` doesn't throw
    // because of it.
    entry.running = check(manifest).then(
      (status) => finish(planOf(status), 30),
      (error: unknown) => finish({ status: 'error', error: registryFailure(error) }, 5),
    );
  }

  // An entry counts only for the plugin version and installation it was made for. After an update
  // from 0.1.0 to 0.2.0 the old plan no longer matches.
  const known = (entry: Entry | undefined, row: RuntimeRow, runtimes: Runtimes): entry is Entry =>
    entry?.pluginVersion === row.pluginVersion && entry.installationId === runtimes?.[row.instanceId]?.installationId;

  function snapshot(scope: string, runtimes: Runtimes, rows: readonly RuntimeRow[]): UpdatePlans {
    if (scope !== current) return {};
    const plans = rows.flatMap((row) => {
      const entry = entries.get(row.instanceId);
      // Rows whose first look-up hasn't answered yet are left out.
      return known(entry, row, runtimes) && entry.plan ? [[row.instanceId, entry.plan] as const] : [];
    });
    return Object.fromEntries(plans);
  }

  /** Starts the look-ups that are due, and gives what is known. */
  function probe(scope: string, runtimes: Runtimes, rows: readonly RuntimeRow[]): UpdatePlans {
    const before = scope === current ? entries : new Map<string, Entry>();
    current = scope;
    // Starting from an empty map drops entries whose row is gone, and with them their late
    // answers.
    entries = new Map();
    for (const row of scope ? rows : []) {
      const { instanceId, installed, pluginVersion } = row;
      const manifest = runtimes?.[instanceId];
      if (!manifest || !installed || !pluginVersion) continue;
      const old = before.get(instanceId);
      const { installationId } = manifest;
      // A matching entry is carried over as the same object, with its plan, waiting time and
      // running look-up; a copy would fail the identity test in `finish`.
      const entry = known(old, row, runtimes) ? old : { installationId, pluginVersion, nextAt: 0 };
      entries.set(instanceId, entry);
      if (!entry.running && now() >= entry.nextAt) lookUp(instanceId, entry, manifest);
    }
    return snapshot(scope, runtimes, rows);
  }

  return {
    probe,
    snapshot,

    /** Looks one installation up again, whatever is known of it. */
    async refresh(
      scope: string,
      runtimes: Runtimes,
      rows: readonly RuntimeRow[],
      id: string,
    ): Promise<NativeUpdatePlan> {
      // A running look-up is joined, not repeated. Otherwise the entry is deleted, so `probe`
      // makes a new one that is due at once.
      if (!entries.get(id)?.running) entries.delete(id);
      probe(scope, runtimes, rows);
      const entry = entries.get(id);
      await entry?.running;
      // The entry may be absent because the id has no usable row, or replaced during the wait. A
      // failed look-up does have a plan and is returned with status `error`.
      if (!entry?.plan || entries.get(id) !== entry) throw new Failure('runtime_instance_unavailable');
      return entry.plan;
    },
  };
}
