import type { RuntimeRow } from '../lib/contracts/desktop-status.js';
import { nothing, nothingAsync, notYet } from './not-yet.js';

/** Coding agents on this computer and their access to feedback. */

export const createAgentAccess = () => ({
  detect: notYet,
  refreshVerifiedRoutes: nothingAsync,
  binary: '',
  select: nothing as (path: string) => void,
});
export const createNativeUpdateChecks = () => ({ probe: nothing, snapshot: (..._args: unknown[]) => ({}) });
export const createConnectionCheck = () => ({ clear: nothing });
export const createAgentConnections = () => ({ clearTests: nothing });
export const configureRuntime = notYet;
export const runtimeSummary = async (): Promise<RuntimeRow[]> => [];
