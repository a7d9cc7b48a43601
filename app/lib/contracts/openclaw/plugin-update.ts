/** `update-plan.json`, which every release of the plugin carries. */
export interface PluginPlan {
  formatVersion: 1 | 2;
  id: string;
  pluginId: string;
  version: string;
  minimumOpenClawVersion?: string;
  affectedScopes?: string[];
  changes: string[];
  changesByLocale?: Record<string, string[]>;
  steps: string[];
  /** By file name, the lowercase SHA-256 of the file. */
  artifacts: Record<string, string>;
}

/** A release in the package registry. */
export interface RegistryCandidate {
  packageName: string;
  version: string;
  integrity: string;
  tarball: string;
  changes: string[];
  changesByLocale?: Record<string, string[]>;
  /** Desktop and OpenClaw meet its minimums. */
  compatible: boolean;
  minimumDesktopVersion?: string;
  minimumOpenClawVersion?: string;
}

export interface PluginUpdate {
  available: boolean;
  state?:
    | 'not_installed'
    | 'repair_required'
    | 'newer_installed'
    | 'not_applicable'
    | 'update_available'
    | 'current'
    | 'host_update_required';
  planId?: string;
  version?: string;
  installedVersion?: string;
  changes?: string[];
  changesByLocale?: Record<string, string[]>;
  steps?: string[];
  distribution?: 'bundled' | 'npm';
  candidate?: RegistryCandidate;
  changedFiles?: string[];
  needsRepair?: boolean;
  error?: string;
  checkedAt: number;
}
