/*
 * Turns the profile, the service's capabilities and the push settings into the Bridge's
 * configuration file and returns its path. A start passes routes and writes at once, its
 * instances' manifests first; a single command waits for any launch and tries again if one began
 * meanwhile. The two kinds of call share one file, so the final writes go through a serial queue.
 * `describe` only computes the value, and the host does the writing.
 */
import type { AccountContext } from '../../../contracts/account.js';
import type { BridgeConfiguration } from '../../../contracts/bridge.js';
import { Failure } from '../../../contracts/failure.js';
import type { Frozen, ProfileView, RuntimeManifest } from '../../../contracts/profile.js';
import { integrationReady } from '../../../domain/openclaw/integration.js';
import { connectionAllows, connectionKinds } from '../../../domain/runtimes/agent-connections.js';
import { isNativeRuntime } from '../../../domain/runtimes/agents.js';
import type { ReceivingAgents } from '../../../domain/runtimes/receiving-agents.js';
import { createSerialQueue } from '../../../domain/serial-queue.js';
import type { ReceiverConfigurationHost } from '../../../host/reception/receiver-configuration.js';

type Owner = Pick<
  ProfileView,
  | 'baseURL'
  | 'spaceId'
  | 'deviceId'
  | 'agent'
  | 'openClawPaused'
  | 'integration'
  | 'runtimes'
  | 'routePublicKey'
  | 'dispatchVersion'
  | 'notificationsReset'
>;

type Features = Readonly<Record<string, unknown>>;
type Instance = Frozen<RuntimeManifest> & { readonly instanceId: string; readonly root: string };

interface Dependencies {
  captureContext(): AccountContext<Owner>;
  /** What the service offered at the last start. */
  capabilities(): Features | null;
  reception(): {
    pushEnabled: boolean;
    receivedEnabled: boolean;
    /** Ends once the Bridge that is being launched has read its file. */
    launching: Promise<void> | null;
  };
  host: ReceiverConfigurationHost;
  /** Finds the OpenClaw executable and keeps it in the profile. */
  detectAgent(): Promise<unknown>;
}

/**
 * Instances without an id or a root, or with a runtime that isn't native, are left out everywhere
 * below, even when enabled.
 */
const isListed = (manifest: Frozen<RuntimeManifest>): manifest is Instance =>
  Boolean(manifest.instanceId && manifest.root) && isNativeRuntime(manifest.runtime);

const isList = (value: unknown): value is readonly unknown[] => Array.isArray(value);

/** Writes the Bridge's configuration: with `routes` for a start of the receiver, without for a single command. */
export function createReceiverConfiguration(deps: Dependencies) {
  const { host } = deps;
  const writes = createSerialQueue();

  return async function config(routes?: ReceivingAgents): Promise<string> {
    const context = deps.captureContext();
    // A start doesn't wait for `launching`, because that promise ends only after the file written
    // here has been read.
    if (routes) return write(context, routes);
    // A command must not take the agents away from a Bridge that is about to read them.
    for (;;) {
      // Read anew on each round, since another launch may have begun after the last one ended.
      // Null passes straight through.
      await deps.reception().launching;
      const path = await write(context);
      if (path) return path;
    }
  };

  /** Gives the path, or nothing where a launch came before a command. */
  async function write(context: AccountContext<Owner>, routes?: ReceivingAgents): Promise<string> {
    let owner = context.current();
    const listed = () => Object.values(owner.runtimes ?? {}).filter(isListed);
    // Detection runs only for a command that has no agent at all: no executable, no paused
    // OpenClaw and no listed instance. It changes the profile, so the owner must be read again.
    if (!routes && !owner.agent && !owner.openClawPaused && listed().length === 0) {
      await deps.detectAgent();
      owner = context.current();
    }
    // Computed before the first write, so that a refusal in `describe` leaves all files as they
    // were.
    const value = describe(owner, listed(), routes);
    // Manifests come before the configuration that names their paths; in the other order a Bridge
    // could read a path whose file is missing or old.
    if (routes) for (const instance of listed()) await host.persistManifest(instance, context.assertCurrent);
    // `launching` is looked at when the write's turn comes, not when it is queued, because a
    // launch can begin in between. The empty path then sends the command back to wait in `config`.
    return writes.add(() => (!routes && deps.reception().launching ? '' : host.persist(value, context.assertCurrent)));
  }

  function describe(owner: Owner, instances: readonly Instance[], routes?: ReceivingAgents): BridgeConfiguration {
    const caps = deps.capabilities() ?? {};
    const routing = caps.runtimeRoutingVersion === 1;
    // An instance is routed when it is enabled, the service has routing version 1 and lists its
    // runtime, and, on a start, the routes name it.
    const routed = instances.filter(
      ({ enabled, runtime, instanceId }) =>
        enabled &&
        routing &&
        isList(caps.runtimes) &&
        caps.runtimes.includes(runtime) &&
        (!routes || routes.instances.includes(instanceId)),
    );
    const openClaw = routes ? routes.openClaw : integrationReady(owner);
    // Applies to commands only: some instance is enabled, yet neither it nor OpenClaw can be used.
    // With no enabled instance at all, a command still gets a file with empty `runtime_ids`.
    if (!routes && !openClaw && routed.length === 0 && instances.some(({ enabled }) => enabled)) {
      throw new Failure('runtime_service_upgrade_required');
    }

    const { pushEnabled, receivedEnabled } = deps.reception();
    const offers = (feature: string) => caps[feature] === 1;
    // Versions 1 to 3 are known. 1 turns the feedback on without a reference version, 2 and 3 give
    // both, and 4 would give neither.
    const googleDocs = [1, 2, 3].find((version) => caps.googleDocsFeedbackVersion === version);
    // An instance that isn't routed gets an empty host list; a routed one without `connections` is
    // left out of that map. A start names the manifests of all listed instances, a command only
    // the routed ones. `openclaw_paused` follows the routes on a start and the saved choice
    // otherwise. `notifications_enabled` is either false or absent.
    return {
      url: owner.baseURL,
      token_env: 'TAVIRN_API_KEY',
      device_id: owner.deviceId,
      handoff_version: Number(caps.handoffVersion ?? 0),
      space_id: owner.spaceId,
      origin_service: typeof caps.originService === 'string' ? caps.originService : '',
      route_public_key: owner.routePublicKey ?? null,
      openclaw_bin: owner.agent ?? '',
      openclaw_paused: routes ? !openClaw : Boolean(owner.openClawPaused),
      runtime_ids: routing ? [...(openClaw ? ['openclaw'] : []), ...new Set(routed.map(({ runtime }) => runtime))] : [],
      runtime_connection_hosts: Object.fromEntries(
        instances
          .filter((instance) => instance.connections || !routed.includes(instance))
          .map((instance) => [
            instance.instanceId,
            routed.includes(instance)
              ? connectionKinds(instance.runtime).filter((kind) => connectionAllows(instance, kind))
              : [],
          ]),
      ),
      runtime_node: host.node(),
      runtime_helper: host.helper(),
      runtime_manifests: Object.fromEntries(
        (routes ? instances : routed).map((instance) => [instance.instanceId, host.manifestPath(instance)]),
      ),
      poll_seconds: 30,
      timeout_seconds: 3600,
      dispatch_version: owner.dispatchVersion ?? 0,
      push_enabled: pushEnabled,
      push_required: pushEnabled,
      origin_push: pushEnabled && offers('originPushVersion'),
      received_ack: receivedEnabled,
      local_review: offers('localReviewVersion'),
      feishu_references: offers('feishuReferenceVersion'),
      artifact_bindings: offers('artifactBindingsVersion'),
      notion_database_references: offers('notionDatabaseReferenceVersion'),
      gitee_references: offers('giteeReferenceVersion'),
      gitlab_references: offers('gitlabReferenceVersion'),
      google_docs_feedback: googleDocs !== undefined,
      ...workspaceFeedback(caps),
      batch2_events: offers('batchSourcesVersion'),
      ...((googleDocs === 2 || googleDocs === 3) && { google_docs_reference_version: googleDocs }),
      notion_references: offers('notionReferenceVersion'),
      lark_references: offers('larkReferenceVersion'),
      ...(owner.notificationsReset && { notifications_enabled: false }),
    };
  }
}

/**
 * Has three outcomes: false for any version but 1, no key at all when version 1 comes without a
 * provider list, and otherwise whether the list has `figma` or `linear`.
 */
function workspaceFeedback({ workspaceSignalsVersion, providers }: Features) {
  if (workspaceSignalsVersion !== 1) return { workspace_feedback: false };
  if (!isList(providers)) return {};
  return { workspace_feedback: providers.includes('figma') || providers.includes('linear') };
}
