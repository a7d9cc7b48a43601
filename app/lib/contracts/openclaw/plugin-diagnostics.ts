export type PluginEvent =
  | 'loaded'
  | 'hook_requested'
  | 'rules_provided'
  | 'rules_empty'
  | 'hook_failed'
  | 'hook_observed'
  | 'tool_started'
  | 'tool_succeeded'
  | 'tool_failed'
  | 'tool_rejected';

/** What is kept of one event of the plugin: never a text of a chat, a command or a marker. */
export interface PluginEventDetails {
  event: PluginEvent;
  /** ISO 8601 in UTC. */
  at: string;
  rule_revision?: number;
  text_bytes?: number;
  duration_ms?: number;
  providers?: string[];
  action?: PluginAction;
  error?: string;
  verified?: boolean;
}

export type PluginAction = 'prepare' | 'confirm' | 'bind' | 'disable';

/** The latest result of each stage of the plugin's work since the desktop started. */
export interface PluginDiagnosticsSnapshot {
  hookRequests: number;
  runtime: (PluginEventDetails & { diagnosticsVersion: 0 | 1 }) | null;
  hook: PluginEventDetails | null;
  prepare: PluginEventDetails | null;
  confirm: PluginEventDetails | null;
  bind?: PluginEventDetails;
  disable?: PluginEventDetails;
}
