import type { AccountContext } from '../../../contracts/account.js';
import type { DesktopStatus, RuntimeRow } from '../../../contracts/desktop-status.js';
import { codeOf, Failure } from '../../../contracts/failure.js';
import type { ProfileView } from '../../../contracts/profile.js';
import type { ConnectionsState } from '../../../contracts/sources/connections-state.js';
import { systemTimers, type TimerHandle, type Timers } from '../../../contracts/time.js';
import { sourceReady } from '../../../domain/sources/connections.js';

type Owner = Pick<ProfileView, 'openClawPaused' | 'runtimes' | 'integration' | 'setupPrepared'>;
type Context = AccountContext<Owner>;

interface Dependencies {
  captureContext(): Context;
  /** The account's state at the service. */
  state(): Promise<ConnectionsState>;
  agents(runtimes: ProfileView['runtimes']): Promise<Pick<RuntimeRow, 'runtime' | 'ready'>[]>;
  capabilities(): Promise<Record<string, unknown>>;
  /** Fails unless OpenClaw can take work. With `detect` it is looked for first. */
  inspectOpenClaw(detect: boolean): Promise<unknown>;
  rules(): Promise<{ providers: readonly string[]; rules: Readonly<Record<string, string>> }>;
  savePrepared(context: Context, guard: () => void): Promise<unknown>;
  startReceiver(): Promise<unknown>;
  status(): DesktopStatus;
  /** Moves when the user starts or stops receiving. */
  receiverRevision(): number;
  /** There is something to prepare, and room to do it. */
  canRun(): boolean;
  timers?: Pick<Timers, 'setTimeout' | 'clearTimeout'>;
}

const cancelled = 'receiver_start_cancelled';
const interval = 5 * 60_000;

/** Notices when an account is set up: it has a source, an agent and rules. Then receiving can begin. */
export function createSetupPreparation(deps: Dependencies) {
  const { timers = systemTimers } = deps;
  let reconciling: Promise<unknown> | undefined;
  let timer: TimerHandle | undefined;
  /** Another one with every start; none while stopped. */
  let round: object | undefined;

  async function execute(input?: { prepareOnly?: boolean }): Promise<DesktopStatus | { canceled: true }> {
    const prepareOnly = input?.prepareOnly === true;
    const context = deps.captureContext();
    const revision = deps.receiverRevision();
    const overtaken = () => deps.receiverRevision() !== revision;
    const checked = async <Result>(work: Promise<Result>) => {
      const result = await work;
      context.assertCurrent();
      return result;
    };

    if (!sourceReady(await checked(deps.state()))) throw new Failure('source_required');
    await assertAgent(context.owner, prepareOnly, checked);
    const { providers, rules } = await checked(deps.rules());
    if (!providers.some((provider) => rules[provider]?.trim())) throw new Failure('agent_rules_empty');
    if (overtaken()) return { canceled: true };

    if (!context.current().setupPrepared) {
      const guard = () => {
        context.assertCurrent();
        if (overtaken()) throw new Failure(cancelled);
      };
      await deps.savePrepared(context, guard).catch((error: unknown) => {
        if (codeOf(error) !== cancelled) throw error;
      });
    }
    context.assertCurrent();
    if (overtaken()) return { canceled: true };
    if (!prepareOnly) await checked(deps.startReceiver());
    return deps.status();
  }

  async function assertAgent(
    { openClawPaused, runtimes, integration }: Owner,
    prepareOnly: boolean,
    checked: <Result>(work: Promise<Result>) => Promise<Result>,
  ) {
    const native = Object.values(runtimes ?? {}).some(({ enabled }) => enabled);
    if (openClawPaused && !native) throw new Failure('available_agent_required');
    const ready = (await checked(deps.agents(runtimes))).filter((row) => row.ready);
    if (ready.length > 0) {
      const caps = await checked(deps.capabilities());
      const routed = Array.isArray(caps.runtimes) ? caps.runtimes : [];
      if (caps.runtimeRoutingVersion === 1 && ready.some(({ runtime }) => routed.includes(runtime))) return;
      if (!integration?.installed) throw new Failure('runtime_service_upgrade_required');
    }
    if (openClawPaused) throw new Failure('available_agent_required');
    await checked(deps.inspectOpenClaw(!prepareOnly));
  }

  async function reconcile(): Promise<unknown> {
    if (!round || !deps.canRun()) return;
    reconciling ??= execute({ prepareOnly: true }).finally(() => (reconciling = undefined));
    return reconciling;
  }

  function schedule(mine: object, delay: number) {
    timer = timers.setTimeout(() => {
      void reconcile()
        .catch(() => {})
        .then(() => {
          if (round === mine) schedule(mine, interval);
        });
    }, delay);
    timer.unref?.();
  }

  return {
    /** As the user's wish, unless it is only to be noted that everything is there. */
    execute,
    reconcile,
    start(): void {
      if (round) return;
      round = {};
      schedule(round, 0);
    },
    async stop(): Promise<void> {
      round = undefined;
      if (timer) timers.clearTimeout(timer);
      await reconciling?.catch(() => {});
    },
  };
}
