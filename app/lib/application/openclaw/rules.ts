/*
 * Stores the user's rules by revision, composes them with the connected providers into one text,
 * and checks the plugin's reports against that text. `query` reads and optionally edits; `observe`
 * runs a local query and compares revision and fingerprint. Each call captures a context first and
 * asserts after its awaits that the account is still the same. Connections and the last
 * observation are held in memory, bound to a scope, so another account doesn't get to see them.
 */
import type { AccountContext } from '../../contracts/account.js';
import { Failure } from '../../contracts/failure.js';
import type { RulesObservation, RulesPolicy, RulesQuery, StoredRules } from '../../contracts/openclaw/rules.js';
import type { ProfileView } from '../../contracts/profile.js';
import type { ConnectionsState } from '../../contracts/sources/connections-state.js';
import { sha256 } from '../../domain/facts.js';
import { pluginUpdatePlatforms } from '../../domain/openclaw/active-platforms.js';
import { acceptRules, composeRules, isSection, validateRules } from '../../domain/openclaw/collaboration-rules.js';
import { awaitsPlugin } from '../../domain/openclaw/integration.js';
import { createSerialQueue } from '../../domain/serial-queue.js';
import type { PluginEventInput } from './plugin-diagnostics.js';

export interface RulesContext extends AccountContext<Pick<ProfileView, 'integration'>> {
  file: string;
}

interface Dependencies {
  captureContext(): RulesContext;
  storage: {
    read(context: RulesContext): Promise<StoredRules>;
    write(context: RulesContext, data: StoredRules): Promise<void>;
  };
  /** The state of the account's connections, from the service. */
  sourceState(): Promise<ConnectionsState>;
  /** The new copy of the plugin has proved that it runs. */
  activate(context: RulesContext, installationId: string): Promise<void>;
  record(event: string, details: PluginEventInput): void;
  changed(): void;
  now?: () => number;
}

/** What the user wants agents to do with feedback, and the one text that tells them. */
export function createRulesService(deps: Dependencies) {
  const { captureContext, storage, now = Date.now } = deps;
  // Lets one write finish before the next begins, so the read, comparison and write inside `write`
  // aren't interleaved with those of another save made here.
  const writes = createSerialQueue();
  let sources: { binding: string; state: ConnectionsState } | undefined;
  let observed: RulesObservation | null = null;

  const stale = () => new Failure('agent_rules_changed_reload');

  // Works out the next data without storing it. The revision must be the one the caller saw: an
  // edit of revision 2 yields 3, and an edit that names 1 by then is stale.
  function edited(data: StoredRules, { action, revision, rules, section }: RulesQuery): StoredRules {
    if (action !== 'save' && action !== 'reset') throw new Failure('invalid_agent_rules_action');
    if (revision !== data.revision) throw stale();
    const next = { ...data, revision: data.revision + 1 };
    if (action === 'save') return { ...next, rules: acceptRules(rules) };
    if (!isSection(section)) throw new Failure('invalid_agent_rules');
    // Dropping the section is what resets it: `validateRules` gets the other sections only, and
    // the missing one returns to its default.
    const { [section]: _former, ...rest } = data.rules;
    return { ...next, rules: validateRules(rest) };
  }

  /** Another window may have saved since the rules were read. */
  async function write(context: RulesContext, next: StoredRules) {
    context.assertCurrent();
    // Read again because `query` read before the queue, and another save may have come in between.
    const latest = await storage.read(context);
    context.assertCurrent();
    // With `next` at 3 the file must still hold 2; if it holds 3 already, writing would overwrite
    // someone else's change.
    if (latest.revision !== next.revision - 1) throw stale();
    await storage.write(context, next);
    context.assertCurrent();
    deps.changed();
  }

  // Known connections are used without asking again. If there are none, a local call makes do with
  // an empty state that isn't remembered, so a later full query still asks the service.
  async function stateOf(context: RulesContext, local = false): Promise<ConnectionsState> {
    if (sources?.binding === context.scope) return sources.state;
    if (local) return {};
    const state = await deps.sourceState();
    // Must come before the assignment, so that an answer arriving after a switch isn't kept.
    context.assertCurrent();
    sources = { binding: context.scope, state };
    return state;
  }

  async function query(input: RulesQuery = {}): Promise<RulesPolicy> {
    const context = captureContext();
    let data = await storage.read(context);
    context.assertCurrent();
    if (input.action && input.action !== 'get') {
      // Reassigned, so the policy returned below shows the new revision and rules without another
      // read.
      data = edited(data, input);
      await writes.add(() => write(context, data));
    }
    const providers = pluginUpdatePlatforms(await stateOf(context, input.local));
    const text = composeRules(data.rules, providers);
    return {
      ...data,
      providers,
      text,
      fingerprint: sha256(text),
      observed: observed?.binding === context.scope ? observed : null,
    };
  }

  /** The plugin reports which rules it gave to an agent. */
  async function observe(input: { revision?: unknown; fingerprint?: unknown; installationId?: string }) {
    const context = captureContext();
    // Local, so a report never waits for the service; its fingerprint is compared with a text made
    // from the connections known here.
    const { revision, fingerprint, providers, text } = await query({ local: true });
    const { integration } = context.current();
    // A report may come without a fingerprint; then only the revision can be compared.
    const known = input.fingerprint !== undefined;
    if (input.revision !== revision || (known && input.fingerprint !== fingerprint)) throw stale();
    const { installationId } = input;
    // Checked only when the profile has an installation id. A report from another copy, or from
    // one that gives no id, is refused before it can be observed or activate anything.
    if (integration?.installationId && integration.installationId !== installationId) {
      throw new Failure('openclaw_plugin_reload_required');
    }
    // In whole seconds. Set before `activate`, so the observation remains even if activation
    // fails.
    observed = { binding: context.scope, revision, installationId, at: Math.floor(now() / 1000) };
    if (installationId && integration?.installationId && awaitsPlugin(integration)) {
      await deps.activate(context, installationId);
    }
    context.assertCurrent();
    if (known) {
      // Counts UTF-8 bytes, not characters: most Chinese characters take three.
      const textBytes = Buffer.byteLength(text);
      deps.record(text ? 'rules_provided' : 'rules_empty', { revision, providers, textBytes });
    } else deps.record('hook_observed', { revision });
    deps.changed();
    return { ok: true as const };
  }

  return {
    query,
    observe,
    /** Resolves when everything that was saved is written. */
    drain: writes.idle,
    /** For another account, or another installation of this one. */
    reset() {
      // Both go together: connections and observation belong to the account or installation that
      // was left.
      sources = undefined;
      observed = null;
    },
    // Never fetches: for a scope other than the remembered one the answer is an empty state.
    source: (scope: string): ConnectionsState => (sources?.binding === scope ? sources.state : {}),
    setSources(binding: string, state: ConnectionsState) {
      // Replaces what was remembered, whatever its scope; later queries for `binding` use this
      // state instead of asking the service.
      sources = { binding, state };
    },
  };
}

export type RulesService = ReturnType<typeof createRulesService>;
