/** What the window asks of "/api/v1/connections/gitlab/local". Each action answers with the new state. */
export type GitlabInput =
  /** Adds an instance, or changes it: what is left out or empty stays as it was. */
  | { action: 'save'; instance: string; token?: string; ca?: string }
  | { action: 'toggle'; instance: string; enabled: boolean }
  | { action: 'remove'; instance: string; confirm: true };
