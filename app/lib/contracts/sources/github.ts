/** What the service's GitHub App was installed on. */
export interface GithubInstallations {
  items: { id: string | number; account?: string; suspended?: boolean }[];
  /** Set when another page follows. */
  next?: number | null;
}

/** Which groups of events the service saves for the account. */
export interface GithubSignalSettings {
  collaboration: boolean;
  updates: boolean;
  /** Of the GitHub App, in some repositories. */
  missing_permissions?: string[];
}
