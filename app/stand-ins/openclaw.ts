import type { Frozen, IntegrationRecord } from '../lib/contracts/profile.js';
import { nothing, nothingAsync, notYet } from './not-yet.js';

/** The plugin inside OpenClaw, the collaboration rules and what agent plugins ask over the socket. */

export const createPluginUpdates = () => ({ check: nothingAsync, snapshot: () => null });
export const createRulesService = () => ({
  query: notYet,
  drain: nothingAsync,
  reset: nothing,
  setSources: nothing,
});
export const createOpenClawIntegration = () => ({
  execute: notYet,
  operation: null as (Record<string, unknown> & { binding: string; running: boolean }) | null,
  health: null as { binding: string; result: Frozen<IntegrationRecord> } | null,
  observe: nothingAsync,
  reset: nothing,
});
/** For the start-up, which a plugin from an earlier installation must not stop. */
export const inspectOpenClawPlugin = nothingAsync;
/** They are heard already, and told that nobody can serve them yet. */
export const pluginEndpoints = [
  '/runtime/origin',
  '/runtime/reply',
  '/runtime/policy',
  '/register',
  '/origin',
  '/reply',
  '/policy',
  '/policy-observed',
  '/plugin-diagnostics',
];
export const createPluginCommands = () => ({
  dispatch: notYet as (endpoint: string, input: unknown) => Promise<unknown>,
});
