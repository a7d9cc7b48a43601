import { codeOf, Failure } from '../../../contracts/failure.js';
import type { Manifest, ProfileView } from '../../../contracts/profile.js';
import type { WorkContext } from '../../../data-contracts/index.js';
import { integrationReady } from '../../../domain/openclaw/integration.js';
import { agentFacts } from '../../../domain/runtimes/agents.js';
import { supportsVersion } from '../../../domain/version.js';
import type { ReviewTarget } from '../../../repositories/sources/reviews/index.js';

interface Dependencies {
  native: {
    installedVersion(manifest: Manifest): Promise<string>;
    check(manifest: Manifest, context: WorkContext, strict: boolean): Promise<unknown>;
  };
  openclaw: {
    pluginVersion(): Promise<string>;
    checkSession(session: string, agent: string): Promise<unknown>;
  };
}

/** From this release on the plugin in OpenClaw can tell its agent of reviews. */
const firstForOpenClaw = '0.2.3';

/** Whether feedback can go to a conversation, before anybody is invited to give any. */
export function createReviewReadiness({ native, openclaw }: Dependencies) {
  function assertVersion(installed: string, first: string): void {
    if (!supportsVersion(installed, first)) throw new Failure('review_plugin_update_required');
  }

  async function checkNative(
    { runtimes }: ProfileView,
    instance: string,
    context: WorkContext,
    calling: boolean,
  ): Promise<void> {
    const manifest = runtimes && Object.hasOwn(runtimes, instance) ? runtimes[instance] : undefined;
    if (!manifest?.enabled) throw new Failure('runtime_instance_unavailable');
    const plugin = agentFacts(manifest.runtime)?.plugin;
    // One that comes with the application is as new as this.
    if (plugin) assertVersion(await native.installedVersion(manifest), plugin.reviewsSince);
    // It has just proved that it is there, and is at work of course.
    if (calling) return;
    await native.check(manifest, context, true).catch((error: unknown) => {
      // Feedback waits its turn.
      if (codeOf(error) !== 'runtime_busy') throw error;
    });
  }

  /** `calling`: the conversation asks for the review itself. */
  return async function checkReviewRuntime(
    profile: ProfileView & { agent?: string },
    { session, agent, work_context }: ReviewTarget,
    calling: boolean,
  ): Promise<void> {
    if (work_context) return checkNative(profile, agent, work_context, calling);
    if (!integrationReady(profile)) throw new Failure('agent_access_paused');
    assertVersion(await openclaw.pluginVersion(), firstForOpenClaw);
    await openclaw.checkSession(session, agent);
  };
}
