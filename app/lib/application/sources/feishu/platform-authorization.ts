import type { PollResult, RegistrationClient } from '../../../clients/sources/feishu/registration.js';
import type { AccountContext, Capabilities } from '../../../contracts/account.js';
import { codeOf, Failure, isCode } from '../../../contracts/failure.js';
import type { OperationLease } from '../../../contracts/operations.js';
import type { Frozen, PlatformApp } from '../../../contracts/profile.js';
import type {
  PendingRegistration,
  ReceiverAppInput,
  ReceiverAppState,
} from '../../../contracts/sources/receiver-apps.js';
import type { Now, TimerHandle, Timers } from '../../../contracts/time.js';
import type { DocumentProvider } from '../../../domain/sources/feishu/provider.js';
import type { Reconfigure } from './platform-reconfiguration.js';

export interface ReceiverApp {
  pending: Frozen<PendingRegistration> | null | undefined;
  application: Frozen<PlatformApp> | null | undefined;
  notificationsReset: boolean | undefined;
}

export type ReceiverAppPatch = Partial<Pick<ReceiverApp, 'pending' | 'application'>> & { localReset?: false };

export interface AuthorizationContext extends Pick<
  AccountContext<ReceiverApp>,
  'scope' | 'epoch' | 'assertCurrent' | 'current'
> {
  /** Only into the account for which this context was made. */
  save(patch: ReceiverAppPatch): Promise<void>;
}

interface Dependencies {
  provider: DocumentProvider;
  captureContext(): AuthorizationContext;
  /** Runs the task alone: nobody else changes a platform, and no agent calls meanwhile. */
  withChange(
    context: Pick<AuthorizationContext, 'assertCurrent'>,
    task: (lease: OperationLease) => Promise<void>,
  ): Promise<void>;
  connection: {
    state(): Promise<Pick<ReceiverAppState, 'source' | 'documents'>>;
    /** Keeps what it finds; a permission that is missing is no failure. */
    verify(signal: AbortSignal): Promise<void>;
    reconfigure: Reconfigure;
  };
  capabilities(): Promise<Capabilities>;
  notifySettings(enabled: boolean): Promise<unknown>;
  validateCredentials(credentials: PlatformApp, signal: AbortSignal): Promise<unknown>;
  changed(): void;
  /** Whether a registration waits. Asked every second, and mostly there is none. */
  begun(): boolean;
  /** Nothing else is going on, and the service can be reached. */
  canRun(): boolean;
  registration: RegistrationClient;
  timers: Timers;
  /** The one of the registration client. */
  steady: Now;
}

/** What is remembered for one account, until it changes or the work stops. */
interface Scope {
  key: string;
  ending: AbortController;
  lastError: string;
  /** On the steady clock. */
  nextAttempt: number;
  polling?: { request: AbortController; result: Promise<ReceiverAppState> };
  /** A new app that isn't on disk yet: its secret is told a single time. */
  received?: PlatformApp;
  /** There is an app that receiving hasn't been started with. */
  unsettled: boolean;
}

interface Call {
  context: AuthorizationContext;
  scope: Scope;
  assertCurrent(): void;
}

type Action = ReceiverAppInput['action'];
type Input<Name extends Action> = Extract<ReceiverAppInput, { action: Name }>;

const actions: readonly unknown[] = [
  ...(['status', 'begin', 'bind', 'poll', 'verify', 'notifications', 'disconnect'] satisfies Action[]),
];
/** They end a registration. */
const endings = ['feishu_registration_expired', 'feishu_registration_denied', 'feishu_brand_not_supported'];
/** Somebody else is at work. */
const occupied = ['channel_operation_in_progress', 'connection_operation_in_progress', 'application_is_quitting'];
const nothing = () => {};
const tickEvery = 1000;
const pollPause = 5000;
const lastPatience = 2000;

/**
 * The user's own app on Feishu or Lark: makes one by a QR code, takes one by its secret, and lets it go. A code that
 * waits for its yes disturbs nobody.
 */
export function createPlatformAuthorizationService(deps: Dependencies) {
  const { provider, connection, registration, timers, steady } = deps;
  let current: Scope | undefined;
  let running = false;
  let timer: TimerHandle | undefined;
  let reconciling: Promise<void> | undefined;

  function capture(): Call {
    const context = deps.captureContext();
    const key = `${context.scope}:${context.epoch}`;
    if (current?.key !== key) {
      current?.ending.abort();
      current?.polling?.request.abort();
      current = { key, ending: new AbortController(), lastError: '', nextAttempt: 0, unsettled: false };
    }
    const scope = current;
    return {
      context,
      scope,
      assertCurrent() {
        context.assertCurrent();
        if (scope.ending.signal.aborted) throw new Failure('selected_service_or_space_changed');
      },
    };
  }

  async function status({ context, scope }: Call): Promise<ReceiverAppState> {
    const { pending, application } = context.current();
    return {
      ...registration.public(pending, provider),
      configured: Boolean(application?.secret),
      ...(await connection.state()),
      authorizationError: scope.lastError,
    };
  }

  /** Runs an action and remembers how it ended. */
  async function attempt(call: Call, action: () => Promise<void>, changed = deps.changed): Promise<ReceiverAppState> {
    const { scope, assertCurrent } = call;
    try {
      await action();
      assertCurrent();
      scope.lastError = '';
    } catch (error) {
      assertCurrent();
      const code = codeOf(error);
      scope.lastError = isCode(code) ? code : 'feishu_registration_unavailable';
      changed();
      throw error;
    }
    changed();
    return status(call);
  }

  async function requireProtocol() {
    const version = (await deps.capabilities())[`${provider}ReferenceVersion`];
    if (version !== 1) throw new Failure('local_feishu_protocol_required');
  }

  function requireNoApp({ context }: Call) {
    if (context.current().application?.secret) throw new Failure('feishu_app_already_connected');
  }

  // The window's actions.

  async function begin(call: Call, { refresh }: Input<'begin'>) {
    const { pending } = call.context.current();
    if (refresh !== true && registration.public(pending, provider).pending) return;
    requireNoApp(call);
    const begun = await registration.begin(call.scope.ending.signal, provider);
    call.assertCurrent();
    await call.context.save({ pending: begun });
  }

  async function bind(call: Call, { appId, secret }: Input<'bind'>, lease: OperationLease) {
    requireNoApp(call);
    const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
    const credentials = { appId: trimmed(appId), secret: trimmed(secret) };
    if (credentials.appId.length > 128 || credentials.secret.length > 256) throw new Failure('invalid_feishu_app');
    await deps.validateCredentials(credentials, call.scope.ending.signal);
    call.assertCurrent();
    await keep(call, credentials);
    await settle(call, lease);
  }

  async function verify({ context, scope }: Call) {
    if (!context.current().application?.secret) throw new Failure('feishu_not_configured');
    await connection.verify(scope.ending.signal);
  }

  async function notifications({ context }: Call, { enabled }: Input<'notifications'>, lease: OperationLease) {
    const { application, notificationsReset } = context.current();
    if (typeof enabled !== 'boolean' || !application) throw new Failure('feishu_not_configured');
    const change = () => deps.notifySettings(enabled);
    if (notificationsReset) await connection.reconfigure(context, change, { lease });
    else await change();
  }

  function confirmDisconnect({ context }: Call, { appId, confirm }: Input<'disconnect'>) {
    const connected = context.current().application?.appId;
    if (confirm !== true || !connected || appId !== connected) {
      throw new Failure('feishu_disconnect_confirmation_required');
    }
  }

  async function disconnect(call: Call, input: Input<'disconnect'>, lease: OperationLease) {
    confirmDisconnect(call, input);
    const { context } = call;
    const forget = () => context.save({ application: null, pending: null });
    await connection.reconfigure(context, forget, { lease, disconnect: true });
  }

  async function change(call: Call, input: ReceiverAppInput, lease: OperationLease): Promise<void> {
    call.assertCurrent();
    if (input.action === 'disconnect') return disconnect(call, input, lease);
    await requireProtocol();
    call.assertCurrent();
    switch (input.action) {
      case 'begin':
        return begin(call, input);
      case 'bind':
        return bind(call, input, lease);
      case 'verify':
        return verify(call);
      case 'notifications':
        return notifications(call, input, lease);
    }
  }

  // An app that has come.

  async function keep({ context, scope }: Call, application: PlatformApp) {
    await context.save({ application, pending: null, localReset: false });
    scope.received = undefined;
    scope.unsettled = true;
  }

  /** Starts receiving with the new app. What agents are doing comes first, which may take them a while. */
  async function settle({ context, scope }: Call, lease: OperationLease) {
    scope.unsettled = false;
    await connection.reconfigure(context, () => connection.verify(scope.ending.signal), { lease });
  }

  /** The same as soon as nobody else is at work. */
  async function settleWhenFree(call: Call) {
    call.assertCurrent();
    await deps
      .withChange(call, (lease) => settle(call, lease))
      .catch((error: unknown) => {
        if (!call.scope.unsettled || !occupied.includes(codeOf(error))) throw error;
      });
  }

  // The registration that waits.

  /** Gives the new app once it is there. */
  async function ask({ context }: Call, signal: AbortSignal): Promise<PlatformApp | undefined> {
    const { pending } = context.current();
    if (!pending) return undefined;
    await requireProtocol();
    let result: PollResult;
    try {
      result = await registration.poll(pending, signal, steady(), provider);
    } catch (error) {
      if (endings.includes(codeOf(error))) await context.save({ pending: null });
      throw error;
    }
    if ('credentials' in result) return result.credentials;
    if (result.pending !== pending) await context.save({ pending: result.pending });
    return undefined;
  }

  /** What comes is kept before anybody is waited for. */
  async function receive(call: Call, signal: AbortSignal) {
    const { scope } = call;
    scope.received ??= await ask(call, signal);
    if (!scope.received) return;
    await keep(call, scope.received);
    await settleWhenFree(call);
  }

  function poll(call: Call): Promise<ReceiverAppState> {
    const { scope } = call;
    if (scope.polling) return scope.polling.result;
    const request = new AbortController();
    const shown = async () => JSON.stringify(await status(call));
    const run = async () => {
      const before = await shown();
      try {
        return await attempt(call, () => receive(call, request.signal), nothing);
      } finally {
        // Most answers are "not yet", which is no news to anybody.
        if (scope === current && (await shown().catch(() => before)) !== before) deps.changed();
      }
    };
    const result = run().finally(() => (scope.polling = undefined));
    scope.polling = { request, result };
    return result;
  }

  async function reconcile(): Promise<void> {
    if (!running || !deps.canRun()) return;
    const call = capture();
    const { scope, context } = call;
    if (scope.unsettled) return void (await attempt(call, () => settleWhenFree(call)));
    const { pending } = context.current();
    const time = steady();
    if (!pending || time < scope.nextAttempt || (time < pending.nextPoll && time < pending.expiresAt)) return;
    scope.nextAttempt = time + pollPause;
    await poll(call);
  }

  function tick() {
    if (reconciling || !(current ?? deps.begun())) return;
    const mine = reconcile()
      .catch(() => {})
      .finally(() => {
        if (reconciling === mine) reconciling = undefined;
      });
    reconciling = mine;
  }

  return {
    async execute(input?: ReceiverAppInput): Promise<ReceiverAppState> {
      const action: unknown = input?.action;
      const known = input && actions.includes(action) && !(action === 'notifications' && provider === 'lark');
      if (!known) throw new Failure('invalid_channel_action');
      const call = capture();
      if (input.action === 'status') return status(call);
      if (input.action === 'poll') return poll(call);
      if (call.scope.polling) {
        // It may connect an app.
        await call.scope.polling.result.catch(() => {});
        call.assertCurrent();
      }
      return attempt(call, async () => {
        if (input.action === 'disconnect') confirmDisconnect(call, input);
        await deps.withChange(call, (lease) => change(call, input, lease));
      });
    },

    reconcile,

    start() {
      if (running) return;
      running = true;
      timer = timers.setInterval(tick, tickEvery);
      timer.unref?.();
      tick();
    },

    /** An answer that is on its way gets a moment: it may hold the secret of a new app. */
    async stop() {
      running = false;
      if (timer) timers.clearInterval(timer);
      timer = undefined;
      // What still hangs there must not hold up the next start.
      reconciling = undefined;
      const ended = current;
      current = undefined;
      ended?.ending.abort();
      if (!ended?.polling) return;
      const { request, result } = ended.polling;
      const patience = timers.setTimeout(() => request.abort(), lastPatience);
      await result.catch(() => {});
      timers.clearTimeout(patience);
    },
  };
}
