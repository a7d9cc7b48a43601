/*
 * Takes a call from an agent plugin, decides whether it fits the selected account and
 * installation, and passes it to the service that answers. dispatch() checks the endpoint and the
 * body's shape, then captures one context that serves the whole call. Endpoints under '/runtime/'
 * take their conversation from a one-time proof; the others are matched by OpenClaw's installation
 * id. Both paths compare the expected service and space with the profile, and refuse with a
 * Failure code. The order of the checks decides which code a caller sees.
 */
import type { AccountContext } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { OperationCoordinator } from '../../contracts/operations.js';
import type { Manifest, ProfileView } from '../../contracts/profile.js';
import type { WorkContext } from '../../data-contracts/index.js';
import { isRecord } from '../../domain/json.js';
import { awaitsPlugin } from '../../domain/openclaw/integration.js';
import { connectionAllows, connectionId } from '../../domain/runtimes/agent-connections.js';
import { agentFacts, isNativeRuntime } from '../../domain/runtimes/agents.js';
import type { NativeConnection } from '../runtimes/connection-verification.js';
import type { PluginEventInput } from './plugin-diagnostics.js';
import type { RulesService } from './rules.js';

/**
 * dispatch() refuses whatever is not listed. Both handlers treat an endpoint they do not match by
 * name as a reply, so a new entry needs its own branch as well.
 */
export const pluginEndpoints = Object.freeze([
  '/runtime/origin',
  '/runtime/reply',
  '/runtime/policy',
  '/register',
  '/origin',
  '/reply',
  '/policy',
  '/policy-observed',
  '/plugin-diagnostics',
]);

type PluginContext = AccountContext<
  Pick<
    ProfileView,
    'baseURL' | 'spaceId' | 'accountId' | 'runtimes' | 'integration' | 'integrationFence' | 'openClawPaused'
  >
>;

/**
 * Enough of an account context to tell whether a registration still belongs to the one that began
 * the call.
 */
type Registered = Pick<AccountContext<unknown>, 'scope' | 'epoch' | 'assertCurrent'>;

type Tool = 'origin' | 'reply';
/** From a plugin: every member may be anything. */
type Body = Record<string, any>;

interface Dependencies {
  captureContext(): PluginContext;
  native: {
    /** Uses up the one-time proof of a call, and tells which conversation made it. */
    consume(manifest: Manifest, tool: Tool, body: Body): Promise<WorkContext>;
    arguments(tool: Tool, body: Body): Body;
  };
  integration: { running(context: PluginContext): boolean };
  /** The new copy of the plugin has proved that it runs. */
  activate(context: PluginContext, installationId: string): Promise<void>;
  connectionCheck(
    input: NativeConnection & { requestId: unknown; session: unknown; agent?: unknown },
  ): Promise<unknown>;
  verifyNativeConnection(context: Registered, connection: NativeConnection): Promise<unknown>;
  rules: Pick<RulesService, 'query' | 'observe'>;
  artifacts: {
    origin(input: Body, onVerified?: (registered: Registered) => Promise<unknown>): Promise<unknown>;
    reply(input: Body): Promise<unknown>;
    register(input: Body): Promise<unknown>;
  };
  reviews: { plugin(input: Body): Promise<unknown> };
  record(context: PluginContext, event: string, details?: PluginEventInput): void;
  errorCode(error: unknown): string;
  changed(): void;
  operations: Pick<OperationCoordinator, 'run' | 'connectionBusy' | 'platformBusy' | 'busy'>;
}

/**
 * Review actions that arrive through the reply tool; through the origin tool the action is
 * 'review'.
 */
const replyReviews = ['review_result', 'review_image'];

/** Decides which calls of the agents' plugins belong to this account and its installations, and who answers them. */
export function createPluginCommands(deps: Dependencies) {
  const { rules, artifacts, reviews } = deps;

  async function fromRuntime(context: PluginContext, endpoint: string, body: Body): Promise<unknown> {
    const { owner } = context;
    const manifest = manifestOf(owner.runtimes, body.instanceId);
    // A disabled runtime may still reply, so work it has begun can be answered. The installation
    // id, service and space must match even then.
    const usable =
      manifest &&
      (manifest.enabled || endpoint === '/runtime/reply') &&
      manifest.installationId === body.installationId &&
      isNativeRuntime(manifest.runtime) &&
      isFor(owner, body);
    if (!usable) throw new Failure('runtime_instance_unavailable');

    // Answered before the proof is consumed, so asking for rules does not use one up.
    if (endpoint === '/runtime/policy') {
      if (agentFacts(manifest.runtime)?.hasHooks) deps.changed();
      return rules.query({ local: true });
    }
    const tool: Tool = endpoint === '/runtime/origin' ? 'origin' : 'reply';
    const proof = await deps.native.consume(manifest, tool, body);
    // The profile may have changed during the wait. Comparing the object, not its content, also
    // catches a manifest replaced by an equal one, and a proof that names another instance.
    if (manifestOf(context.current().runtimes, proof.instanceId) !== manifest) {
      throw new Failure('selected_service_or_space_changed');
    }
    const kind = proof.host ?? '';
    // Only origin calls depend on the single connection; replies pass, as they do for a disabled
    // runtime.
    if (tool === 'origin' && !connectionAllows(manifest, kind, false)) throw new Failure('agent_access_paused');

    // The proof's values come after the tool arguments and so overwrite a session or agent the
    // caller put there.
    const input: Body = {
      ...deps.native.arguments(tool, body),
      session: proof.conversationRef,
      agent: proof.instanceId,
      work_context: proof,
      contract_version: 2,
    };
    const { runtime, installationId = '' } = manifest;
    // For instance 'c1' and host 'cli' the id is 'c1:cli'.
    const connection = { runtime, connectionId: connectionId(proof.instanceId ?? '', kind), installationId };
    if (tool === 'origin' && input.action === 'check_connection') {
      return deps.connectionCheck({ ...connection, requestId: input.request_id, session: input.session });
    }
    if (isReview(tool, input)) return reviews.plugin(input);
    if (tool === 'reply') return artifacts.reply(input);
    // Registration takes time, so the callback compares scope and epoch with those captured at the
    // start before it verifies the connection for that account.
    return artifacts.origin(input, async (registered) => {
      if (registered.scope !== context.scope || registered.epoch !== context.epoch) {
        throw new Failure('selected_service_or_space_changed');
      }
      await deps.verifyNativeConnection(registered, connection);
    });
  }

  async function fromOpenClaw(context: PluginContext, endpoint: string, body: Body): Promise<unknown> {
    const { owner } = context;
    const installationId = owner.integration?.installationId;
    // Without an id in the profile this is false even when the call has none either; two missing
    // ids do not count as a match.
    const current = Boolean(installationId) && body.installationId === installationId;
    // These three are refused while an integration runs. Origin, reply and register calls are not
    // held up by it.
    const busy = ['/policy', '/policy-observed', '/plugin-diagnostics'].includes(endpoint);
    // Work context is built from a proof on the runtime path. Here the mere presence of the key is
    // refused, even with an undefined value.
    if (Object.hasOwn(body, 'work_context')) throw new Failure('invalid_origin_request');
    if (busy && deps.integration.running(context)) throw new Failure('connection_operation_in_progress');
    // Under a fence even '/register' needs the current id. This comes before the account check, so
    // an outdated plugin is told to reload rather than that the service changed.
    if (owner.integrationFence && !current) throw new Failure('openclaw_plugin_reload_required');
    if (!isFor(owner, body)) throw new Failure('selected_service_or_space_changed');

    if (endpoint === '/plugin-diagnostics') {
      if (!current) throw new Failure('openclaw_plugin_reload_required');
      const { event, action, error, diagnosticsVersion, running } = body;
      if (!['loaded', 'hook_failed', 'tool_rejected'].includes(event)) throw new Failure('invalid_plugin_diagnostic');
      deps.record(context, event, { action, error, diagnosticsVersion });
      // Three things must meet: a load report, the flag being exactly true, and an installation
      // that awaits its plugin. The integration is known to exist, since a current id was read
      // from it.
      if (event === 'loaded' && running === true && awaitsPlugin(owner.integration!)) {
        // Awaited before the answer, so a failed activation reaches the plugin as an error and
        // changed() is not called.
        await deps.activate(context, body.installationId);
        deps.changed();
      }
      return { ok: true };
    }
    // Plugins from before there were installation ids have none, and neither has their profile.
    if (endpoint !== '/register' && installationId && !current) throw new Failure('openclaw_plugin_reload_required');
    // The two policy endpoints get harmless answers so that prompts go on without rules; replies
    // pass, and origin and register calls are refused.
    if (owner.openClawPaused) {
      if (endpoint === '/policy') return { text: '' };
      if (endpoint === '/policy-observed') return { ok: true };
      if (endpoint !== '/reply') throw new Failure('agent_access_paused');
    }
    if (endpoint === '/policy') return policy(context);
    if (endpoint === '/policy-observed') return observed(body);
    if (endpoint === '/register') return artifacts.register(body);

    const tool: Tool = endpoint === '/origin' ? 'origin' : 'reply';
    const { session, agent } = body;
    const checks = tool === 'origin' && body.action === 'check_connection';
    // Both names must be non-empty strings, and the installation must be current: a profile
    // without an installation id cannot get a review or a connection check.
    const identified = current && [session, agent].every((name) => name && typeof name === 'string');
    if ((checks || isReview(tool, body)) && !identified) throw new Failure('current_openclaw_identity_unavailable');
    if (checks) {
      const connection = { runtime: 'openclaw', connectionId: 'openclaw:gateway', installationId: body.installationId };
      return deps.connectionCheck({ ...connection, requestId: body.request_id, session, agent });
    }
    if (isReview(tool, body)) return reviews.plugin(body);
    return tool === 'reply' ? artifacts.reply(body) : artifacts.origin(body);
  }

  async function policy(context: PluginContext) {
    // Recorded before the query, so a request that fails still counts; the failure is then
    // recorded as an event of its own and thrown on.
    deps.record(context, 'hook_requested');
    try {
      return await rules.query({ local: true });
    } catch (error) {
      deps.record(context, 'hook_failed', { error: deps.errorCode(error) });
      throw error;
    }
  }

  /**
   * A prompt waits for this, and no longer than a second. Beside another agent's call there is no lease, and none is
   * needed: what it may write is fenced.
   */
  async function observed(body: Body) {
    const { operations } = deps;
    // Tells a lease that was refused from an observation that failed: it turns true only once the
    // work has started.
    let begun = false;
    const observe = () => {
      begun = true;
      return rules.observe(body);
    };
    try {
      return await operations.run('policy-observed', {}, observe);
    } catch (error) {
      // Going on without a lease is meant for an ordinary call beside this one. During a
      // connection, platform or integration change the refusal stands, and an observation that has
      // begun is not repeated.
      const transition =
        operations.connectionBusy || operations.platformBusy || operations.busy('openclaw-integration');
      if (begun || transition) throw error;
      return observe();
    }
  }

  return {
    async dispatch(endpoint: string, input: unknown): Promise<unknown> {
      if (!pluginEndpoints.includes(endpoint)) throw new Failure('invalid_plugin_endpoint');
      if (!isRecord(input)) throw new Failure('invalid_origin_request');
      const context = deps.captureContext();
      const answer = endpoint.startsWith('/runtime/') ? fromRuntime : fromOpenClaw;
      return answer(context, endpoint, input);
    },
  };
}

/**
 * Looks at own properties only, so an id such as 'constructor' gives undefined instead of
 * something inherited.
 */
const manifestOf = (runtimes: ProfileView['runtimes'], id: unknown): Manifest | undefined =>
  runtimes && typeof id === 'string' && Object.hasOwn(runtimes, id) ? runtimes[id] : undefined;

const isFor = (owner: PluginContext['owner'], { expectedService, expectedSpace }: Body) =>
  expectedService === owner.baseURL && expectedSpace === owner.spaceId;

const isReview = (tool: Tool, { action }: Body) =>
  tool === 'origin' ? action === 'review' : replyReviews.includes(action);
