/*
 * Reads the runtime rows of the current account, keeps the last accepted result and gives it out
 * only while it still fits. `refresh` starts a run or joins the one under way, `readProbes` does
 * the reading and replaces `accepted`, and `snapshot` compares that with the live account on each
 * call. The epoch and the identity of the `runtimes` object decide whether a result is current,
 * because both can change during an await.
 */
import type { AccountService, LoginSession } from '../../contracts/account.js';
import type { RuntimeRow } from '../../contracts/desktop-status.js';
import { codeOf } from '../../contracts/failure.js';
import type { ProfileView } from '../../contracts/profile.js';

type Runtimes = ProfileView['runtimes'];

interface ProbesSnapshot {
  /** Of the current account; empty until they were read. */
  runtimes: RuntimeRow[];
}

export interface Dependencies {
  account: Pick<AccountService, 'profile' | 'epoch'>;
  loginSession: Pick<LoginSession, 'state' | 'ensure'>;
  runtimeSummary(runtimes: Runtimes): Promise<RuntimeRow[]>;
  pluginUpdates: { check(): Promise<unknown> };
  nativeUpdates: { probe(key: string, runtimes: Runtimes, rows: RuntimeRow[]): void };
  /** Names the current account. */
  accountBinding(): string;
  eligible: () => boolean;
  installationRunning(): boolean;
  inspectAgent(): unknown;
  changed(): void;
}

interface Refresh {
  epoch: number;
  /** As this refresh read them. */
  runtimes?: Runtimes;
  /** Joining callers may still ask for the update checks. */
  updates: boolean;
  done: Promise<void>;
}

/** Keeps what the status record shows of agents fresh, one account and one runtimes record at a time. */
export function createStatusProbes(deps: Dependencies) {
  const { account, loginSession, eligible } = deps;
  let accepted: { epoch: number; runtimes: Runtimes; snapshot: ProbesSnapshot } | null = null;
  let running: Refresh | null = null;

  function snapshot(): ProbesSnapshot {
    // Nobody has to clear `accepted`: once the epoch or the record object differs, its rows are
    // simply no longer given out.
    const current = accepted?.epoch === account.epoch && accepted.runtimes === account.profile?.runtimes;
    return accepted && current ? accepted.snapshot : { runtimes: [] };
  }

  async function refresh({ updates = true } = {}): Promise<ProbesSnapshot> {
    const { epoch } = account;
    if (!eligible()) return snapshot();
    if (running?.epoch === epoch) {
      const joined = running;
      joined.updates ||= updates;
      await joined.done;
      // A run that read another record cannot answer this caller, so it refreshes again. After a
      // change of account it does not, and takes what `snapshot` has.
      const outdated = account.epoch === epoch && account.profile?.runtimes !== joined.runtimes;
      return outdated ? refresh({ updates }) : snapshot();
    }
    // The resolved promise is a placeholder. No await comes before its replacement, so later
    // callers wait for the actual run.
    const probe: Refresh = { epoch, updates, done: Promise.resolve() };
    running = probe;
    probe.done = run(probe);
    await probe.done;
    return snapshot();
  }

  async function run(probe: Refresh) {
    try {
      await readProbes(probe);
    } finally {
      // A refresh for a newer epoch may have taken this place meanwhile, and must stay joinable.
      if (running === probe) running = null;
    }
  }

  async function readProbes(probe: Refresh) {
    // Whoever needs the login waits for it, and not for this.
    loginSession.ensure().catch(() => {});
    const runtimes = account.profile?.runtimes;
    probe.runtimes = runtimes;
    const rows = await deps.runtimeSummary(runtimes);

    const eligibleStill = () => account.epoch === probe.epoch && eligible();
    const current = () => eligibleStill() && account.profile?.runtimes === runtimes;
    const pluginIdle = () => loginSession.state.connected && !deps.installationRunning();
    if (!current()) return;
    if (pluginIdle()) await inspectAgent();
    // Asked again because the inspection also waits. If it fails with an error that is not
    // forgiven, the previous `accepted` stays.
    if (!current()) return;
    accepted = { epoch: probe.epoch, runtimes, snapshot: { runtimes: rows } };
    deps.changed();

    if (!probe.updates || !pluginIdle()) return;
    // With epoch 1 and the binding 'binding' the key is '1:binding', so it differs when either
    // part does.
    deps.nativeUpdates.probe(`${probe.epoch}:${deps.accountBinding()}`, runtimes, rows);
    await deps.pluginUpdates.check();
    if (eligibleStill()) deps.changed();
  }

  async function inspectAgent() {
    try {
      await deps.inspectAgent();
    } catch (error) {
      // An agent's report overtook the inspection; the next refresh inspects again.
      if (codeOf(error) !== 'connection_operation_in_progress') throw error;
    }
  }

  return { snapshot, refresh };
}
