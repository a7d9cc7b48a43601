import type { IntegrationRecord } from '../profile.js';
import type { AskByAction } from '../service-answers.js';
import type { PluginDiagnosticsSnapshot } from './plugin-diagnostics.js';
import type { PluginUpdate } from './plugin-update.js';

export type OperationInput =
  /** `refreshRuntime` repairs an installation. */
  | { action: 'install'; refreshRuntime?: boolean }
  /** The plan that the user has seen. */
  | { action: 'update'; planId: unknown }
  | { action: 'reload' };

export type IntegrationInput = { action: 'operation' | 'status' | 'diagnostics' | 'checkUpdate' } | OperationInput;

/** The plugin operation that runs, or the last one. */
export interface IntegrationOperation {
  /** The account for which it works. */
  binding: string;
  kind: 'install' | 'update' | 'reload';
  /** Rises with every change. */
  revision: number;
  startedAt: number;
  stage: string;
  stageStartedAt: number;
  running: boolean;
  error?: string;
}

export interface IntegrationResult extends IntegrationRecord {
  pluginUpdate: PluginUpdate | null;
  operation: IntegrationOperation | null;
}

export type IntegrationDiagnostics = PluginDiagnosticsSnapshot & { updateAvailable: boolean };

export interface IntegrationAnswers {
  operation: IntegrationOperation | null;
  status: IntegrationRecord;
  diagnostics: IntegrationDiagnostics;
  checkUpdate: PluginUpdate | null;
  install: IntegrationResult;
  update: IntegrationResult;
  reload: IntegrationResult;
}

export type ExecuteIntegration = AskByAction<IntegrationInput, IntegrationAnswers>;
