/*
 * Combines an inspection of the installed plugin with the registry's newest release into one
 * result, kept for a minute. `check` settles on a subject, then reuses the cached result, joins a
 * running check or starts `run`, which inspects first and asks for a candidate second. The scope
 * ties these together: a result is stored and shown only while the subject still has the scope it
 * was made for.
 */
import { codeOf } from '../../contracts/failure.js';
import type { PluginUpdate } from '../../contracts/openclaw/plugin-update.js';
import type { Frozen, IntegrationRecord, ProfileView } from '../../contracts/profile.js';
import { sha256 } from '../../domain/facts.js';
import { latestRecord } from '../../domain/openclaw/integration.js';
import { preferNpmPlugin } from '../../domain/openclaw/plugin-releases.js';
import { createRegistryCandidates, type RegistryCandidatesDependencies } from './registry-candidates.js';

interface LocalInspection {
  source: string;
  destination: string;
  connection: { socket: string; service: string; space: string; installationId?: string };
  activePlatforms: readonly string[];
}

interface Dependencies extends RegistryCandidatesDependencies {
  openclawIntegration: { health(): { binding: string; result: Frozen<IntegrationRecord> } | null };
  /**
   * Without `checkedAt`, which `inspect` adds.
   */
  inspectPluginUpdate(inspection: LocalInspection): Promise<Omit<PluginUpdate, 'checkedAt'>>;
  /** Those from which feedback may come. */
  pluginPlatforms(owner: ProfileView): readonly string[];
  /** Names one installation of one account. */
  pluginScope(owner: ProfileView): string;
  paths: { source(): string; destination(): string };
  socketFile(): string;
}

const freshFor = 60_000;

/** Tells whether the plugin inside OpenClaw is in order, and which release could replace it. */
export function createPluginUpdates(deps: Dependencies) {
  const { account, paths, now } = deps;
  const latestCandidate = createRegistryCandidates(deps);
  let cached: { scope: string; result: PluginUpdate } | null = null;
  // Remembers `force`, because a forced run also serves unforced callers, but not the other way
  // round.
  let running: { scope: string; force: boolean; result: Promise<PluginUpdate | null> } | null = null;

  /** The account whose installed plugin can be looked at, and the scope for which the result holds. */
  function subject() {
    const { profile: owner } = account;
    if (!owner?.integration?.installed) return null;
    const record = latestRecord(deps.openclawIntegration.health(), owner)!;
    // Only an explicit `false` counts against the plugin here: a record without `enabled` passes.
    if (record.installed === false || record.enabled === false || record.activationPending) return null;
    const platforms = deps.pluginPlatforms(owner);
    // The platforms are part of the scope, so going from `github` to `github,notion` makes an
    // earlier result unusable.
    return { owner, platforms, scope: `${deps.pluginScope(owner)}:${platforms.join()}` };
  }
  type Subject = NonNullable<ReturnType<typeof subject>>;

  // A failed inspection becomes a result with `available: false` and one of two error codes, which
  // is then cached like any other.
  async function inspect({ owner, platforms }: Subject): Promise<PluginUpdate> {
    // Taken before the inspection, so a slow one uses up part of its own minute.
    const checkedAt = now();
    try {
      const connection = {
        socket: deps.socketFile(),
        service: owner.baseURL,
        space: owner.spaceId,
        installationId: owner.integration?.installationId,
      };
      const places = { source: paths.source(), destination: paths.destination() };
      return { ...(await deps.inspectPluginUpdate({ ...places, connection, activePlatforms: platforms })), checkedAt };
    } catch (error) {
      const conflict = 'openclaw_plugin_path_conflict';
      return {
        available: false,
        error: codeOf(error) === conflict ? conflict : 'openclaw_plugin_plan_invalid',
        checkedAt,
      };
    }
  }

  async function run(of: Subject, force: boolean): Promise<PluginUpdate | null> {
    let result = await inspect(of);
    // Without `force` the callback may come long after this run has ended. Clearing the cache then
    // lets the next check inspect again and take up the new candidate.
    const candidate = await latestCandidate(force, () => (cached = null));
    if (preferNpmPlugin(candidate, result)) {
      const { version, changes, changesByLocale, compatible, integrity } = candidate;
      // What the inspection found, such as `installedVersion`, stays; the fields of the release
      // are laid over it. The plan's id follows from the integrity value, so other package
      // contents give another plan.
      result = {
        ...result,
        version,
        changes,
        changesByLocale,
        candidate,
        distribution: 'npm',
        planId: `npm-${sha256(integrity)}`,
        available: compatible,
        state: compatible ? 'update_available' : 'host_update_required',
      };
    }
    // Account, installation or platforms may have changed during the awaits. The result is then
    // dropped and the cache left alone.
    if (subject()?.scope !== of.scope) return null;
    cached = { scope: of.scope, result };
    return result;
  }

  return {
    /** Null when there is no plugin to look at, or it has changed meanwhile. */
    async check(force = false): Promise<PluginUpdate | null> {
      const of = subject();
      if (!of) return null;
      const { scope } = of;
      // A result 59,999 ms old is reused, one of 60,000 ms is not.
      if (!force && cached?.scope === scope && now() - cached.result.checkedAt < freshFor) return cached.result;
      if (running?.scope === scope && (running.force || !force)) return running.result;
      // No await lies between the test above and the assignment below, so two checks made at once
      // share one run.
      const mine = { scope, force, result: run(of, force) };
      running = mine;
      try {
        return await mine.result;
      } finally {
        // A forced check may have put its own run here meanwhile, which must stay joinable.
        if (running === mine) running = null;
      }
    },
    snapshot(): PluginUpdate | null {
      // Has no age limit, unlike `check`: an old result is shown as long as its scope holds.
      return cached && cached.scope === subject()?.scope ? cached.result : null;
    },
  };
}

export type PluginUpdates = ReturnType<typeof createPluginUpdates>;
