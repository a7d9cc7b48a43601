/*
 * Serves what agents' plugins ask for: to bind an artifact to a conversation or end that, to get a
 * receipt for a reply, and to register a pull request the older way. An origin request is checked
 * first and then runs under a lease, where the capabilities, the device's identity and the
 * conversation are settled before a binding is touched. It leaves a record at its start and
 * another for its outcome. Origin and reply report a possible change at their end even if they
 * fail.
 */
import type { JsonWebKey } from 'node:crypto';
import type { Capabilities, ServiceCall } from '../../contracts/account.js';
import { codeOf, Failure } from '../../contracts/failure.js';
import type { OperationLease, WithPluginCallback } from '../../contracts/operations.js';
import type { Now } from '../../contracts/time.js';
import type { WorkContext } from '../../data-contracts/index.js';
import { refusalReason } from '../../domain/artifacts/link-refusals.js';
import { isHex } from '../../domain/ids.js';
import { replyReceipt, type ReplyInput, type ReplyReceiptResult } from '../../host/artifacts/reply-receipts.js';
import type { ExecutionAdminHost, Registration } from '../../host/reception/execution-admin.js';
import { createArtifactResolution, type ArtifactContext, type ArtifactPlatforms } from './artifact-resolution.js';
import { bindArtifact, disableArtifact, type OriginResult } from './binding-requests.js';

interface Dependencies {
  /** Runs an agent's call; the lease decides what it may ask of the service. */
  withCallback: WithPluginCallback;
  captureContext: (lease: OperationLease) => ArtifactContext;
  request: (lease: OperationLease, endpoint: string, data?: unknown) => Promise<any>;
  /**
   * Gives the device and key that bindArtifact takes as identity. Its own requests go through
   * send, which register ties to the lease.
   */
  route: (caps: Capabilities, send: ServiceCall) => Promise<{ device: string; privateKey: JsonWebKey }>;
  platforms: () => ArtifactPlatforms;
  /** The Bridge, which knows the conversations of OpenClaw. */
  executor: () => Pick<ExecutionAdminHost, 'checkSession' | 'register'>;
  /** The OpenClaw plugin has shown that it works. */
  saveVerified: (context: ArtifactContext) => Promise<unknown>;
  /**
   * On failure the details carry the error as it was thrown, not the longer text that the agent
   * reads.
   */
  record: (context: ArtifactContext, event: string, details: Record<string, unknown>) => unknown;
  /** Bindings or receipts may be other than before. */
  committed: () => void;
  now?: Now;
}

/** From an agent's plugin, unchecked but for its conversation. */
interface OriginInput {
  action: 'bind' | 'disable';
  /**
   * May be absent in spite of its type: a disable with a valid binding_id passes checkOrigin
   * without it.
   */
  url: string;
  binding_id?: string;
  session: string;
  agent: string;
  contract_version: number;
  original_sender?: unknown;
  /**
   * Set for a native runtime. Whether it is there decides how the conversation is checked and who
   * is told of a verified bind.
   */
  work_context?: WorkContext;
}

/** What agents ask for: to bind what they made to their conversation, and to keep record of their replies. */
export function createArtifactService(deps: Dependencies) {
  const { withCallback, captureContext, request, executor, record, committed, now = Date.now } = deps;
  const resolution = createArtifactResolution(deps.platforms);

  async function origin(
    input: unknown,
    /** Confirms the connection of a native runtime. */
    onVerified?: (context: ArtifactContext) => unknown,
  ): Promise<OriginResult> {
    // Stands outside withCallback, so a malformed request takes no lease and leaves no record.
    checkOrigin(input);
    const { action, work_context } = input;
    return withCallback('origin', async (lease) => {
      const context = captureContext(lease);
      const started = now();
      record(context, 'tool_started', { action });
      try {
        // The context that comes back was captured after the route, and the confirmations get that
        // one, while the records go on with the first.
        const [registered, result] = await register(lease, input);
        const verified = result.status === 'verified';
        // Both confirmations are awaited inside the try: one that throws makes the call end as
        // tool_failed, although the bind itself went through. A bind with another status counts as
        // succeeded but confirms nothing.
        if (action === 'bind' && verified) {
          if (work_context) await onVerified?.(registered);
          else await deps.saveVerified(registered);
        }
        record(context, 'tool_succeeded', { action, verified, durationMS: now() - started });
        return result;
      } catch (error) {
        record(context, 'tool_failed', { action, error, durationMS: now() - started });
        const code = codeOf(error);
        const reason = refusalReason(action, code);
        // The code stays in front, as in "artifact_binding_conflict: another conversation", and
        // the first error is kept as the cause. A code without a reason passes on unchanged.
        throw reason ? new Failure(`${code}: ${reason}`, { cause: error }) : error;
      } finally {
        // Needed after a failure too, since a bind whose answer got lost leaves a pending record
        // in the store.
        committed();
      }
    });
  }

  async function register(lease: OperationLease, input: OriginInput): Promise<[ArtifactContext, OriginResult]> {
    const { action, url, session, agent, work_context } = input;
    const caps = (await request(lease, '/api/v1/capabilities')) as Capabilities;
    // A missing version stops here as well, before the route is asked or a binding is touched.
    if (caps.artifactBindingsVersion !== 1) throw new Failure('artifact_binding_upgrade_required');
    const identity = await deps.route(caps, (endpoint, data) => request(lease, endpoint, data));
    // Without a work context the Bridge has to know the session. With one, the service has to
    // reach that runtime, and the Bridge isn't asked.
    if (!work_context) await executor().checkSession(session, agent);
    else if (!routes(caps, work_context)) throw new Failure('runtime_service_upgrade_required');

    // The route may have given this computer another id.
    const context = captureContext(lease);
    const { owner: profile, statePath, assertCurrent, send } = context;
    const shared = { statePath, assertCurrent, send };
    const resolve = (address: string) => resolution.resolve(context, address, action);
    if (action === 'bind') {
      return [context, await bindArtifact({ ...shared, input, profile, identity, caps, resolve })];
    }
    // A valid id names the binding by itself and saves the lookup. Without one, checkOrigin has
    // made sure that there is an address to resolve.
    const object = isHex(input.binding_id, 32) ? undefined : (await resolve(url)).object;
    return [context, await disableArtifact({ ...shared, input: { ...input, object }, device: identity.device })];
  }

  // Ties the verification to the context captured at the start, so the manifest's provider decides
  // who is asked. Unlike origin it records no tool events and passes errors on as they are.
  async function reply(input: ReplyInput): Promise<ReplyReceiptResult> {
    return withCallback('reply', async (lease) => {
      const context = captureContext(lease);
      const { owner, statePath, assertCurrent } = context;
      try {
        // Without this await the finally would run while the receipt is still in the making, and
        // committed would come too early.
        return await replyReceipt({
          input,
          statePath,
          device: owner.deviceId,
          verify: (manifest, operation) => resolution.verify(context, manifest, operation),
          assertCurrent,
        });
      } finally {
        committed();
      }
    });
  }

  return {
    origin,
    reply,
    /** For OpenClaw plugins from before there were bindings. */
    register: (input: unknown): Promise<{ ok: true }> =>
      withCallback('legacy-register', () => {
        // The input is read before the executor's register is called, so a bad one throws and
        // registers nothing.
        return executor().register(registrationOf(input));
      }),
  };
}

/**
 * Version 1 with the runtimes ['hermes'] gives false for codex. The check for an array keeps a
 * service that sends no list from causing a TypeError.
 */
const routes = ({ runtimeRoutingVersion, runtimes }: Capabilities, { runtime }: WorkContext) =>
  runtimeRoutingVersion === 1 && Array.isArray(runtimes) && runtimes.includes(runtime);

/**
 * Empty text counts as missing. The limit itself is still allowed: with 2048, a text of 2048
 * characters passes and one of 2049 does not.
 */
const isText = (value: unknown, most = Infinity): value is string =>
  typeof value === 'string' && value !== '' && value.length <= most;

/**
 * Null and undefined are read as an empty object and refused like any other incomplete request.
 * The shape is judged before the version, so an old plugin with a malformed request hears of the
 * request first.
 */
function checkOrigin(value: unknown): asserts value is OriginInput {
  const input = (value ?? {}) as Partial<Record<keyof OriginInput, unknown>>;
  const { action, url, binding_id, session, agent, contract_version } = input;
  // A bind needs an address of at most 2048 characters. A disable may give an id of 32 hex digits
  // in its place.
  const located = isText(url, 2048) || (action === 'disable' && isHex(binding_id, 32));
  // Longer ones have no place in the stored conversations.
  const named = isText(session, 2048) && isText(agent, 16384);
  if ((action !== 'bind' && action !== 'disable') || !located || !named) throw new Failure('invalid_origin_request');
  if (contract_version !== 2) throw new Failure('openclaw_plugin_update_required');
}

/**
 * Builds a new object from the checked fields, so nothing else in the input reaches the command.
 * An unusable headSHA is dropped silently, while an unusable agent is refused.
 */
function registrationOf(value: unknown): Registration {
  const { repo, pr, session, agent, headSHA } = (value ?? {}) as Record<string, unknown>;
  // These become arguments of a command, where a leading dash would read as an option.
  const isArgument = (text: unknown): text is string => isText(text) && !text.startsWith('-');
  // Both '7' and 7 become 7. Text such as '7a' or '-7' stays text and fails the check for a safe
  // integer, as does a number too large to be exact.
  const number = typeof pr === 'string' && /^\d+$/.test(pr) ? Number(pr) : pr;
  // The pattern allows dashes anywhere, so '-x/plans' matches it and is stopped by isArgument.
  const repository = isText(repo) && /^[\w.-]+\/[\w.-]+$/.test(repo) && isArgument(repo);
  if (!repository || !Number.isSafeInteger(number) || Number(number) < 1 || !isArgument(session)) {
    throw new Failure('invalid_binding');
  }
  // An empty agent counts as none: it passes here and is left out of the result.
  if (agent && !isArgument(agent)) throw new Failure('invalid_agent');
  return {
    repo,
    pr: number as number,
    session,
    ...(isText(agent) && { agent }),
    ...(isArgument(headSHA) && { head_sha: headSHA }),
  };
}
