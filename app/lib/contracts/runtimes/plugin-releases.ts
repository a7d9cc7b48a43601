/** A release of the plugin that could replace the installed one. */
export interface ReleaseCandidate {
  version: string;
  compatible: boolean;
  minimumDesktopVersion?: string;
  /** Of a release in the registry. The one that the application brings along has none. */
  packageName?: string;
  tarball?: string;
  integrity?: string;
}

export interface ReleaseStatus {
  status: 'available' | 'incompatible' | 'current' | 'unpublished';
  candidate?: ReleaseCandidate;
}

/** What the window knows of an installation's update. It sends version and revision back to have it. */
export interface NativeUpdatePlan {
  status: ReleaseStatus['status'] | 'error';
  version?: string;
  revision?: string;
  minimumDesktopVersion?: string;
  error?: string;
}
